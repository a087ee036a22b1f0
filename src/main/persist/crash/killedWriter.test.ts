/**
 * Kills a process that saves to every store, again and again in one home, and looks at what is there afterwards. A
 * short round by default; ZMBX_KILLS sets how many.
 */
import { spawn } from 'node:child_process'
import { setTimeout as wait } from 'node:timers/promises'
import { fileURLToPath } from 'node:url'
import { expect, test } from 'vitest'
import { testDeps } from '../kit/testDeps.ts'
import { useTestUserData } from '../kit/testUserData.ts'
import { createUserData } from '../userData.ts'
import { fromText } from './values.ts'

const userData = createUserData(testDeps())

/**
 * ZMBX_KILLS=200 makes a longer run; the time limit of the test grows with it, 5 seconds for each
 * kill, so 100 seconds for the default 20.
 */
const KILLS = Number(process.env.ZMBX_KILLS ?? 20)
/**
 * Life 3 hands its writer 3,000,000 to start from. As long as no life counts a million further,
 * whatever a later life saves is greater than anything from an earlier one, and a plain comparison
 * tells old from new.
 */
const VALUES_PER_LIFE = 1_000_000
const LONGEST_LIFE_MS = 100

const data = useTestUserData()

/** Answers what the process had reported as saved when it was killed: places with their latest values. */
async function saveUntilKilled(firstValue: number): Promise<Map<string, number>> {
  const writer = spawn(process.execPath, [fileURLToPath(new URL('writer.ts', import.meta.url)), String(firstValue)], {
    stdio: ['ignore', 'pipe', 'inherit'],
  })
  let output = ''
  // Settled by the first output or by the end of the process, whichever comes first, so a writer
  // that dies before it reports anything fails the test instead of hanging it.
  const { promise: started, resolve: start } = Promise.withResolvers<void>()
  writer.stdout.setEncoding('utf8').on('data', (text) => {
    output += text
    start()
  })
  const { promise: closed, resolve: close } = Promise.withResolvers<NodeJS.Signals | null>()
  // `close` comes after the output has ended, `exit` may come before: reports still in the pipe at
  // the kill are counted too.
  writer.on('close', (_, signal) => {
    close(signal)
    start()
  })
  await started
  // Counted from the first output, so that the time the process takes to start doesn't use up the
  // wait. The random length lets the kill land at a different point of the work each time.
  await wait(Math.random() * LONGEST_LIFE_MS)
  writer.kill('SIGKILL')
  // A writer that ended by itself has another signal or null here.
  expect(await closed).toBe('SIGKILL')

  const saved = new Map<string, number>()
  // A line `session 7 2000013` gives the place `session 7` and the value 2000013. If the kill cuts
  // the last line within its number, the value read is smaller, which only asks for less.
  for (const [, place = '', value] of output.matchAll(/^(\w+ \S+) (\d+)$/gm)) {
    saved.set(place, Math.max(Number(value), saved.get(place) ?? 0))
  }
  return saved
}

async function readThreads() {
  // By id, because the last main thread can come with the first share and again with the later one
  // that covers its position; the later copy then counts.
  const threads = new Map<string, unknown[]>()
  let next: string | null | undefined = null
  do {
    const share = await userData.conversations.bootstrapConversations(next)
    if (share.status === 'empty') break
    for (const { id, messages } of share.threads) threads.set(id, messages)
    // The id of the oldest thread in the share's range, absent once the range reaches the start of
    // the index, which ends the loop.
    next = share.earlier
  } while (next)
  return Array.from(threads, ([id, messages]) => ({ id, messages }))
}

/** Opens every store as a start does, and answers all places with their values. Fails on anything that isn't whole. */
async function readStores(): Promise<Map<string, number>> {
  const threads = await readThreads()
  const sessions = await userData.agentSessions.bootstrapAgentSessions()
  const gallery = await userData.mediaItems.bootstrapMediaItems()
  const workspace = await userData.agentWorkspace.readAgentWorkspaceState()
  const documents = await userData.ragDocuments.readRagDocumentSection()
  const { sections: preferences } = await userData.preferences.readAllPreferences()
  // Owners are looked up by reference, so a reported channel message outside `message-0` to
  // `message-9` would count as lost.
  const refs = Array.from({ length: 10 }, (_, index) => `message-${index}`)
  const owners = await Promise.all(refs.map((ref) => userData.channelMessages.channelMessageOwner('telegram', ref)))
  const clips = (await data.names('audio')).filter((name) => name.endsWith('.wav'))
  const texts: [place: string, text: unknown][] = [
    ...threads.flatMap(({ id, messages }): [string, unknown][] => {
      const [first] = messages as { text: string }[]
      // A thread that was being deleted may still be listed, but then nothing of it is left.
      return first ? [[`conversation ${id}`, first.text]] : []
    }),
    ...(sessions.status === 'ok' ? sessions.sessions : []).map(({ id, title }): [string, unknown] => [
      `session ${id}`,
      title,
    ]),
    ...(gallery.status === 'ok' ? gallery.items : []).map((item): [string, unknown] => [
      `media ${item.id}`,
      item.type === 'image' && item.imageUrl,
    ]),
    ...(await userData.agentTasks.readAgentTasks()).map(({ id, name }): [string, unknown] => [`task ${id}`, name]),
    ...Object.entries(preferences).map(([name, value]): [string, unknown] => [`preference ${name}`, value]),
    ...owners.flatMap((owner, index): [string, unknown][] =>
      owner && 'sessionId' in owner ? [[`channel ${refs[index]}`, owner.sessionId]] : [],
    ),
    ...(await Promise.all(
      clips.map(async (name): Promise<[string, unknown]> => [`audio ${name}`, await data.text(`audio/${name}`)]),
    )),
  ]
  if (workspace) texts.push(['workspace folder', workspace.workspaceDir])
  const [document] = (documents?.ragList ?? []) as { text: string }[]
  if (document) texts.push(['documents list', document.text])
  // Grants hold their value as a number in `createdAt`, so they bypass `fromText`.
  const grants = (await userData.grants.listPermissionGrants()).map(({ key, createdAt }): [string, number] => [
    `grant ${key}`,
    createdAt,
  ])
  return new Map([...texts.map(([place, text]): [string, number] => [place, fromText(text)]), ...grants])
}

test(`whatever was reported as saved is there after ${KILLS} kills`, { timeout: KILLS * 5000 }, async () => {
  const expected = new Map<string, number>()
  let reports = 0
  for (let life = 1; life <= KILLS; life += 1) {
    const saved = await saveUntilKilled(life * VALUES_PER_LIFE)
    reports += saved.size
    // Kept through all later lives: what life 1 reported must still be there after the last kill,
    // unless a newer report replaces it. An id reported as deleted must therefore not be reported
    // as a saved conversation too, since one of the two would always count as lost.
    for (const [place, value] of saved) expected.set(place, value)
    const found = await readStores()
    // More than was reported is fine, as a save may be finished when the kill stops its report:
    // after 3000041, finding 3000042 passes and 3000040 is lost. A missing place counts as 0. The
    // negated `>=` also catches NaN, which `<` would let through.
    const lost = [...expected].filter(([place, value]) =>
      place.startsWith('deleted ')
        ? found.has(place.replace('deleted', 'conversation'))
        : !((found.get(place) ?? 0) >= value),
    )
    // `life` stands on both sides only so that a failure shows after which kill the values were
    // gone.
    expect({ life, lost }).toEqual({ life, lost: [] })
  }
  expect(await data.names()).not.toContainEqual(expect.stringContaining('unreadable'))
  // Without reports nothing could be lost and the test would pass emptily; the lives must average
  // more than one reported place.
  expect(reports).toBeGreaterThan(KILLS)
})
