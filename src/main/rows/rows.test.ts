/*
 * Checks the answers of many rows and the calls they make, without the subsystems behind them.
 * Most tests build a registry over a recorder, call a row as the window would and compare both its
 * answer and the noted calls, which also shows what a refused request did not reach. The settings
 * tests use a record that really changes and a list of the effects that follow. No state is shared
 * between tests except the window, its context and one failure answer, which stay unchanged.
 */
import { expect, test } from 'vitest'
import { LocalSettingsSchema, type LocalSettings } from '../../common/types/settings.ts'
import type { RequestContext, ShellWindow } from '../../shell/types.ts'
import { buildAgentModeRegistry } from './agentMode.ts'
import { buildAgentStoresRegistry } from './agentStores.ts'
import { buildArtifactRegistry } from './artifact.ts'
import { buildConversationsRegistry } from './conversations.ts'
import { buildDemoModeRegistry } from './demoMode.ts'
import { buildMcpRegistry } from './mcp.ts'
import { buildMediaItemsRegistry } from './mediaItems.ts'
import { buildModelsRegistry } from './models.ts'
import { buildPermissionsRegistry, buildPermissionsSendRegistry } from './permissions.ts'
import { buildSettingsRegistry, type SettingsDeps } from './settings.ts'

/**
 * Just enough of a window for rows that tie a question to its page: an id, and an on that returns
 * a function for taking the listener off again.
 */
const window = { id: 1, on: () => () => {} } as unknown as ShellWindow
const context: RequestContext = { sender: window }

/** Collaborators of which each notes its call and answers what `answers` says. */
function recorder(answers: Record<string, unknown> = {}) {
  const calls: unknown[][] = []
  // The proxy has a function for whatever name is asked, so no test lists its collaborators. Two
  // things follow: a plain value such as settings can't come from it, and spreading it gives an
  // empty object, because the target behind it has no keys.
  const deps = new Proxy(
    {},
    {
      get:
        (_target, name: string) =>
        async (...args: unknown[]) => {
          // Noted before the outcome is decided, so a call that fails is in the list too.
          calls.push([name, ...args])
          const answer = answers[name]
          // An Error among the answers is thrown, which in an async function means a rejection. A
          // failure object that is no Error is returned like any other answer, and a name without
          // an entry gives undefined.
          if (answer instanceof Error) throw answer
          return answer
        },
    },
  )
  return { calls, deps: deps as never }
}

test('arguments of the wrong kind are answered in the shape of their row, and reach no store', async () => {
  const { calls, deps } = recorder()
  const conversations = buildConversationsRegistry(deps)
  const gallery = buildMediaItemsRegistry(deps)
  const permissions = buildPermissionsRegistry(deps)
  const sessions = buildAgentStoresRegistry(deps)
  // The cast lets a wrong value past the type check, as the wire would deliver it at run time.
  const number = 7 as never
  expect(
    await Promise.all([
      conversations['conversations:delete'](context, number),
      conversations['conversations:saveLastMainKey'](context, number),
      gallery['mediaItems:migrate'](context, {} as never),
      gallery['mediaItems:delete'](context, ['a', number]),
      permissions['permissions:requestDownload'](context, {} as never),
      permissions['permissions:grant'](context, 'k', 'always' as never),
      permissions['permissions:restore'](context, null as never),
      sessions['agentMode:saveActiveSessionId'](context, number),
    ]),
  ).toEqual([
    { success: false, error: 'conversation id must be a string' },
    { success: false, error: 'lastMainKey must be a string or null' },
    { status: 'error', error: 'legacy media items payload must be an array' },
    { success: false, error: 'media item ids payload must be an array of strings' },
    { success: false, error: 'download models must be an array', cancelled: false },
    { success: false, error: 'grant origin must be remember or pre-grant' },
    { success: false, error: 'restore payload must be a grant' },
    { success: false, error: 'activeSessionId must be a string or null' },
  ])
  // The proof that the checks come first: had one row called its store before checking, the call
  // would stand here.
  expect(calls).toEqual([])
})

test('a model that the system holds on to is answered with the reason', async () => {
  // On Linux the entries under /proc/self can't be deleted, whoever asks, so the failure comes
  // from the system itself. The path below lies inside the ggufLLM folder.
  const modelPaths = { ggufLLM: '/proc/self', karvexLLM: '', embedding: '' }
  const registry = buildModelsRegistry({ folders: { modelPaths }, comfyUiModels: () => undefined } as never)
  // Only the path is looked for in the error, as the rest of the wording belongs to the system.
  expect(await registry.deleteModelPath(context, '/proc/self/comm')).toEqual({
    success: false,
    error: expect.stringContaining('/comm') as string,
  })
})

test('a refused download is told from a failed one', async () => {
  // The two failures differ in the cancelled property, which is the field the row looks at; the
  // message plays no part in it.
  const refusal = Object.assign(new Error('Declined'), { cancelled: true })
  const ask = (failure: Error) => {
    const registry = buildPermissionsRegistry(recorder({ requestDownloadConsent: failure }).deps)
    return registry['permissions:requestDownload'](context, [])
  }
  expect([await ask(refusal), await ask(new Error('offline'))]).toEqual([
    { success: false, error: 'Declined', cancelled: true },
    { success: false, error: 'offline', cancelled: false },
  ])
})

test('a wait on the user counts whatever its reason is worth', () => {
  const { calls, deps } = recorder()
  // The reporter is a send and returns nothing, so the test looks at the noted calls. Four reports
  // give three calls: a summary of 250 characters is cut to 200, the unknown kind 'sleep' loses
  // its reason but not its wait, the end of a wait drops its reason, and the text 'true' is not
  // passed on.
  const report = buildPermissionsSendRegistry(deps)['permissions:awaitingUser']
  report(context, 'c', true, { kind: 'question', summary: 'x'.repeat(250) })
  report(context, 'c', true, { kind: 'sleep' as never, summary: 'x' })
  report(context, 'c', false, { kind: 'question' })
  report(context, 'c', 'true' as never)
  expect(calls).toEqual([
    ['setAwaitingUser', 'c', true, { kind: 'question', summary: 'x'.repeat(200) }],
    ['setAwaitingUser', 'c', true, undefined],
    ['setAwaitingUser', 'c', false, undefined],
  ])
})

test('a media run of the window belongs to its panel, and a malformed one never starts', async () => {
  const settled = { state: 'completed', items: [] }
  const { calls, deps } = recorder({ submitArtifactRun: settled })
  const run = buildArtifactRegistry(deps)['artifact:run']
  const preset = { type: 'comfy', name: 'Draft', backend: 'comfyui', comfyUiApiWorkflow: {} }
  const params = { prompt: '', negativePrompt: '', seed: -1, inferenceSteps: 4, width: 8, height: 8, batchSize: 1 }
  // The request claims a tool as its owner. The expected call has the panel instead, so what the
  // window says about ownership must not count.
  const request = { runId: 'r', mode: 'imageGen', preset, params, inputs: [], owner: { kind: 'tool', toolCallId: 't' } }

  // The unknown queue 'later' is expected to arrive as 'turn'. With toBe the answer has to be the
  // very object that the run gave, not a copy.
  expect(await run(context, request as never, { queue: 'later' as never })).toBe(settled)
  expect(calls).toEqual([
    ['submitArtifactRun', expect.objectContaining({ runId: 'r', owner: { kind: 'panel' } }), { queue: 'turn' }],
  ])
  // As a page does that was loaded anew.
  expect(await run(context, request as never)).toBe(settled)
  // The same runId came twice and was submitted once: the second request gets the settled result
  // of the first.
  expect(calls).toHaveLength(1)
  // A batch size of 1.5 is no whole number, so the run is answered as failed and not submitted.
  expect(await run(context, { ...request, params: { ...params, batchSize: 1.5 } } as never)).toEqual({
    state: 'failed',
    items: [],
    error: 'Malformed artifact run request',
  })
  // The second noted call is the warning and not another run. It names the field at fault, which
  // the answer to the window leaves out.
  expect(calls[1]).toEqual(['warn', expect.stringContaining('batchSize'), 'host-backend'])
})

/**
 * The answer that several failures below must come to, whether the collaborator returned it or
 * threw an Error with the same message.
 */
const failed = { success: false, error: 'disk full' }

// The columns are the case, what the collaborators answer, the expected answer and whether the
// messages of the session are forgotten. That step is taken only when the record and the runtime
// are both gone. If it fails itself, the deletion still counts as done.
test.each([
  ['both halves done', {}, { success: true }, true],
  ['the record stays', { deleteAgentSessionRecord: failed }, failed, false],
  ['the runtime stays', { deleteAgentSession: failed }, failed, false],
  ['an unusable id', { deleteAgentSessionRecord: new Error('disk full') }, failed, false],
  ['a message map that fails', { forgetSessionMessages: new Error('locked') }, { success: true }, true],
])('deleting an agent session: %s', async (_name, outcome, answer, forgotten) => {
  const done = { success: true }
  // The outcome is spread last, so it replaces the success of just the half that the case is
  // about.
  const { calls, deps } = recorder({ deleteAgentSessionRecord: done, deleteAgentSession: done, ...outcome })
  expect(await buildAgentModeRegistry(deps)['agentMode:deleteSession'](context, 's')).toEqual(answer)
  expect(calls.some(([name]) => name === 'forgetSessionMessages')).toBe(forgotten)
})

test('a switch of Shared Use that breaks off is answered like a refused one', async () => {
  const { deps } = recorder({ enterDemoMode: new Error('disk full') })
  const registry = buildDemoModeRegistry({ demoMode: deps, relaunchApp() {}, listPresets: async () => [] })
  expect(await registry['demoMode:enter'](context)).toEqual(failed)
})

/** The settings registry over a live record, with a note of what follows an update. */
function settingsWorld(start: Partial<LocalSettings> = {}, commandLine: string[] = []) {
  // Parsing gives each test a record of its own, filled up with defaults. The update below changes
  // this same object, so a test can read the result from settings.
  const settings = LocalSettingsSchema.parse(start)
  const effects: unknown[] = []
  const deps: SettingsDeps = {
    settings,
    updateSettings(changes) {
      Object.assign(settings, changes)
      return { success: true }
    },
    locale: () => 'de-DE',
    commandLine,
    currentDemoConfig: async () => ({ ...settings, source: 'user', sharedInstall: false }),
    getDemoProfile: () => null,
    reloadDemoProfile: () => effects.push('profile'),
    invalidatePresetCatalog: () => effects.push('catalogue'),
    setDisabledBackends: (names) => effects.push(names),
    log: { info() {}, warn() {} },
  }
  return { settings, effects, registry: buildSettingsRegistry(deps) }
}

test('an update with one key of Shared Use changes nothing at all', () => {
  const { settings, effects, registry } = settingsWorld()
  // The key is present though its value is undefined, so the refusal must go by the key. The
  // product mode beside it would be fine alone, and shows that no half of the update is applied.
  const updates = { productMode: 'essentials', demoModeKiosk: undefined } as const
  expect(registry.updateLocalSettings(context, updates)).toEqual({
    success: false,
    error: 'Demo Mode settings are changed through demoMode:* only',
  })
  // Neither the record nor the list of effects has changed.
  expect([settings.productMode, effects]).toEqual([undefined, []])
})

test('the Admin Passcode leaves only with the Shared Use settings, which check what is entered', async () => {
  const { registry } = settingsWorld({ demoModePasscode: '1234' })
  // Both rows read the same record. The general settings must come without the passcode, the
  // Shared Use settings with it.
  expect([await registry.getLocalSettings(context), await registry.getDemoModeSettings(context)]).toEqual([
    expect.not.objectContaining({ demoModePasscode: '1234' }),
    expect.objectContaining({ demoModePasscode: '1234' }),
  ])
})

test('an update reaches whoever works by the old value', () => {
  const { effects, registry } = settingsWorld({ isDemoModeEnabled: true, disabledBackends: ['ai-backend'] })
  registry.updateLocalSettings(context, { productMode: 'essentials', disabledBackends: [] })
  // The order is part of the expectation: the catalogue, then the profile, then the new list of
  // disabled backends. That list is empty here and still handed over, since it is what enables
  // 'ai-backend' again.
  expect(effects).toEqual(['catalogue', 'profile', []])
})

test('launch flags from the window fill only what still holds its default', () => {
  const versionOverrides = { a: { version: '1' } }
  // An empty text counts as a choice, so the old '--y' must not replace it. The build variant and
  // the version overrides are kept as well, the latter without merging in entry b.
  const chosen = { llamaCppParameters: '', versionOverrides, llamaCppBuildVariant: 'ssd-offload' } as const
  const { settings, registry } = settingsWorld(chosen)
  const old = {
    comfyUiParameters: '--x',
    llamaCppParameters: '--y',
    llamaCppOffloadDrive: null,
    karvexKvCacheU4: true,
    llamaCppBuildVariant: 'standard',
    versionOverrides: { b: { version: '2' } },
  }
  expect(registry.migrateBackendLaunchSettings(context, old)).toEqual({ success: true })
  // What was not chosen is taken from the old values. A null for the drive is accepted as a value
  // and is no error.
  const taken = { comfyUiParameters: '--x', llamaCppOffloadDrive: null, karvexKvCacheU4: true }
  expect(settings).toMatchObject({ ...chosen, ...taken })
  // A build that the settings don't know gets a failure for an answer.
  const unknownBuild = registry.migrateBackendLaunchSettings(context, { llamaCppBuildVariant: 'fast' })
  expect(unknownBuild).toMatchObject({ success: false })
})

// Without the flag the answer is null. Otherwise the first flag counts, and of its value the part
// before a further equals sign: 'video=1' gives 'video'. Case matters, and an empty or unaccepted
// name falls back to 'chat', as 'IMAGEGEN' and 'agent' do.
test.each([
  [[], null],
  [['--start-page=video=1'], 'video'],
  [['--x', '--start-page=imageGen', '--start-page=video'], 'imageGen'],
  [['--start-page=IMAGEGEN'], 'chat'],
  [['--start-page='], 'chat'],
  [['--start-page=agent'], 'chat'],
])('started with %j the window opens %s', (commandLine, page) => {
  expect(settingsWorld({}, commandLine).registry.getInitialPage(context)).toBe(page)
})

test('an MCP server is stopped before its entry changes, and one that was found by itself stays away', async () => {
  const { calls, deps } = recorder()
  // These two must have fixed values: from the recorder, settings would be a function without a
  // list in it, and isAutoDetectId would give a promise, which is truthy for any id.
  const known = {
    settings: { mcpAutoDetectionDismissed: ['other'] },
    isAutoDetectId: (id: string) => id === 'found',
  }
  const mcp = buildMcpRegistry(
    new Proxy(deps, { get: (others, name) => Reflect.get(known, name) ?? Reflect.get(others, name) }),
  )
  await mcp['mcp:updateServer'](context, 'mine', { command: 'a' })
  await mcp['mcp:removeServer'](context, 'mine')
  await mcp['mcp:removeServer'](context, 'found')
  // The stop comes before the change in all three cases. Removing 'mine' leaves the settings
  // alone. Removing 'found' adds its id to the dismissed ones and keeps 'other', so detection has
  // a record of what the user sent away.
  expect(calls).toEqual([
    ['stopMcpServer', 'mine'],
    ['updateMcpServer', 'mine', { command: 'a' }],
    ['stopMcpServer', 'mine'],
    ['removeMcpServer', 'mine'],
    ['stopMcpServer', 'found'],
    ['removeMcpServer', 'found'],
    ['updateSettings', { mcpAutoDetectionDismissed: ['other', 'found'] }],
  ])
})
