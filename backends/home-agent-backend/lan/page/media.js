/** Pictures, recordings and files, both ways. */
import { t } from './language.js'
import { element, gauge, icon } from './words.js'

/** More than the model looks at would only keep a slow network busy. */
const MOST_PIXELS = 1_000_000

export function drawMedium({ kind, url, name }, caption) {
  if (kind === 'voice') return player(url)
  if (kind === 'document') return drawFile(url, name)
  if (kind === 'video') return figure(element('video', { src: url, controls: true, playsInline: true, preload: 'metadata' }), caption)
  const picture = element('img', { src: url, alt: caption || '', loading: 'lazy' })
  const drawn = figure(element('a', { href: url, target: '_blank' }, picture), caption)
  // Not every browser reads what a camera makes. What the computer has made has no name, and only waits for the connection.
  if (name) picture.onerror = () => drawn.replaceWith(drawFile(url, name))
  return drawn
}

const figure = (shown, caption) => element('figure', {}, shown, ...(caption ? [element('figcaption', {}, caption)] : []))

const drawFile = (url, name = 'file') =>
  element('a', { className: 'file', href: url, download: name }, icon('file-text'), name)

function player(url) {
  const sound = new Audio(url)
  sound.preload = 'metadata'
  const button = element('button', { type: 'button', className: 'icon' })
  const [at, time] = [gauge(0), element('span', {}, '0:00')]
  const draw = () => {
    const isPlaying = !sound.paused && !sound.ended
    button.replaceChildren(icon(isPlaying ? 'square' : 'play', 'fill'))
    button.setAttribute('aria-label', isPlaying ? t('Stop') : t('Play'))
    const length = Number.isFinite(sound.duration) ? sound.duration : 0
    at.style.setProperty('--at', String(length && isPlaying ? sound.currentTime / length : 0))
    const seconds = Math.round(isPlaying ? length - sound.currentTime : length)
    time.textContent = `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, '0')}`
  }
  button.onclick = () => {
    if (sound.paused) return void sound.play()
    sound.pause()
    sound.currentTime = 0
  }
  for (const event of ['play', 'pause', 'ended', 'timeupdate', 'durationchange']) sound.addEventListener(event, draw)
  draw()
  return element('p', { className: 'player' }, button, at, time)
}

/** How the computer calls such a file. */
export const kindOf = ({ type }) => (type.startsWith('image/') ? 'images' : type.startsWith('audio/') ? 'audio' : 'documents')

/** As the channel takes it: under which name, and its content. The computer may read a picture that this browser can't. */
export async function readFile(file) {
  const kind = kindOf(file)
  const picture = kind === 'images' ? await smaller(file).catch(() => undefined) : undefined
  const content = picture ?? file
  const data = await new Promise((resolve, reject) => {
    const reader = new FileReader()
    reader.onload = () => resolve(reader.result)
    reader.onerror = () => reject(reader.error)
    reader.readAsDataURL(content)
  })
  const mime = content.type || 'application/octet-stream'
  const data_base64 = data.slice(data.indexOf(',') + 1)
  return { kind, file: { mime, data_base64, ...(!picture && kind !== 'audio' && { filename: file.name }) } }
}

/** By way of an element, which turns the picture as the camera was held; not every phone's browser can do so otherwise. */
async function smaller(file) {
  const picture = element('img', { src: URL.createObjectURL(file) })
  await picture.decode().finally(() => URL.revokeObjectURL(picture.src))
  const { naturalWidth: width, naturalHeight: height } = picture
  const scale = Math.min(1, Math.sqrt(MOST_PIXELS / (width * height)))
  if (scale === 1 && /jpeg|png|webp/.test(file.type)) return file
  const canvas = element('canvas', { width: Math.round(width * scale), height: Math.round(height * scale) })
  const brush = canvas.getContext('2d')
  // What was transparent would be black.
  brush.fillStyle = 'white'
  brush.fillRect(0, 0, canvas.width, canvas.height)
  brush.drawImage(picture, 0, 0, canvas.width, canvas.height)
  return new Promise((resolve, reject) =>
    canvas.toBlob((made) => (made ? resolve(made) : reject(new Error('No picture'))), 'image/jpeg', 0.88),
  )
}
