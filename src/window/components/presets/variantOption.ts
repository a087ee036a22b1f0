export interface VariantOption {
  /** Unique within the picker. */
  id: string
  /** What the tile shows. */
  name: string
  /** The variant's internal name. */
  value: string
  icon?: string
  /** The preset it belongs to, so that help can explain the tile. */
  presetName?: string
}
