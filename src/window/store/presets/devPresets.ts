/** Instant media workflows, in the lists of developers only. They follow the rules of Shared Use like those from files. */
import { devPresets } from '../../../common/lib/media/dummies/dummyPresets.ts'
import { applySharedUsePolicy, contentPolicyOf } from '../../../common/lib/sharedUse/contentPolicy.ts'
import type { Preset } from '../../../common/types/preset.ts'
import { sharedUseOptions } from '../../lib/storage/demoAwareStorage.ts'

export function loadDevPresets(): Preset[] {
  const options = sharedUseOptions()
  return applySharedUsePolicy([...devPresets], options && contentPolicyOf({ ...options, isDemoModeEnabled: true }))
}
