/*
 * Drives `useStickToBottom` with panels whose sizes are plain numbers, and checks where they end
 * up and whether they still follow. A fake `ResizeObserver` records what is observed, and
 * `sizesChanged` calls back those that observe a given panel. Scrolling and resizing are separate
 * signals here, so a test can choose which of them the code hears first. Each test first lets the
 * panel grow, often to the height it has already, since the fake reports nothing when observing
 * starts.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { effectScope, nextTick, shallowRef } from 'vue'
import { useStickToBottom } from './stickToBottom.ts'

/** A panel of 100 px whose height and offset the test sets; the page under test has no layout. */
function makePanel(
  height: number,
): HTMLElement & Record<'setHeight' | 'grow' | 'userScrolls', (pixels: number) => void> {
  const panel = document.createElement('div')
  let scrollHeight = height
  let scrollTop = 0
  Object.defineProperties(panel, {
    clientHeight: { value: 100, configurable: true },
    scrollHeight: { get: () => scrollHeight },
    scrollTop: {
      get: () => scrollTop,
      // Setting the offset neither clamps it nor tells anyone; only `scrollTo` does both. A test
      // can thus move the panel without `look` running.
      set(top: number) {
        scrollTop = top
      },
    },
    scrollTo: {
      writable: true,
      value: ({ top }: { top: number }) => {
        scrollTop = Math.min(top, scrollHeight - 100)
        panel.dispatchEvent(new Event('scroll'))
      },
    },
  })
  return Object.assign(panel, {
    // Changes the height unnoticed; the test itself sends the scroll event and the size change
    // afterwards, in the order it wants.
    setHeight(next: number) {
      scrollHeight = next
    },
    grow(next: number) {
      scrollHeight = next
      // As the browser does when the content ends above.
      if (scrollTop > next - 100) panel.scrollTo({ top: next })
      sizesChanged(panel)
    },
    userScrolls: (top: number) => panel.scrollTo({ top }),
  })
}

let observed: Map<object, { targets: Set<Element>; callback: () => void }>
const sizesChanged = (panel: Element) => observed.forEach(({ targets, callback }) => targets.has(panel) && callback())

beforeEach(() => {
  observed = new Map()
  vi.stubGlobal(
    'ResizeObserver',
    class {
      entry = { targets: new Set<Element>(), callback: () => {} }
      constructor(callback: () => void) {
        this.entry.callback = callback
        observed.set(this, this.entry)
      }
      observe(element: Element) {
        this.entry.targets.add(element)
      }
      unobserve(element: Element) {
        this.entry.targets.delete(element)
      }
      disconnect() {
        this.entry.targets.clear()
      }
    },
  )
})
afterEach(() => vi.unstubAllGlobals())

test('it follows growing content until the user scrolls up, and again from near the bottom', async () => {
  const panel = makePanel(500)
  const stick = effectScope().run(() => useStickToBottom(shallowRef(panel)))!
  const state = () => [panel.scrollTop, stick.following.value, stick.showScrollButton.value]
  await nextTick()

  panel.grow(1000)
  expect(state()).toEqual([900, true, false])
  // The end is at 1000 - 100 = 900. 34 px away is within the 35 that keep it following; 850 is 50
  // away, which ends that but is still short of the 60 for the button. At 1011 the distance is 61,
  // and the button shows.
  panel.userScrolls(866) // 34 px from the bottom
  expect(state()).toEqual([866, true, false])
  panel.userScrolls(850)
  expect(state()).toEqual([850, false, false])
  panel.grow(1011)
  expect(state()).toEqual([850, false, true])
  panel.userScrolls(876)
  expect(state()).toEqual([876, true, false])
  panel.userScrolls(300)
  stick.scrollToBottom()
  expect(state()).toEqual([911, true, false])
})

test.each(['before', 'after'])(
  'it goes on following when the content folds and grows again %s it was seen',
  async (when) => {
    const panel = makePanel(1000)
    const { following } = effectScope().run(() => useStickToBottom(shallowRef(panel)))!
    await nextTick()
    panel.grow(1000)
    // Browsers tell of scrolling a frame later.
    const held = vi.spyOn(panel, 'dispatchEvent').mockReturnValue(true)
    // With `after`, the observer has already noted the offset 400 and the height 500, so 600
    // counts as growth and 400 isn't above the old end. With `before`, the last known height is
    // still 1000, so 600 counts as shorter. Neither may be taken for the user scrolling up.
    if (when === 'after') panel.grow(500)
    else panel.scrollTop = 400
    held.mockRestore()
    panel.setHeight(600)
    panel.dispatchEvent(new Event('scroll'))
    sizesChanged(panel)
    expect([panel.scrollTop, following.value]).toEqual([500, true])
  },
)

test('it goes on following when it becomes higher while its content grows', async () => {
  const panel = makePanel(1000)
  const { following } = effectScope().run(() => useStickToBottom(shallowRef(panel)))!
  await nextTick()
  panel.grow(1000)
  Object.defineProperty(panel, 'clientHeight', { value: 300 })
  panel.setHeight(3000)
  // The browser has gone up to the end of what was there.
  panel.userScrolls(700)
  sizesChanged(panel)
  // The old content ended at 1000 - 300 = 700 for the higher panel, so standing there is no
  // scrolling up. The exact offset isn't checked, as `scrollTo` above still reckons with 100 px.
  expect([panel.scrollTop > 700, following.value]).toEqual([true, true])
})

test('who has scrolled up keeps the line that they read, with larger letters and with smaller ones', async () => {
  const panel = makePanel(1000)
  // A place is kept only while its element is connected, so the panel has to be in the document.
  document.body.append(panel)
  const line = panel.appendChild(document.createElement('p'))
  let top = 450
  panel.getBoundingClientRect = () => new DOMRect(0, 0, 100, 100)
  line.getBoundingClientRect = () => new DOMRect(0, top - panel.scrollTop, 100, 20)
  document.elementFromPoint = () => line
  const { following } = effectScope().run(() => useStickToBottom(shallowRef(panel)))!
  await nextTick()
  panel.grow(1000)
  // The line stands at 450 - 440 = 10 px below the panel's edge, and has to stay there: 900 - 10 =
  // 890, then 225 - 10 = 215. For the latter the panel is first clamped to its end at 400; if the
  // place weren't restored before the distance is measured, it would begin to follow again.
  panel.userScrolls(440)
  top = 900
  panel.grow(2000)
  const seen = [panel.scrollTop]
  top = 225
  panel.grow(500)
  expect([...seen, panel.scrollTop, following.value]).toEqual([890, 215, false])
})

test('who opens a block longer than the panel reads it from its head', async () => {
  const panel = makePanel(500)
  const head = panel.appendChild(document.createElement('button'))
  head.setAttribute('aria-expanded', 'false')
  panel.getBoundingClientRect = () => new DOMRect(0, 0, 100, 100)
  head.getBoundingClientRect = () => new DOMRect(0, 400 - panel.scrollTop, 100, 20)
  const { following } = effectScope().run(() => useStickToBottom(shallowRef(panel)))!
  await nextTick()
  panel.grow(500)
  head.click()
  // Following takes the panel to 4900 first, which puts the head 4500 px above its edge; going
  // back by that much gives 400 and ends the following.
  panel.grow(5000)
  expect([panel.scrollTop, following.value]).toEqual([400, false])
})

test('who asks for less motion is back at once', async () => {
  vi.stubGlobal('matchMedia', () => ({ matches: true }))
  const panel = makePanel(500)
  const stick = effectScope().run(() => useStickToBottom(shallowRef(panel)))!
  await nextTick()
  const scrollTo = vi.spyOn(panel, 'scrollTo')
  stick.scrollToBottom()
  // The full height is passed on as it is, and left to `scrollTo` to clamp.
  expect(scrollTo).toHaveBeenCalledExactlyOnceWith({ top: 500, behavior: 'instant' })
})

test('another panel takes over every observation; none does nothing', async () => {
  const [first, second] = [makePanel(500), makePanel(500)]
  second.append(document.createElement('p'))
  const panel = shallowRef<HTMLElement | null>(first)
  const scope = effectScope()
  const stick = scope.run(() => useStickToBottom(panel))!
  const targets = () => [...observed.values()].flatMap((entry) => [...entry.targets])

  panel.value = second
  await nextTick()
  expect(targets()).toEqual([second, second.firstElementChild])
  const added = second.appendChild(document.createElement('p'))
  // Added children are reported by a `MutationObserver`, which calls back later, hence the
  // polling.
  await expect.poll(targets).toContain(added)

  panel.value = null
  await nextTick()
  // Set to false so that it shows whether `scrollToBottom` returns before it touches `following`
  // when there is no panel.
  stick.following.value = false
  stick.scrollToBottom()
  expect([targets(), stick.following.value]).toEqual([[], false])
})
