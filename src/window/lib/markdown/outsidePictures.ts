/**
 * A picture in an answer is a request to whatever address the model writes, and a document that it has read may make it write
 * one that carries the chat away. So a picture from the web waits behind a frame that names its host, until it is clicked;
 * one from this computer or the local network is never asked for. Nor is a file that the model only names: the page has none
 * of that address.
 */
import { isPrivateHost } from '../../../common/lib/hosts.ts'
import { t } from '../texts.ts'

/** Before the nodes are in the page, where the browser would ask for them at once. */
export function frameOutsidePictures(nodes: DocumentFragment): void {
  for (const element of nodes.querySelectorAll<HTMLElement>('[style*="url" i], [style*="image" i]')) {
    element.removeAttribute('style')
  }
  for (const picture of nodes.querySelectorAll('img')) {
    const source = picture.getAttribute('src') ?? ''
    // As the browser reads it: "//host/a.png" leads out as well.
    const address = URL.parse(source, document.baseURI)
    // A few lines of such a drawing can take the browser for ever, at every look at the conversation.
    if (address && /^data:image\/svg/i.test(address.href)) picture.replaceWith(picture.alt)
    if (!address || !['http:', 'https:'].includes(address.protocol)) continue
    const isFile = address.origin === location.origin
    picture.replaceWith(isFile ? frame('span', picture.alt || source) : frameFor(address, picture.alt))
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
  const isPrivate = isPrivateHost(host)
  const note = t(isPrivate ? 'ANSWER_PICTURE_PRIVATE' : 'ANSWER_PICTURE_FROM', { host })
  const text = [alt, note].filter(Boolean).join(' — ')
  if (isPrivate) return frame('span', text)
  const button = frame('button', text)
  button.type = 'button'
  Object.assign(button.dataset, { picture: href, alt })
  return button
}

function frame<Tag extends 'span' | 'button'>(tag: Tag, text: string): HTMLElementTagNameMap[Tag] {
  const element = document.createElement(tag)
  element.className = 'outside-picture'
  element.textContent = text
  return element
}
