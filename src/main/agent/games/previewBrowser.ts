/**
 * Where agents look at the pages that they build: a browser that nobody sees or hears, one for each session. Its page stays
 * as it is between two looks. A page that never ends what it does is closed when its time is over, and the agent hears why;
 * so no game can hold up a turn, or the queue behind it.
 */
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { z } from 'zod'
import { abortable } from '../../../common/lib/abortable.ts'
import { extractMessage } from '../../../common/lib/appErrors.ts'
import { openBrowserPage, PageHangsError, type BrowserPage } from '../../../shell/browser/browserPage.ts'
import type { Log } from '../../observability/log.ts'
import { GENERATED_DIR } from '../files/generatedMedia.ts'
import { generatedFolder } from '../files/workspaceFiles.ts'
import { formatProbeReport, probeReportSchema } from './probe.ts'
import { PROBE_CALL } from './probeScript.ts'

export interface BrowserToolInput {
  action: string
  url?: string
  script?: string
}

interface BrowserActionResult {
  /** For the model. */
  text: string
  /** A picture that was saved, below the workspace. */
  screenshotPath?: string
}

export interface PreviewBrowserOptions {
  log: Log
  openPage?: typeof openBrowserPage
  /** In milliseconds. */
  limits?: Partial<typeof LIMITS>
}

interface Session {
  page: Promise<BrowserPage>
  /** Console lines and errors since the last `open`, the newest ones. */
  lines: string[]
  last: Promise<unknown>
  idle?: NodeJS.Timeout
}

/** `idle`: a game that nobody looks at would take the processor from the model that builds it. */
const LIMITS = { load: 30_000, script: 20_000, alive: 3000, idle: 10_000 }
/** Late errors of a page's start are part of it. */
const AFTER_LOAD_MS = 400
/** A game may write one in each frame. */
const MOST_LINES = 2000
const LONGEST_LINE = 2000
/** UTF-16 units: more would push the task out of a model's memory. */
const MOST_LETTERS = 16_000
const SERVER_SAID = 300
const SOURCE = 'agentBrowser'
const OPENABLE = /^(https?|data|about):/i
const HANGS =
  'The page no longer reacts: one of its scripts never ends, most likely a loop without an exit. The page was closed. Fix the script, then open the page again.'

const outcomeSchema = z.union([z.object({ error: z.string() }), z.object({ text: z.string().nullish() })])

export type PreviewBrowser = ReturnType<typeof createPreviewBrowser>

export function createPreviewBrowser({ log, openPage = openBrowserPage, limits }: PreviewBrowserOptions) {
  const { load, script: scriptMs, alive, idle } = { ...LIMITS, ...limits }
  const sessions = new Map<string, Session>()

  async function sessionOf(id: string): Promise<Session> {
    const known = sessions.get(id)
    if (known) {
      if (!(await known.page).isClosed) return known
      forget(id, known)
      // Another question may have opened a new one meanwhile.
      return sessionOf(id)
    }
    const lines: string[] = []
    const page = openPage({
      size: { width: 1280, height: 800 },
      onConsole({ kind, text }) {
        // A copy: a part of a long text would keep the whole of it in memory.
        const shown = text.length > LONGEST_LINE ? `${Buffer.from(text.slice(0, LONGEST_LINE))}…` : text
        lines.push(`[${kind}] ${shown}`)
        if (lines.length > MOST_LINES) lines.shift()
      },
    })
    const session = { page, lines, last: Promise.resolve() }
    sessions.set(id, session)
    // One that can't start is tried again with the next question.
    page.catch(() => forget(id, session))
    await page
    return session
  }

  function forget(id: string, session: Session) {
    if (sessions.get(id) === session) sessions.delete(id)
  }

  /** What it throws is written for the model. `signal`: the turn that asks has been stopped. */
  async function runBrowserAction(
    id: string,
    workspaceDir: string,
    input: BrowserToolInput,
    signal?: AbortSignal,
  ): Promise<BrowserActionResult> {
    signal?.throwIfAborted()
    const session = await abortable(sessionOf(id), signal)
    // A model may call for several things at once; each finds the page as the one before has left it.
    const work = session.last.then(async () => {
      const page = await session.page
      clearTimeout(session.idle)
      page.resume()
      try {
        return await act(page, session.lines, workspaceDir, input)
      } finally {
        session.idle = setTimeout(page.pause, idle).unref()
      }
    })
    session.last = work.catch(() => {})
    try {
      return await abortable(work, signal)
    } catch (error) {
      // Whatever still runs there ends with the page.
      if (error instanceof PageHangsError || signal?.aborted) await closeBrowserSession(id)
      throw error instanceof PageHangsError ? new Error(HANGS) : error
    }
  }

  async function act(
    page: BrowserPage,
    lines: string[],
    workspaceDir: string,
    { action, url, script }: BrowserToolInput,
  ): Promise<BrowserActionResult> {
    // An empty page would look like the agent's own, drawn white; a page that hung leaves one, too.
    if (['probe', 'screenshot'].includes(action) && !page.url) throw new Error('No page is open. Open one first.')
    switch (action) {
      case 'open':
        if (!url) throw new Error("browser 'open' requires a url")
        return { text: await open(page, lines, url) }
      case 'console':
        return { text: newest(lines) || '<no console messages>' }
      case 'eval':
        if (!script) throw new Error("browser 'eval' requires a script")
        return { text: (await run(page, script, 'The script threw: ', MOST_LETTERS)) ?? 'undefined' }
      case 'probe':
        return { text: reportOf(await run(page, PROBE_CALL, 'The probe failed to run: ')) }
      case 'screenshot': {
        const picture = await page.screenshot(scriptMs)
        const name = `screenshot-${Date.now()}.png`
        await writeFile(join(await generatedFolder(workspaceDir), name), picture)
        const screenshotPath = `${GENERATED_DIR}/${name}`
        return { text: `Saved screenshot to ${screenshotPath}`, screenshotPath }
      }
      default:
        throw new Error(`Unknown browser action: ${action}`)
    }
  }

  async function open(page: BrowserPage, lines: string[], url: string): Promise<string> {
    if (!OPENABLE.test(url)) {
      throw new Error(
        `Only web addresses and files of the workspace can be opened, not ${url}. Pass just the file name.`,
      )
    }
    lines.length = 0
    const { status = 0, statusText = '' } = await page.navigate(url, load)
    await delay(AFTER_LOAD_MS)
    const shown = z.object({ title: z.string(), text: z.string() }).parse(await page.read(READ_PAGE, alive))
    if (status >= 400) {
      return `Failed to open ${url}: HTTP ${status} ${statusText}.${shown.text && ` The server said: ${shown.text}`}`
    }
    const errors = lines.filter((line) => line.startsWith('[error]')).length
    const told = `${errors} console error${errors === 1 ? '' : 's'} already — read them with the console action.`
    return `Opened ${url}${shown.title && ` (title: ${shown.title})`}.${errors > 0 ? ` ${told}` : ''}`
  }

  async function run(
    page: BrowserPage,
    script: string,
    failed: string,
    mostLetters = Infinity,
  ): Promise<string | null | undefined> {
    const answer = await page.evaluate(wrapForEval(script, mostLetters), scriptMs).catch(async (error: unknown) => {
      if (!(error instanceof PageHangsError)) throw new Error(failed + (extractMessage(error) || 'unknown error'))
      // It may be the script alone that waits, for something that never comes.
      await page.evaluate('0', alive)
      throw new Error(
        `The script didn't end within ${scriptMs / 1000} seconds: it waits for something that never happens. The page itself still runs.`,
      )
    })
    const outcome = outcomeSchema.parse(answer)
    if ('error' in outcome) throw new Error(failed + (outcome.error || 'unknown error'))
    return outcome.text
  }

  async function closeBrowserSession(id: string): Promise<void> {
    const session = sessions.get(id)
    sessions.delete(id)
    clearTimeout(session?.idle)
    try {
      await (await session?.page)?.close()
    } catch (error) {
      log.warn(`failed to close agent browser: ${extractMessage(error)}`, SOURCE)
    }
  }

  return {
    runBrowserAction,
    closeBrowserSession,
    async closeAllBrowserSessions() {
      await Promise.all([...sessions.keys()].map(closeBrowserSession))
    },
  }
}

const READ_PAGE = `({
  title: document.title.slice(0, ${SERVER_SAID}),
  text: (document.body?.innerText ?? '').trim().slice(0, ${SERVER_SAID}),
})`

/**
 * The script is plain data until the page compiles it: as an expression, and only if that is no expression, as statements.
 * It runs once, and its value becomes text there, since not every value can leave the page.
 */
function wrapForEval(script: string, mostLetters: number): string {
  return `(async () => {
  const cut = (text) => (text?.length > ${mostLetters} ? text.slice(0, ${mostLetters}) + '… (the rest is left out)' : text)
  const source = ${JSON.stringify(script)}
  const AsyncFunction = (async () => {}).constructor
  try {
    let run
    try {
      run = new AsyncFunction('return (\\n' + source + '\\n)')
    } catch (error) {
      if (!(error instanceof SyntaxError)) throw error
      run = new AsyncFunction(source)
    }
    const value = await run()
    if (typeof value === 'string') return { text: cut(value) }
    try {
      return { text: cut(JSON.stringify(value)) }
    } catch {
      return { text: String(value) }
    }
  } catch (error) {
    return { error: String((error && error.stack) || error) }
  }
})()`
}

function reportOf(text: string | null | undefined): string {
  try {
    return formatProbeReport(probeReportSchema.parse(JSON.parse(text ?? '{}')))
  } catch {
    return `The probe returned something unreadable: ${text || '(nothing)'}`
  }
}

function newest(lines: string[]): string {
  const text = lines.join('\n')
  if (text.length <= MOST_LETTERS) return text
  const end = text.slice(-MOST_LETTERS)
  return `(earlier lines left out)\n${end.slice(end.indexOf('\n') + 1)}`
}
