/**
 * A picture in an answer is a request to whatever address the model writes, and a document that it has read may make it write
 * one that carries the chat away. So a picture from the web waits behind a frame that names its host, until it is clicked;
 * one from this computer or the local network is never asked for.
 */
import { t } from '../texts.ts'

const PRIVATE_HOST =
  /^(?:localhost|.*\.(?:localhost|local|internal|lan|home|home\.arpa)|[^.:]+|0(?:\.\d+){3}|(?:127|10)(?:\.\d+){3}|(?:192\.168|169\.254)(?:\.\d+){2}|172\.(?:1[6-9]|2\d|3[01])(?:\.\d+){2}|100\.(?:6[4-9]|[7-9]\d|1[01]\d|12[0-7])(?:\.\d+){2}|\[.*\])$/i

/** Before the nodes are in the page, where the browser would ask for them at once. */
export function frameOutsidePictures(nodes: DocumentFragment): void {
  for (const element of nodes.querySelectorAll<HTMLElement>('[style*="url" i], [style*="image" i]')) {
    element.removeAttribute('style')
  }
  for (const picture of nodes.querySelectorAll('img')) {
    const address = URL.parse(picture.getAttribute('src') ?? '')
    if (address && ['http:', 'https:'].includes(address.protocol)) picture.replaceWith(frameFor(address, picture.alt))
  }
}

/** Answers false when something else was pressed. */
export function showOutsidePicture(pressed: Element): boolean {
  const frame = pressed.closest<HTMLElement>('.outside-picture')
  if (!frame?.dataset.picture) return false
  const picture = document.createElement('img')
  picture.referrerPolicy = 'no-referrer'
  picture.alt = frame.dataset.alt ?? ''
  picture.src = frame.dataset.picture
  frame.replaceWith(picture)
  return true
}

function frameFor({ href, hostname: host }: URL, alt: string): HTMLElement {
  const isPrivate = PRIVATE_HOST.test(host)
  const frame = document.createElement(isPrivate ? 'span' : 'button')
  frame.className = 'outside-picture'
  frame.textContent = [alt, t(isPrivate ? 'ANSWER_PICTURE_PRIVATE' : 'ANSWER_PICTURE_FROM', { host })]
    .filter(Boolean)
    .join(' — ')
  if (frame instanceof HTMLButtonElement) {
    frame.type = 'button'
    Object.assign(frame.dataset, { picture: href, alt })
  }
  return frame
}
