/** For a field of one line: Enter there does what the main button beside it does. */
export function enterTo(submit: () => unknown) {
  return (event: KeyboardEvent): void => {
    // One confirms a word of an input method; one is still held from opening the dialog.
    if (event.isComposing || event.repeat) return
    // Else it would go on to press what has the focus once the dialog is gone.
    event.preventDefault()
    submit()
  }
}
