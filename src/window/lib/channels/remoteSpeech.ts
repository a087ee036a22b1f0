/**
 * Recordings from a channel become text, and answers to them are read aloud. Nobody sits at the computer, so nothing here asks
 * there; whoever sent a recording that can't be used hears why.
 */
import type { RemoteAudio } from '../../../common/types/homeAgent.ts'
import type { DownloadModelParam } from '../../../common/types/media.ts'
import { explain } from '../codedTexts.ts'
import { t } from '../texts.ts'
import type { ChannelAdapter, InboundMeta } from './adapter.ts'

export interface RemoteSpeechOptions {
  transcription: {
    /** Starts what is there, and never asks. */
    ready(): Promise<void>
    transcribe(clip: RemoteAudio): Promise<string>
    /** Nothing that could transcribe was found. */
    isNoEndpoint(error: unknown): boolean
    installed(): boolean
    missing(): Promise<DownloadModelParam[]>
    /** Asks first, in the channel; false: declined. */
    download(models: DownloadModelParam[]): Promise<boolean>
  }
  synthesis: {
    allowed(): boolean
    /** Markdown without what can't be said. */
    speakable(markdown: string): string
    /** Nothing when something is missing. */
    synthesize(text: string): Promise<{ audioBase64: string; mediaType: string } | undefined>
    missing(): Promise<boolean>
    install(adapter: ChannelAdapter, meta?: InboundMeta): Promise<boolean>
  }
  /** Asks as the answered session does. */
  answerDownload(models: DownloadModelParam[], sessionId: string): Promise<boolean>
  log(message: string, error: unknown): void
}

/** `ready: false`: the channel was told why. */
export type VoicePreparation = { ready: boolean } | { downloading: Promise<boolean> }
export type RemoteSpeech = ReturnType<typeof createRemoteSpeech>

export function createRemoteSpeech({ transcription, synthesis, answerDownload, log }: RemoteSpeechOptions) {
  async function prepareModel(
    say: (text: string) => Promise<unknown>,
    download: (models: DownloadModelParam[]) => Promise<boolean>,
  ): Promise<VoicePreparation> {
    const failed = async (error: unknown) => {
      log('homeAgent: speech model download failed', error)
      await say(t('CHANNEL_VOICE_FAILED', { error: explain(error) }))
      return false
    }
    try {
      if (!transcription.installed()) {
        await say(t('CHANNEL_VOICE_NO_BACKEND'))
        return { ready: false }
      }
      const models = await transcription.missing()
      if (models.length === 0) return { ready: true }
      const fetch = async () => {
        const isThere = await download(models)
        if (!isThere) await say(t('CHANNEL_VOICE_MODEL_DECLINED'))
        return isThere
      }
      return { downloading: fetch().catch(failed) }
    } catch (error) {
      return { ready: await failed(error) }
    }
  }

  return {
    /** null: the channel was told why. */
    async transcribe(adapter: ChannelAdapter, clips: RemoteAudio[], meta?: InboundMeta): Promise<string | null> {
      // An Answer to an agent may come while the Home Agent writes there, which a reply would end.
      const say = (text: string) => adapter.post(adapter.formatRichSnippet(text), meta)
      const model = await prepareModel(say, transcription.download)
      if (!('ready' in model ? model.ready : await model.downloading)) return null
      const stopTyping = adapter.startTypingHeartbeat('typing', meta)
      try {
        await transcription.ready()
        const heard: string[] = []
        for (const clip of clips) heard.push((await transcription.transcribe(clip)).trim())
        return heard.filter(Boolean).join(' ')
      } catch (error) {
        log('homeAgent: audio transcription failed', error)
        const isMissing = transcription.isNoEndpoint(error)
        await say(isMissing ? t('CHANNEL_VOICE_NO_BACKEND') : t('CHANNEL_VOICE_FAILED', { error: explain(error) }))
        return null
      } finally {
        stopTyping()
      }
    },

    /** Whatever fails, the answer's text has already been sent. */
    async speak(adapter: ChannelAdapter, markdown: string, meta?: InboundMeta): Promise<void> {
      try {
        const text = synthesis.speakable(markdown).trim()
        if (!text || !synthesis.allowed()) return
        let clip = await synthesis.synthesize(text)
        if (!clip && (await synthesis.missing()) && (await synthesis.install(adapter, meta))) {
          clip = await synthesis.synthesize(text)
        }
        if (clip) await adapter.voice(clip.audioBase64, clip.mediaType, meta)
      } catch (error) {
        log('homeAgent: voice reply failed', error)
      }
    },

    /** Doesn't wait for a download. In posts, as the Home Agent may be writing there. */
    prepareAnswer(adapter: ChannelAdapter, sessionId: string, meta?: InboundMeta): Promise<VoicePreparation> {
      const say = (text: string) => adapter.post(adapter.formatMarkdown(text), meta)
      return prepareModel(say, (models) => answerDownload(models, sessionId))
    },
  }
}
