/*
 * Keeps a persisted list of folders and decides from it whether a folder's agents run unsandboxed.
 * Changes apply to the current workspace folder, while the check takes whichever folder the caller
 * names. Developer mode and the settings lock are tested on each check, so neither alters the
 * list.
 */
import { computed, ref, type Ref } from 'vue'
import { persistPick } from '../../lib/storage/persistPick.ts'
import { developerMode } from '../settings/debugSettings.ts'
import { isSettingsLocked } from '../sharedUse/lock.ts'
import { STORAGE_KEY } from './sessions/hydration.ts'

/** Folders whose agents run commands on this computer itself. The choice outlives developer mode, but counts only in it. */
export function setUpHostShell(workspaceDir: Readonly<Ref<string>>) {
  const unsandboxedWorkspaces = ref<string[]>([])
  persistPick(STORAGE_KEY, { unsandboxedWorkspaces })

  function isUnsandboxed(folder: string): boolean {
    return folder !== '' && developerMode() && !isSettingsLocked() && unsandboxedWorkspaces.value.includes(folder)
  }

  function setUnsandboxed(on: boolean): void {
    const folder = workspaceDir.value
    if (!folder) return
    // Taking the folder out first keeps it from being listed twice when it is switched on again.
    const others = unsandboxedWorkspaces.value.filter((other) => other !== folder)
    unsandboxedWorkspaces.value = on ? [...others, folder] : others
  }

  return {
    unsandboxedWorkspaces,
    unsandboxed: computed(() => isUnsandboxed(workspaceDir.value)),
    isUnsandboxed,
    setUnsandboxed,
  }
}
