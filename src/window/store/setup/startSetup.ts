/** Puts Hybrid Cloud, set-up and the remembered permissions into their place in the window. Once per page load. */
import { connectChatNeighbours } from '../chat/neighbours.ts'
import { useCloudMode } from '../cloud/cloudMode.ts'
import { useDeveloperSettings } from '../settings/developerSettings.ts'
import { usePermissionGrants } from '../settings/permissionGrants.ts'
import { isSettingsLocked } from '../sharedUse/lock.ts'
import { connectUpperStores } from '../upperStores.ts'
import { useSetupWizard } from './setupWizard.ts'

export function startSetup(): void {
  const cloudMode = useCloudMode()
  connectChatNeighbours({ cloudMode, developerSettings: useDeveloperSettings() })
  // Visitors of a locked station can do nothing about what is missing, so nobody asks them.
  if (!isSettingsLocked()) connectUpperStores({ openSetup: () => void useSetupWizard().openWizard() })
  connectUpperStores({
    isHybridCloudOn: () => cloudMode.isFeatureEnabled,
    refreshPermissionGrants: usePermissionGrants().refresh,
  })
}
