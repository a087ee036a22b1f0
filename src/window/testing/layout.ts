import { vi } from 'vitest'

/** The tests' page lays nothing out, and what lists need to know is how much of them is in sight. */
export function layOut(size = 600): void {
  for (const name of ['clientHeight', 'clientWidth'] as const) {
    vi.spyOn(ownerOf(document.createElement('div'), name), name, 'get').mockReturnValue(size)
  }
}

/** Elements inherit from more than the `HTMLElement` that scripts see. */
function ownerOf(element: HTMLElement, name: string): HTMLElement {
  let owner = element
  while (!Object.hasOwn(owner, name)) owner = Object.getPrototypeOf(owner)
  return owner
}
