/**
 * What a run of tests has come to. As vitest's reporter this file writes it down; the scripts that run tests read it, since
 * the reason of a failure is lost among thousands of lines.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { relative } from 'node:path'
import type { Reporter, SerializedError, TestModule, Vitest } from 'vitest/node'

export interface TestResults {
  passed: number
  /** What failed, each with its reason. */
  failures: string[]
  /** What failed first and then passed: on a busy machine one of thousands does. */
  unsteady: string[]
}

export default class TestReport implements Reporter {
  private file = ''

  onInit({ config }: Vitest): void {
    this.file = String(config.outputFile)
  }

  onTestRunEnd(modules: readonly TestModule[], outsideOfTests: readonly SerializedError[]): void {
    const failures = outsideOfTests.map((error) => failure('Outside of a test', [error]))
    const unsteady: string[] = []
    let passed = 0
    for (const module of modules) {
      const path = relative(process.cwd(), module.moduleId)
      if (module.errors().length > 0) failures.push(failure(path, module.errors()))
      for (const test of module.children.allTests()) {
        const { state, errors } = test.result()
        const name = `${path} > ${test.fullName}`
        if (state === 'passed') passed += 1
        if (state === 'failed') failures.push(failure(name, errors))
        if (test.diagnostic()?.flaky) unsteady.push(failure(name, errors ?? []))
      }
    }
    writeFileSync(this.file, JSON.stringify({ passed, failures, unsteady } satisfies TestResults))
  }
}

/** The results of a run that ended with `code`. */
export function readTestReport(file: string, code: number): TestResults {
  try {
    const results: TestResults = JSON.parse(readFileSync(file, 'utf8'))
    if (code !== 0 && results.failures.length === 0) results.failures.push(`The tests ended with code ${code}`)
    return results
  } catch {
    return { passed: 0, failures: ['The tests did not come to their end'], unsteady: [] }
  }
}

/** Ends a run: all that failed, once more and together, then the line that counts. */
export function tellResults({ passed, failures, unsteady }: TestResults): void {
  if (unsteady.length > 0) console.log(['Passed only when tried again:', ...unsteady].join('\n~ '))
  if (failures.length > 0) console.log(['Failed:', ...failures].join('\n✗ '))
  console.log(`${passed} passed, ${failures.length} failed`)
  process.exitCode = failures.length > 0 ? 1 : 0
}

function failure(name: string, errors: readonly SerializedError[]): string {
  const reasons = errors.flatMap(({ message, stacks }) => [
    ...message.split('\n').slice(0, 12),
    ...(stacks ?? []).slice(0, 3).map(({ file, line }) => `at ${relative(process.cwd(), file)}:${line}`),
  ])
  return [name, ...reasons.map((line) => `    ${line.slice(0, 300)}`)].join('\n')
}
