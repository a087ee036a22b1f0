/** Puts Hybrid Cloud, set-up and the remembered permissions into their place in the window. Once per page load. */
import { connectChatCollaborators } from '../chat/collaborators.ts'
import { useCloudMode } from '../cloud/cloudMode.ts'
import { useDeveloperSettings } from '../developerSettings.ts'
import { usePermissionGrants } from '../permissionGrants.ts'
import { connectUpperStores } from '../upperStores.ts'
import { useSetupWizard } from './setupWizard.ts'

export function startSetup(): void {
  const cloudMode = useCloudMode()
  connectChatCollaborators({ cloudMode, developerSettings: useDeveloperSettings() })
  connectUpperStores({
    openSetup: () => void useSetupWizard().openWizard(),
    isHybridCloudOn: () => cloudMode.isFeatureEnabled,
    refreshPermissionGrants: usePermissionGrants().refresh,
  })
}
