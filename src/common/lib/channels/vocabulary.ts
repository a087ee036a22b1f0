/** Rules that everybody shares who speaks with the Home Agent's channels: ports, a typed yes, and what a channel can carry. */
import { MESSENGERS, type ChannelFieldSpec, type ChannelKind } from './messengers.ts'

export const DEFAULT_LOCAL_WEB_PORT = 8765
export const MIN_LOCAL_WEB_PORT = 1024
export const MAX_LOCAL_WEB_PORT = 65535

export const CHANNEL_FIELD_SPEC: Readonly<Record<ChannelKind, ChannelFieldSpec>> = MESSENGERS

/** English, and the plain words in each language of the window, with those on the buttons: the question stands in it. */
const YES = [
  ...'yes|y|yeah|yep|yup|sure|ok|okay|confirm|confirmed|apply|approve|approved|do it|go ahead|👍|✅'.split('|'),
  ...'ja|sí|si|sì|ya|tak|evet|có|是|好|はい|네|예|ใช่'.split('|'),
  ...'gern|vale|baik|va bene|dobrze|tamam|được|好的|可以|お願いします|좋아요|ได้'.split('|'),
  ...'bestätigen|confirmar|konfirmasi|conferma|potwierdź|onayla|xác nhận|确认|確認|확인|ยืนยัน'.split('|'),
]
const NO = [
  ..."no|n|nope|nah|cancel|stop|abort|don't|dont|decline|reject|👎|❌".split('|'),
  ...'nein|tidak|nie|hayır|hayir|không|否|不|いいえ|아니요|아니오|ไม่'.split('|'),
  ...'abbrechen|cancelar|batal|annulla|anuluj|İptal|iptal|hủy|取消|キャンセル|취소|ยกเลิก'.toLowerCase().split('|'),
]
/** Phones give a thumb the colour of its owner. */
const SKIN_TONES = /[\u{1F3FB}-\u{1F3FF}]|\uFE0F/gu

type ChannelMediaKind = 'voice' | 'photo' | 'video' | 'model3d'

/** In the order in which people read them. */
const mediaTypes: Record<ChannelMediaKind, Record<string, string>> = {
  photo: { png: 'image/png', jpg: 'image/jpeg', jpeg: 'image/jpeg', webp: 'image/webp' },
  video: { mp4: 'video/mp4', webm: 'video/webm' },
  voice: { wav: 'audio/wav', mp3: 'audio/mpeg', ogg: 'audio/ogg' },
  model3d: { glb: 'model/gltf-binary' },
}
const otherVoiceTypes = ['audio/x-wav', 'audio/wave', 'audio/mp3']
const kinds = Object.keys(mediaTypes) as ChannelMediaKind[]

export const CHANNEL_MEDIA_EXTENSIONS = kinds.map((kind) => ({ kind, extensions: Object.keys(mediaTypes[kind]) }))

/** null: a port outside the bounds is never replaced, or the page would be where nobody looks for it. */
export function parseLocalWebPort(raw: string | number | null | undefined): number | null {
  const text = String(raw ?? '').trim()
  const port = /^\d+$/.test(text) ? Number(text) : NaN
  return port >= MIN_LOCAL_WEB_PORT && port <= MAX_LOCAL_WEB_PORT ? port : null
}

/** Only a text that is nothing but a yes or a no; null for every other. */
export function parseConfirmationReply(text: string): boolean | null {
  const reply = text
    .trim()
    .toLowerCase()
    .replace(SKIN_TONES, '')
    .replace(/[.!。！]+$/, '')
    .trim()
  if (YES.includes(reply)) return true
  return NO.includes(reply) ? false : null
}

/** Takes a file's name or path, an address, a MIME type or a data URI; null for what no channel can carry. */
export function channelMediaKind(reference: string): ChannelMediaKind | null {
  const text = reference.trim().toLowerCase()
  if (text.startsWith('data:')) return kindOfType(text.slice('data:'.length).split(/[;,]/)[0]!)
  // "generated/cover.png" is a file in a folder.
  if (/^[a-z]+\/[a-z0-9+-]+$/.test(text)) return kindOfType(text)
  const extension = extensionOf(text)
  return kinds.find((kind) => Object.hasOwn(mediaTypes[kind], extension)) ?? null
}

export function channelMediaType(fileName: string): string | null {
  const extension = extensionOf(fileName.trim().toLowerCase())
  const types = kinds.find((kind) => Object.hasOwn(mediaTypes[kind], extension))
  return types ? mediaTypes[types][extension]! : null
}

function kindOfType(type: string): ChannelMediaKind | null {
  if (otherVoiceTypes.includes(type)) return 'voice'
  return kinds.find((kind) => Object.values(mediaTypes[kind]).includes(type)) ?? null
}

function extensionOf(path: string): string {
  const name = path
    .replace(/[?#].*$/s, '')
    .split(/[/\\]/)
    .at(-1)!
  return name.lastIndexOf('.') > 0 ? name.slice(name.lastIndexOf('.') + 1) : ''
}
