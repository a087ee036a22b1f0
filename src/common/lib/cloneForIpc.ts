/**
 * A deep copy as plain JSON data, so that a live reactive object of the window can cross to the main process. Fields
 * without a value disappear. Throws for a structure that contains itself.
 */
export function cloneForIpc<Value>(value: Value): Value {
  return value === undefined ? value : JSON.parse(JSON.stringify(value))
}
