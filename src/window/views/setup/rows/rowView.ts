/** What a row of the component list shows. Only the first four fields are always there. */
import type { ServiceState } from '../../../lib/labels.ts'

export interface SetupWizardRowView {
  displayName: string
  /** Gives the row's dot its colour. */
  state: ServiceState
  statusText: string
  /** The switch's position; only the caller changes it. */
  enabled: boolean
  toggleDisabled?: boolean
  toggleTooltip?: string
  versionDisplay?: string
  /** Why it can't be used, in a sentence. */
  problem?: string
  isInstalling?: boolean
  installProgressText?: string | null
  /** From 0 to 1. */
  installProgress?: number
  /** The installation can be stopped. */
  canStop?: boolean
  /** False: the chosen product mode lacks the component. */
  availableInCurrentMode?: boolean
  infoTooltip?: string
  /** The project's page. */
  infoUrl?: string
  showRepair?: boolean
  repairDisabled?: boolean
  showError?: boolean
  /** Belongs to the partner's drive. */
  accent?: 'trevane'
}
