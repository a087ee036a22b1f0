/** Lists of plain names as entries of a dropdown, and the way back from the text it answers with. */

export interface ListItem<Name extends string> {
  value: Name
  label: string
  active: boolean
}

export function listItems<Name extends string>(names: readonly Name[]): ListItem<Name>[] {
  return names.map((value) => ({ value, label: value, active: true }))
}

export function pick<Name extends string>(items: readonly { value: Name }[], value: string): Name {
  const item = items.find((entry) => entry.value === value)
  if (!item) throw new Error(`There is no entry "${value}"`)
  return item.value
}
