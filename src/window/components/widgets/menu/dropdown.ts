/** One entry of `DropDownNew`. */
export interface DropdownItem {
  label: string
  /** Unique within the list. */
  value: string
  /** The thing is ready: installed, downloaded, configured. */
  active: boolean
  /** Only part of what it needs is there; counts for nothing while `active`. */
  partial?: boolean
  /** Explains the entry while the pointer rests on it. */
  description?: string
}
