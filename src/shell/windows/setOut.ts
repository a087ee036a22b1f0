/**
 * The first document sets out while its bridge is still being made, and is held back until that is there. A browser that
 * asked for its first page before anybody could answer shows a page of its own, and may take commands only once another
 * one has come: the bridge would wait for the document, and the document for the bridge. An empty page ends that.
 */
import { settlesWithin } from '../../common/lib/settlesWithin.ts'

interface FirstDocument {
  /** Settles when every later document gets the bridge. */
  bridge: Promise<unknown>
  /** No page arrives earlier than that. */
  hold(until: Promise<unknown>): void
  setOut(): void
  showEmptyPage(): void
}

/** More than the slowest healthy bridge takes; a needless empty page costs a moment. */
const PATIENCE_MS = 1000

/** Settles when the document is on its way and will find its bridge. */
export async function setOutWithBridge({ bridge, hold, setOut, showEmptyPage }: FirstDocument): Promise<void> {
  const inTime = settlesWithin(bridge, PATIENCE_MS)
  hold(inTime)
  setOut()
  if (await inTime) return
  showEmptyPage()
  await awaitBridge({ bridge, showEmptyPage })
  setOut()
}

/** The same for a page whose document sets out later. */
export async function awaitBridge({
  bridge,
  showEmptyPage,
}: Pick<FirstDocument, 'bridge' | 'showEmptyPage'>): Promise<void> {
  while (!(await settlesWithin(bridge, PATIENCE_MS))) showEmptyPage()
}
