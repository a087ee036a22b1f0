/** The few requests of the package `x11` that are used here. */
declare module 'x11' {
  // The error comes first, as is usual in Node; it is undefined or null when the request went
  // well.
  type Callback<Result> = (error: Error | undefined | null, result: Result) => void

  // Shared by the request that comes in and the answer that goes out through SendEvent, so the
  // fields of one can be handed back under the other name.
  interface SelectionAnswer {
    time: number
    requestor: number
    selection: number
    target: number
    property: number
  }

  // A check of name narrows the event to its fields. dropFrame, for instance, may read atom only
  // once it has ruled out everything but PropertyNotify.
  export type XEvent =
    | { name: 'CreateNotify'; wid: number }
    | { name: 'PropertyNotify'; wid: number; atom: number }
    | { name: 'KeyPress' | 'KeyRelease'; keycode: number; buttons: number; time: number }
    | { name: 'ClientMessage'; message_type: number; data: number[] }
    | { name: 'SelectionNotify'; property: number }
    | ({ name: 'SelectionRequest' } & SelectionAnswer)

  // The bytes are raw, and the reader must know their layout: a list of windows takes four bytes
  // for each, so 12 bytes are three windows.
  export interface XProperty {
    type: number
    data: Buffer
  }

  // These requests take no callback. windowCapture therefore follows them with sync or with a
  // question about the pixmap, whose callback does report.
  export interface XComposite {
    Redirect: { Automatic: number; Manual: number }
    RedirectWindow(window: number, update: number): void
    /**
     * The caller picks the pixmap's number with AllocID. The window must be redirected and
     * viewable by then, or the server refuses.
     */
    NameWindowPixmap(window: number, pixmap: number): void
  }

  /** Plays the user. */
  export interface XTest {
    ButtonPress: number
    ButtonRelease: number
    MotionNotify: number
    /**
     * For a button, detail is its number; for MotionNotify it tells whether x and y are absolute
     * (0) or relative (1).
     */
    FakeInput(type: number, detail: number, time: number, window: number, x: number, y: number): void
  }

  export interface XClient {
    /**
     * Reserves a number and nothing more: no window or pixmap exists until a later request uses
     * it.
     */
    AllocID(): number
    /**
     * The position counts from the parent's corner, and the window stays invisible until
     * MapWindow.
     */
    CreateWindow(
      window: number,
      parent: number,
      x: number,
      y: number,
      width: number,
      height: number,
      borderWidth?: number,
      depth?: number,
      kind?: number,
      visual?: number,
      values?: { backgroundPixmap: number; overrideRedirect: number },
    ): void
    MapWindow(window: number): void
    MoveWindow(window: number, x: number, y: number): void
    DestroyWindow(window: number): void
    CreatePixmap(pixmap: number, drawable: number, depth: number, width: number, height: number): void
    CreateGC(context: number, drawable: number, values: object): void
    PutImage(
      format: number,
      drawable: number,
      context: number,
      width: number,
      height: number,
      x: number,
      y: number,
      leftPad: number,
      depth: number,
      data: Buffer,
    ): void
    ConvertSelection(window: number, selection: number, target: number, property: number, time: number): void
    SetSelectionOwner(window: number, selection: number): void
    QueryPointer(window: number, done: Callback<{ child: number; rootX: number; rootY: number; keyMask: number }>): void
    SendEvent(
      destination: number,
      propagate: number,
      eventMask: number,
      event: { name: 'SelectionNotify' } & SelectionAnswer,
    ): void
    InternAtom(onlyIfExists: boolean, name: string, done: Callback<number>): void
    QueryTree(window: number, done: Callback<{ parent: number; children: number[] }>): void
    /**
     * Offset and length count units of four bytes, not bytes.
     */
    GetProperty(
      remove: number,
      window: number,
      name: number,
      type: number,
      offset: number,
      length: number,
      done: Callback<XProperty>,
    ): void
    /**
     * Mode 0 replaces the old value. Bits is the size of one item, so five items of 32 bits need a
     * buffer of 20 bytes.
     */
    ChangeProperty(mode: number, window: number, name: number, type: number, bits: number, data: Buffer): void
    /**
     * The mask replaces this client's earlier one for the window and adds nothing to it, so all
     * wanted bits go into one call; 0 ends the events.
     */
    ChangeWindowAttributes(window: number, values: { eventMask: number }): void
    GetGeometry(drawable: number, done: Callback<{ width: number; height: number; depth: number }>): void
    GetWindowAttributes(window: number, done: Callback<{ mapState: number }>): void
    GetImage(
      format: number,
      drawable: number,
      x: number,
      y: number,
      width: number,
      height: number,
      planes: number,
      done: Callback<{ depth: number; data: Buffer }>,
    ): void
    FreePixmap(pixmap: number): void
    /**
     * The result has one row for each keycode, starting at first: row 3 belongs to keycode first +
     * 3.
     */
    GetKeyboardMapping(first: number, count: number, done: Callback<number[][]>): void
    GrabKey(
      window: number,
      ownerEvents: number,
      modifiers: number,
      keycode: number,
      pointerMode: number,
      keyboardMode: number,
      done?: Callback<unknown>,
    ): void
    UngrabKey(window: number, keycode: number, modifiers: number): void
    SendClientMessage(
      destination: number,
      window: number,
      type: number,
      bits: number,
      data: number[],
      eventMask: number,
    ): void
    /**
     * Answers once the server has handled what this client sent before, so another connection can
     * then see the effects.
     */
    sync(done: Callback<unknown>): void
    on(name: 'event', listener: (event: XEvent) => void): void
    on(name: 'error', listener: (error: Error) => void): void
    require(name: 'composite', done: Callback<XComposite>): void
    require(name: 'xtest', done: Callback<XTest>): void
    close(): void
  }

  // Both keycode limits are inclusive: 8 to 255 are 248 keycodes.
  export interface XDisplay {
    client: XClient
    screen: { root: number }[]
    min_keycode: number
    max_keycode: number
  }

  const x11: {
    createClient(options: { display?: string; shm?: boolean }, done: Callback<XDisplay>): XClient
    eventMask: Record<string, number>
  }
  export default x11
}
