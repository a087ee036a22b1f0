/**
 * The two ways into a session: what the user types goes to the open one, on the live settings; everything else goes to any
 * session, on the settings that it stored. Either way a prompt keeps the session, the folder and the preset that it was sent
 * with, whatever is opened while it is on its way.
 */
import { shallowReactive } from 'vue'
import { abortable } from '../../../../common/lib/abortable.ts'
import { GAME_STUDIO_QUICK_ID } from '../../../../common/lib/agentCapabilities.ts'
import { createAppError, createCancellation } from '../../../../common/lib/appErrors.ts'
import type { AgentAnswerOrigin, AgentSessionSettings, AgentTask } from '../../../../common/types/agent.ts'
import type { ZmbxUiMessage } from '../../../../common/types/message.ts'
import {
  AGENT_PRESET,
  isSameSession,
  mintSessionId,
  sessionTitleOf,
  snapshotSession,
} from '../../../lib/agents/sessionRecord.ts'
import { describeSettingsProblems, type SessionSettingsProblem } from '../../../lib/agents/settingsProblems.ts'
import { withOpenEnd } from '../../../lib/agents/turnMessages.ts'
import { explain } from '../../../lib/codedTexts.ts'
import { t } from '../../../lib/texts.ts'
import { usesSessionSettings } from '../../chat/settings/perSession.ts'
import { useErrors } from '../../errors.ts'
import { useModels } from '../../models/models.ts'
import { useAgentTasks } from '../agentTasks.ts'
import { importAttachments, type WorkspaceAttachment } from '../attachments.ts'
import type { AgentRuntime } from '../turns/agentRuntime.ts'
import type { SessionFiles } from './files.ts'
import type { SessionSettings } from './settings.ts'
import type { SessionState } from './state.ts'
import type { TurnContext, TurnContexts } from './turnContexts.ts'

/** The run that holds a session; whoever sends with its signal belongs to it. */
export interface SessionTaskLock {
  taskName: string
  signal: AbortSignal
}

type SendRefusal = 'no-session' | 'busy' | 'task-locked' | 'missing-folder' | 'settings-problems' | 'aborted'
type SendToSessionResult =
  | { ok: true }
  | { ok: false; reason: SendRefusal; message: string; problems?: SessionSettingsProblem[] }

interface SendOptions {
  useStoredSettings?: boolean
  settings?: AgentSessionSettings
  signal?: AbortSignal
  quietErrors?: boolean
  answer?: AgentAnswerOrigin
}

interface NewSession {
  workspaceDir: string
  settings: AgentSessionSettings
  title: string
  presetName?: string
  taskId?: string
  steps?: AgentTask['steps']
}

interface SendingDeps {
  state: SessionState
  files: SessionFiles
  settings: SessionSettings
  turnContexts: TurnContexts
  runtimes: { open(id: string): AgentRuntime; find(id: string): AgentRuntime | undefined }
  takeAttachments(): readonly WorkspaceAttachment[]
  /** Puts the attachments of a prompt back that didn't go out. */
  giveBackAttachments(attachments: readonly WorkspaceAttachment[]): void
}

export function setUpSending({ state, files, settings, turnContexts, runtimes, ...attachments }: SendingDeps) {
  const { sessions, openSessionId, workspaceDir, agentPresetName } = state
  const { contexts, liveContext, storedContext, isShown, inferenceOf, responseLocaleOf } = turnContexts
  /** Sends that wait for a game's folder or for attachments, by session. */
  const preparing = shallowReactive(new Map<string, AbortController>())
  /** Titles of sessions that have no record yet. */
  const titles = new Map<string, string>()

  const isBusy = (id: string) => preparing.has(id) || runtimes.find(id)?.processing.value === true

  /* Saving */

  /** Saves what the session's runtime holds, unless there is no message yet. */
  function saveSession(id: string, presetName?: string): void {
    const runtime = runtimes.find(id)
    const existing = sessions.value[id]
    const context = contexts.get(id)
    const isOpen = id === openSessionId.value && context?.stored !== true
    const folder = existing?.workspaceDir || (isOpen ? workspaceDir.value : '') || context?.workspaceDir
    const heldWith = existing?.presetName ?? context?.presetName ?? presetName ?? agentPresetName.value
    // A runtime over an outline would take the place of the whole.
    if (!runtime || !folder || !heldWith || existing?.isOutline) return
    const isScoped = usesSessionSettings(state.chatPresetNamed(heldWith) ?? null)
    const { messages } = runtime.thread
    const record = snapshotSession({
      id,
      workspaceDir: folder,
      messages: runtime.processing.value ? withOpenEnd(messages) : messages,
      existing,
      capabilities: isOpen ? settings.members.capabilities.value : (context?.capabilities ?? []),
      presetName: heldWith,
      responseLocale: responseLocaleOf(id),
      title: titles.get(id),
      ...(isScoped && { settings: isOpen ? settings.openSettings.value : existing ? undefined : context?.settings }),
      ...(isScoped && isOpen && { steps: state.openSteps.value, taskId: state.openTaskId.value }),
    })
    if (!record) return
    titles.delete(id)
    const { capabilities, ...withSettings } = record
    const next = record.settings ? withSettings : { ...withSettings, capabilities }
    if (!existing || !isSameSession(existing, next)) files.rewriteSession(next)
  }

  /* Sending */

  async function runTurn(id: string, context: TurnContext, send: (runtime: AgentRuntime) => Promise<void>) {
    contexts.set(id, context)
    await send(runtimes.open(id))
  }

  /** Right after a start, when the models' disk sleeps, nothing knows yet which one was chosen. */
  async function awaitModel(id: string, context: TurnContext): Promise<void> {
    if (context.inference.inference.activeModel) return
    await useModels().whenReady()
    context.inference = inferenceOf(id, context)
  }

  /** Of a session that was sent; a new one takes what there is. Told where the settings are, and by the prompt bar. */
  async function findLiveProblems(id: string, context: TurnContext): Promise<SessionSettingsProblem[]> {
    await awaitModel(id, context)
    await settings.loadMcpServersFor(context.capabilities)
    const isSent = (sessions.value[id]?.messages.length ?? 0) > 0
    if (!isSent || !usesSessionSettings(state.chatPresetNamed(context.presetName) ?? null)) return []
    const problems = settings.problemsOf({ ...context.settings, capabilities: [...context.capabilities] })
    if (problems.length === 0) return []
    useErrors().report(
      createAppError({
        category: 'validation',
        code: 'agent/session-settings-unusable',
        severity: 'warning',
        surface: 'inline',
        userMessage: t('AGENT_SETTINGS_UNUSABLE'),
        technicalMessage: problems.map(({ field, value }) => `${field}: ${value}`).join(', '),
      }),
    )
    return problems
  }

  /** Each game has a folder of its own, made from the first thing that is said about it. */
  async function prepareGameFolder(id: string, context: TurnContext, prompt: string): Promise<string> {
    const { workspaceDir: folder, capabilities, inference } = context
    if (folder && (await hostApi.games.read(folder))) return folder
    // The agent may have spoilt the game's card. What it built is still there.
    if (folder && sessions.value[id]?.workspaceDir === folder && (await isThere(folder))) return folder
    const { backend, activeModel } = inference.inference
    const game = await hostApi.games.create(prompt, {
      scaffold: !capabilities.includes(GAME_STUDIO_QUICK_ID),
      backend,
      startingModel: activeModel,
      initialPrompt: prompt,
    })
    // Only a session whose game was deleted is stored already: it goes on with the new one.
    files.changeRecord(id, { workspaceDir: game.dir })
    if (openSessionId.value === id) {
      workspaceDir.value = game.dir
      state.currentGame.value = game
      state.lastWorkspaceByKind.value = { ...state.lastWorkspaceByKind.value, games: game.dir }
    }
    return game.dir
  }

  const isThere = (folder: string) => hostApi.existsPath(folder).catch(() => false)

  /** A folder that was moved or unplugged isn't made anew: the agent would work beside the user's files. */
  async function hasFolder(folder: string): Promise<boolean> {
    if (folder && (await isThere(folder))) return true
    useErrors().report(
      createAppError({
        category: 'validation',
        code: 'agent/no-workspace',
        userMessage: folder ? t('AGENT_WORKSPACE_FOLDER_MISSING', { path: folder }) : t('AGENT_NO_WORKSPACE'),
      }),
    )
    return false
  }

  /** Nothing when it can't go out; the user has been told why. */
  async function prepare(
    id: string,
    context: TurnContext,
    { prompt, attached, signal }: { prompt: string; attached: readonly WorkspaceAttachment[]; signal: AbortSignal },
  ): Promise<string | undefined> {
    if ((await findLiveProblems(id, context)).length > 0) return undefined
    const isGame = state.chatPresetNamed(context.presetName)?.agentWorkspace === 'games'
    if (isGame) context.workspaceDir = await prepareGameFolder(id, context, prompt)
    if (!(await hasFolder(context.workspaceDir)) || signal.aborted) return undefined
    return prompt + (await importAttachments(context.workspaceDir, attached))
  }

  /** Into the open session. Answers when the turn has ended, and whether there was one. */
  async function generate(prompt: string, { title }: { title?: string } = {}): Promise<boolean> {
    const id = openSessionId.value
    if (isBusy(id)) return false
    const context = liveContext()
    const control = new AbortController()
    preparing.set(id, control)
    const { signal } = control
    // What is attached from now on goes with the next prompt.
    const attached = attachments.takeAttachments()
    let text: string | undefined
    try {
      text = await abortable(prepare(id, context, { prompt, attached, signal }), signal)
    } catch (error) {
      if (!signal.aborted) useErrors().report(error, { category: 'backend', code: 'agent/not-prepared' })
    } finally {
      if (preparing.get(id) === control) preparing.delete(id)
    }
    if (text === undefined) {
      attachments.giveBackAttachments(attached)
      return false
    }
    const words = text
    if (title && !sessions.value[id]) titles.set(id, title)
    await runTurn(id, context, (runtime) => runtime.send(words))
    return true
  }

  /** A prompt that is still on its way doesn't go out. */
  function cancelPreparation(id: string): void {
    preparing.get(id)?.abort(createCancellation())
    preparing.delete(id)
  }

  /** The open session's last prompt, which never ran. */
  async function resend(): Promise<void> {
    const id = openSessionId.value
    if (isBusy(id)) return
    const context = liveContext()
    if ((await findLiveProblems(id, context)).length > 0) return
    if (!(await hasFolder(context.workspaceDir)) || !(await files.readWhole(id)) || isBusy(id)) return
    await runTurn(id, context, (runtime) => runtime.resend())
  }

  function refuse(reason: SendRefusal, message: string, problems?: SessionSettingsProblem[]): SendToSessionResult {
    return { ok: false, reason, message, ...(problems && { problems }) }
  }

  function refuseHeld(id: string, signal: AbortSignal | undefined): SendToSessionResult | undefined {
    const lock = useAgentTasks().lockOf(id)
    if (lock && lock.signal !== signal) {
      return refuse('task-locked', t('AGENT_TASK_SESSION_LOCKED', { name: lock.taskName }))
    }
    return isBusy(id) ? refuse('busy', t('AGENT_SESSION_BUSY')) : undefined
  }

  /** Answers when the turn was handed over or refused; its end is told to the listeners. */
  async function sendToSession(id: string, prompt: string, options: SendOptions = {}): Promise<SendToSessionResult> {
    const { signal } = options
    const isOpen = id === openSessionId.value && !options.useStoredSettings && !options.settings
    const isLive = isOpen && isShown(id)
    if (!isLive && !sessions.value[id]) return refuse('no-session', `No agent session ${id}.`)
    const held = refuseHeld(id, signal)
    if (held) return held

    const own = isOpen ? settings.openSettings.value : options.settings
    const context = isLive ? liveContext() : storedContext(id, own)
    if (!context) return refuse('no-session', `No agent session ${id}.`)
    if (!isLive) await awaitModel(id, context)
    const unusable = isLive ? await refuseLiveSettings(id, context) : await refuseStoredSettings(context)
    if (unusable) return unusable
    const folder = context.workspaceDir
    if (!folder || !(await isThere(folder))) {
      return refuse('missing-folder', t('AGENT_WORKSPACE_FOLDER_MISSING', { path: folder }))
    }
    if (!(await files.readWhole(id))) return refuse('no-session', `No agent session ${id}.`)
    // All of that took a while.
    if (!isLive && !sessions.value[id]) return refuse('no-session', `No agent session ${id}.`)
    const heldMeanwhile = refuseHeld(id, signal)
    if (heldMeanwhile) return heldMeanwhile
    if (signal?.aborted) return refuse('aborted', 'The send was cancelled.')

    const { quietErrors, answer } = options
    const metadata = answer && ({ origin: answer.channel } as ZmbxUiMessage['metadata'])
    runTurn(id, { ...context, quietErrors, answer }, (runtime) => runtime.send(prompt, metadata)).catch(
      (error: unknown) =>
        useErrors().report(error, {
          category: 'inference',
          code: 'agent/turn-failed',
          userMessage: t('AGENT_TURN_FAILED', { reason: explain(error) }),
          surface: 'silent',
        }),
    )
    return { ok: true }
  }

  async function refuseLiveSettings(id: string, context: TurnContext): Promise<SendToSessionResult | undefined> {
    const problems = await findLiveProblems(id, context)
    return problems.length > 0 ? refuse('settings-problems', t('AGENT_SETTINGS_UNUSABLE'), problems) : undefined
  }

  async function refuseStoredSettings(context: TurnContext): Promise<SendToSessionResult | undefined> {
    await settings.loadMcpServersFor(context.capabilities)
    const problems = settings.problemsOf({ ...context.settings, capabilities: [...context.capabilities] })
    return problems.length > 0 ? refuse('settings-problems', describeSettingsProblems(problems), problems) : undefined
  }

  /** Stored and listed at once, but not opened. */
  function createSession({ presetName = AGENT_PRESET, steps, taskId, title, ...fields }: NewSession): string {
    const id = mintSessionId()
    const now = Date.now()
    files.rewriteSession({
      id,
      workspaceDir: fields.workspaceDir,
      title: sessionTitleOf(title),
      messages: [],
      createdAt: now,
      updatedAt: now,
      presetName,
      settings: { ...fields.settings },
      ...(taskId !== undefined && { taskId }),
      ...(steps && { steps: steps.map((step) => ({ ...step })) }),
    })
    return id
  }

  return {
    isBusy,
    cancelPreparation,
    saveSession,
    members: {
      generate,
      sendToSession,
      createSession,
    },
    resend,
  }
}
