/** Generated media reach a channel as its own kind of media, never as addresses. What can't be sent is told there. */
import type { ToolMedia } from '../../../common/types/message.ts'
import type { ChannelSendResult } from '../../lib/channels/adapter.ts'
import { explain } from '../../lib/codedTexts.ts'
import { escapeHtml } from '../../lib/markdown/html.ts'
import { t } from '../../lib/texts.ts'
import { reply, reportSilently, type Place } from './place.ts'

const NOT_SENT = {
  image: 'CHANNEL_NOT_SENT_IMAGE',
  video: 'CHANNEL_NOT_SENT_VIDEO',
  audio: 'CHANNEL_NOT_SENT_SPEECH',
  model3d: 'CHANNEL_NOT_SENT_MODEL3D',
} as const

export type RenderThumbnail = (modelUrl: string) => Promise<{ base64: string }>

/** `renderThumbnail`: a picture of a 3D model, which no messenger can show. */
export function createMediaDelivery(renderThumbnail: RenderThumbnail) {
  const senders: Record<ToolMedia['kind'], (place: Place, url: string, caption: string) => Promise<ChannelSendResult>> =
    {
      image: async ({ adapter, meta }, url, caption) => adapter.photo(await mediaToBase64(url), caption, meta),
      video: async ({ adapter, meta }, url, caption) =>
        adapter.video(await mediaToBase64(url), caption, basenameForUrl(url, 'video.mp4'), meta),
      async audio({ adapter, meta }, path) {
        const answer = await hostApi.readLocalAudioAsDataUri(path)
        if (!answer.success) throw new Error(answer.error)
        const [, mime, payload] = /^data:([^;,]+)[^,]*;base64,(.*)$/s.exec(answer.dataUri) ?? []
        if (!mime || !payload) throw new Error('Malformed audio data URI')
        return adapter.voice(payload, mime, meta)
      },
      async model3d(place, url, caption) {
        const { adapter, meta } = place
        try {
          await adapter.photo((await renderThumbnail(url)).base64, caption, meta)
        } catch (error) {
          console.warn('No picture of the 3D model:', error)
        }
        return adapter.document(await mediaToBase64(url), basenameForUrl(url, 'model.glb'), caption, meta)
      },
    }
  const fallbacks = { image: 'photo', video: 'video', audio: 'voice', model3d: 'document' }

  return {
    /** Rejects only when not even the notice can be sent. */
    async sendMedium(place: Place, { kind, url }: ToolMedia, caption = ''): Promise<void> {
      try {
        const sent = await senders[kind](place, url, caption)
        if (!sent.success) throw new Error(sent.error ?? `${fallbacks[kind]} returned failure`)
      } catch (error) {
        if (kind === 'audio') reportSilently('homeAgent: sending speech to the channel failed', error)
        await reply(place, t(NOT_SENT[kind], { reason: escapeHtml(explain(error)) }))
      }
    },
  }
}

/** Takes the app's own addresses, data URIs and addresses on the web. */
export async function mediaToBase64(url: string): Promise<string> {
  if (url.startsWith('zmbx-media://')) {
    const answer = await hostApi.readZmbxMediaAsBase64(url)
    if (!answer.success) throw new Error(`readZmbxMediaAsBase64 failed: ${answer.error}`)
    return answer.data
  }
  if (url.startsWith('data:')) {
    const start = url.indexOf('base64,')
    if (start < 0) throw new Error('Malformed media data URI')
    return url.slice(start + 'base64,'.length)
  }
  const response = await fetch(url)
  if (!response.ok) throw new Error(`fetch failed (${response.status})`)
  return toBase64(await response.blob())
}

function toBase64(blob: Blob): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader()
    reader.addEventListener('load', () => resolve(String(reader.result).replace(/^[^,]*,/, '')))
    reader.addEventListener('error', () => reject(reader.error ?? new Error('The media could not be read')))
    reader.readAsDataURL(blob)
  })
}

export function basenameForUrl(url: string, fallback: string): string {
  if (url.startsWith('data:')) return fallback
  const [path = ''] = url.replace(/^zmbx-media:\/\//, '').split(/[?#]/)
  return path.slice(path.lastIndexOf('/') + 1) || fallback
}
