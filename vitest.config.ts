import { availableParallelism } from 'node:os'
import vue from '@vitejs/plugin-vue'
import { defineConfig } from 'vitest/config'

/**
 * Room for a machine that is busy with something else; a test that hangs still ends. What a test waits for gets less, so
 * that the test can say what didn't come.
 */
const patience = {
  testTimeout: 20_000,
  hookTimeout: process.platform === 'win32' ? 90_000 : 20_000,
  expect: { poll: { timeout: process.platform === 'win32' ? 60_000 : 15_000 } },
}
const setupFiles = ['tests/endOfWorker.ts']

/** Each is a browser, a main process and its servers: with more than one for two cores they wait for each other. */
const APPLICATIONS_AT_A_TIME = Math.max(1, Math.min(3, Math.floor(availableParallelism() / 2)))

const applicationTests = (name: string, timeout: number) => ({
  name,
  environment: 'node' as const,
  include: [`tests/${name}/**/*.test.ts`],
  maxWorkers: APPLICATIONS_AT_A_TIME,
  ...patience,
  testTimeout: timeout,
  hookTimeout: timeout,
  globalSetup: 'tests/freshBuild.ts',
  setupFiles: [...setupFiles, 'tests/failedWindows.ts'],
})

export default defineConfig({
  test: {
    silent: 'passed-only',
    projects: [
      {
        test: {
          name: 'main',
          environment: 'node',
          include: ['{src/{common,main,shell},scripts,tests/{services,fakes}}/**/*.test.ts'],
          ...patience,
          setupFiles,
        },
      },
      {
        plugins: [vue()],
        test: {
          name: 'window',
          environment: 'happy-dom',
          include: ['src/window/**/*.test.ts'],
          ...patience,
          setupFiles: ['src/window/testing/partTexts.ts'],
        },
      },
      { test: applicationTests('e2e', 60_000) },
      // These need programs that `npm run test:real` fetches.
      { test: applicationTests('real', 180_000) },
      // Only started by hand.
      { test: applicationTests('windows', 600_000) },
    ],
  },
})
