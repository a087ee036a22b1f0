/** What goes with the next message. It is read while its writer still writes, so that nobody waits for a photo to get smaller. */
import { t } from './language.js'
import { drawMedium, kindOf, readFile } from './media.js'
import { element, icon } from './words.js'

/** How the computer calls a kind, and how it is drawn. */
const KINDS = { images: 'photo', audio: 'voice', documents: 'document' }

export function createAttachments(input, place) {
  let attached = []

  input.onchange = () => {
    for (const file of input.files) {
      const content = readFile(file)
      // Whether it can be read matters only when it goes.
      content.catch(() => {})
      attached.push({ content, kind: kindOf(file), name: file.name, url: URL.createObjectURL(file) })
    }
    input.value = ''
    show()
  }

  function show() {
    const chips = attached.map((one) => {
      const picture = one.kind === 'images' ? element('img', { src: one.url, alt: '' }) : icon(one.kind === 'audio' ? 'mic' : 'file-text')
      const chip = element('button', { type: 'button' }, picture, element('span', {}, one.name), icon('x'))
      chip.setAttribute('aria-label', t('Remove {name}', { name: one.name }))
      chip.onclick = () => {
        attached = attached.filter((other) => other !== one)
        show()
      }
      return chip
    })
    place.replaceChildren(...chips)
    place.hidden = chips.length === 0
  }

  return {
    isEmpty: () => attached.length === 0,
    /** The message with everything that was attached, and how that looks. */
    takeInto(message) {
      const taken = attached
      attached = []
      show()
      const content = Promise.all(taken.map((one) => one.content)).then((files) => {
        for (const { kind, file } of files) (message[kind] ??= []).push(file)
        return message
      })
      return { content, media: taken.map(({ kind, url, name }) => drawMedium({ kind: KINDS[kind], url, name })) }
    },
  }
}

/** Of a message that is ready to go. */
export function drawAttached(message) {
  return Object.entries(KINDS).flatMap(([kind, drawnAs]) =>
    (message[kind] ?? []).map(({ mime, data_base64: content, filename }) => {
      const bytes = Uint8Array.from(atob(content), (sign) => sign.charCodeAt(0))
      return drawMedium({ kind: drawnAs, url: URL.createObjectURL(new Blob([bytes], { type: mime })), name: filename })
    }),
  )
}
