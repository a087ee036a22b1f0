/**
 * `/imgGen`: a menu of presets in the channel, a prompt, and the pictures. It runs a preset as the desktop's panel does, and
 * changes nothing of what the panel shows. Each person has one menu open at a time.
 */
import type { ChannelKind } from '../../../common/types/homeAgent.ts'
import type { ArtifactRunResult, MediaItem } from '../../../common/types/media.ts'
import type { ToolMedia } from '../../../common/types/message.ts'
import type { ComfyUiPreset } from '../../../common/types/preset.ts'
import { personAt } from '../../lib/channels/adapter.ts'
import { cut } from '../../lib/channels/markdown.ts'
import { say } from '../../lib/codedTexts.ts'
import { escapeHtml } from '../../lib/markdown/html.ts'
import { presetDisplayName } from '../../lib/presets/names.ts'
import { t } from '../../lib/texts.ts'
import { usePresets } from '../presets.ts'
import { presetGate } from '../prompt/choosePreset.ts'
import { reply, type Place } from './place.ts'
import type { RemoteTurn, RemoteTurns } from './remoteTurns.ts'
import type { RemoteThreads } from './threads.ts'

/**
 * Counted anew by `showPicker` and by `choose`. Only `expire` acts on it, so whoever hands in
 * messages must call that first, as the inbound line does before each one.
 */
const PENDING_MS = 300_000
const TICK_MS = 500
/** Telegram's limit; one menu suits every channel. */
const CALLBACK_BYTES = 64
/**
 * In UTF-16 units, with the ellipsis included.
 */
const LABEL_LENGTH = 30
/**
 * What follows the prefix is the preset's full name, which the inbound side slices off and gives
 * to `choose`. The prefix takes 14 of the 64 bytes, which leaves 50 for the name.
 */
export const PRESET_CALLBACK = 'imgGen:preset:'
export const CANCEL_CALLBACK = 'imgGen:cancel'

type MediaType = 'image' | 'video' | 'model3d'
const TYPING: Record<MediaType, string> = { image: 'upload_photo', video: 'upload_video', model3d: 'upload_document' }

/**
 * The prompt and the preset may come in either order; each phase keeps the half that is known. In
 * the first, `prompt` may be empty, and then a tap leads to the second.
 */
type Pending =
  | { phase: 'awaitingPresetTap'; prompt: string; deadline: number }
  | { phase: 'awaitingPrompt'; presetName: string; deadline: number }

/** A picture that is being made for a channel. */
export interface PictureUnderWay {
  presetName: string
  prompt: string
  runId: string
}

/** What runs media; the results are in the gallery as well. */
export interface MediaRunner {
  run(
    request: { mediaType: MediaType; workflow: string; variant?: string; prompt: string },
    context: { runId: string; isResumed: boolean; abortSignal: AbortSignal },
  ): Promise<ArtifactRunResult>
  /** What the run is doing, and not the one before it. */
  phase(runId: string): { state: string; step?: string }
}

interface ImageRequestsOptions {
  threads: Pick<RemoteThreads, 'bringForward'>
  turns: RemoteTurns
  runner(): Promise<MediaRunner | undefined>
  sendMedium(place: Place, medium: ToolMedia, caption: string): Promise<void>
}

export type ImageRequests = ReturnType<typeof createImageRequests>

export function createImageRequests({ threads, turns, runner, sendMedium }: ImageRequestsOptions) {
  /** By person. */
  const pending = new Map<string, Pending>()
  // One entry a channel is enough while its messages are handled one at a time. It stands only as
  // long as the runner works, so a page that takes over resumes no finished run.
  const underWay = new Map<ChannelKind, PictureUnderWay>()
  const deadline = () => Date.now() + PENDING_MS

  async function showPicker(place: Place, prompt: string): Promise<void> {
    threads.bringForward()
    const presets = usePresets()
      .getPresetsByCategories(['create-images'], 'comfy')
      .filter((preset): preset is ComfyUiPreset => preset.type === 'comfy' && !preset.excludeFromHomeAgentPicker)
      // A menu can't grey anything out.
      .filter((preset) => presetGate(preset).enabled)
    // The runner is asked for only if there is something to offer.
    if (presets.length === 0 || !(await runner())) {
      return void (await reply(place, t('CHANNEL_IMAGE_NO_PRESETS')))
    }
    // The label may be shortened, but the callback must carry the whole name, since `choose` has
    // nothing else to find the preset by. A name that doesn't fit is therefore left out: 50 bytes
    // pass, 51 don't.
    const buttons = presets
      .map(({ name }) => ({ text: shorten(presetDisplayName(name)), callbackData: PRESET_CALLBACK + name }))
      .filter(({ callbackData }) => new TextEncoder().encode(callbackData).length <= CALLBACK_BYTES)
    if (buttons.length === 0) {
      return void (await reply(place, t('CHANNEL_IMAGE_LONG_NAMES')))
    }
    // Replaces an earlier menu of the same person, and comes before the keyboard is sent, so that
    // even a quick tap finds it. The replies above return earlier and leave an older menu as it
    // was.
    pending.set(personAt(place), { phase: 'awaitingPresetTap', prompt, deadline: deadline() })
    const intro = t(prompt ? 'CHANNEL_IMAGE_PICK' : 'CHANNEL_IMAGE_PICK_FIRST')
    const rows = [...buttons, { text: t('CHANNEL_QUESTION_CANCEL'), callbackData: CANCEL_CALLBACK }].map((button) => [
      button,
    ])
    await place.adapter.keyboard(place.adapter.formatRichSnippet(intro), rows, place.meta)
  }

  /** Also on a menu that has expired: then the prompt is asked for. */
  async function choose(place: Place, presetName: string): Promise<void> {
    const person = personAt(place)
    const menu = pending.get(person)
    // Empty for no menu, for a blank prompt, and for a second tap while the prompt is awaited;
    // that tap just changes the preset.
    const prompt = menu?.phase === 'awaitingPresetTap' ? menu.prompt.trim() : ''
    if (prompt) {
      // Closed before the run starts, so a second tap on the same buttons asks for a new prompt
      // and doesn't make the picture twice.
      pending.delete(person)
      return run(place, { presetName, prompt })
    }
    pending.set(person, { phase: 'awaitingPrompt', presetName, deadline: deadline() })
    await reply(place, t('CHANNEL_IMAGE_SELECTED', { name: escapeHtml(presetDisplayName(presetName)) }))
  }

  async function cancel(place: Place): Promise<void> {
    const wasOpen = pending.delete(personAt(place))
    await reply(place, t(wasOpen ? 'CHANNEL_IMAGE_CANCELLED' : 'CHANNEL_IMAGE_NOTHING'))
  }

  /** `before` is the run of the page before this one. */
  async function run(
    place: Place,
    { presetName, prompt }: Pick<PictureUnderWay, 'presetName' | 'prompt'>,
    before?: string,
  ): Promise<void> {
    const { adapter, meta } = place
    // The variant is the one active when the run starts, which may differ from that at the time of
    // the menu.
    const variant = usePresets().activeVariantName[presetName]
    const preset = usePresets().resolvePresetVariant(presetName, variant)
    const media = await runner()
    // Checked before typing and draft begin, so this way out has nothing to clean up. The preset
    // may have gone since the menu was shown, as `choose` doesn't look.
    if (preset?.type !== 'comfy' || !media) {
      const name = adapter.formatItalic(adapter.escapeInline(presetDisplayName(presetName)))
      return void (await adapter.reply(t('CHANNEL_IMAGE_GONE', { name }), meta))
    }
    const mediaType = preset.mediaType ?? 'image'
    const stopTyping = adapter.startTypingHeartbeat(TYPING[mediaType], meta)
    const draft = adapter.createDraftStream(meta)
    // A resumed run keeps its id, by which the runner is asked for its phase; `isResumed` below
    // follows from the same argument.
    const runId = before ?? crypto.randomUUID()
    const showPhase = () =>
      draft.update(adapter.formatImgGenPhase({ presetName: presetDisplayName(presetName), ...media.phase(runId) }))
    // Shown at once, since the first tick comes only after half a second.
    showPhase()
    const timer = setInterval(showPhase, TICK_MS)
    try {
      const stopping = new AbortController()
      const turn: RemoteTurn = { ...place, stop: () => stopping.abort() }
      await turns.during(turn, async () => {
        const request = { mediaType, workflow: presetName, prompt, ...(variant && { variant }) }
        underWay.set(adapter.kind, { presetName, prompt, runId })
        const context = { runId, isResumed: before !== undefined, abortSignal: stopping.signal }
        // A rejection becomes undefined, so the lines below still run and the entry in `underWay`
        // is removed. It is then told as a cancellation.
        const result = await media.run(request, context).catch(() => undefined)
        underWay.delete(adapter.kind)
        // Before anything is said about the outcome, or a tick could write a phase into the draft
        // after its final text.
        clearInterval(timer)
        // What has been made is sent whole.
        delete turn.stop
        // Also one that was stopped at the computer, or lacks its models: it would seem to go on there.
        const isCancelled = stopping.signal.aborted || !result || result.state === 'cancelled'
        // A failure in a turn marked `isTold` gets the short words of a cancellation, without the
        // reason.
        if (isCancelled || (result.state === 'failed' && turn.isTold)) {
          return void (await reply(place, t('CHANNEL_IMAGE_CANCELLED')))
        }
        if (result.state === 'failed') {
          const reason = escapeHtml(say(result.coded, result.error ?? ''))
          return void (await reply(place, t('CHANNEL_IMAGE_FAILED', { reason })))
        }
        if (result.items.length === 0) {
          return void (await reply(place, t('CHANNEL_IMAGE_EMPTY')))
        }
        // Only a run with results finalizes the draft, and does so before the media, so that the
        // heading stands above them. The other outcomes leave it to `draft.cancel()` below, which
        // therefore also runs after a finalized one.
        await draft.finalize(
          adapter.formatItalic(`🎨 ${t('CHANNEL_GENERATED_WITH', { name: presetDisplayName(presetName) })}`),
        )
        for (const item of result.items) {
          const medium = mediumOf(item)
          if (medium) await sendMedium(place, medium, prompt)
        }
      })
    } finally {
      // Needed again for whatever throws before the runner has ended; clearing a timer twice does
      // nothing.
      clearInterval(timer)
      draft.cancel()
      stopTyping()
    }
  }

  return {
    showPicker,
    choose,
    cancel,
    /** For the page that comes after this one. */
    underWay: (kind: ChannelKind) => underWay.get(kind),
    goOn: (place: Place, picture: PictureUnderWay) => run(place, picture, picture.runId),
    expire(): void {
      // A Map allows deletion while it is iterated. At exactly the deadline a menu still stands.
      for (const [person, menu] of pending) if (Date.now() > menu.deadline) pending.delete(person)
    },
    /** True: the message was the prompt of an open menu, or a word beside it. */
    async takePrompt(place: Place, text: string, hasImages: boolean): Promise<boolean> {
      const menu = pending.get(personAt(place))
      // A message without text falls through to false here, and is left to the caller.
      if (menu?.phase === 'awaitingPresetTap' && text.trim()) {
        await reply(place, t('CHANNEL_IMAGE_TAP'))
        return true
      }
      if (menu?.phase !== 'awaitingPrompt') return false
      // '[image]' stands for a picture without words only if one came along; typed by hand it is a
      // prompt like any other. Without a prompt the menu stays open, with its old deadline.
      const prompt = hasImages && text === '[image]' ? '' : text.trim()
      if (!prompt) {
        await reply(place, t('CHANNEL_IMAGE_PROMPT_ONLY'))
        return true
      }
      pending.delete(personAt(place))
      // Awaited to the end, so the caller's line doesn't move on while the picture is being made.
      await run(place, { presetName: menu.presetName, prompt })
      return true
    },
  }
}

function shorten(name: string): string {
  // With a limit of 30, a name of 30 units stays whole, and one of 31 is cut to at most 29 plus
  // the ellipsis.
  return name.length > LABEL_LENGTH ? `${cut(name, LABEL_LENGTH - 1)}…` : name
}

function mediumOf(item: MediaItem): ToolMedia | undefined {
  // The url must be the one for the item's own type; an item without it yields undefined, and
  // `run` skips it.
  if (item.type === 'image' && item.imageUrl) return { kind: 'image', url: item.imageUrl }
  if (item.type === 'video' && item.videoUrl) return { kind: 'video', url: item.videoUrl }
  return item.type === 'model3d' && item.model3dUrl ? { kind: 'model3d', url: item.model3dUrl } : undefined
}
