/** Which version a backend could be brought to, and how that compares with what is installed. Pure rules. */
import type { BackendServiceName } from '../../../../common/types/services.ts'
import type { BackendVersion, VersionState } from '../../../store/backends/launchSettings.ts'
import { compareVersions } from './compareVersions.ts'

export type VersionAction = 'update' | 'downgrade' | 'change'

/** The version that the backend should have, if that isn't the one it has. */
export function wantedVersion(
  backend: BackendServiceName,
  { uiOverride, target, installed }: VersionState,
): BackendVersion | undefined {
  const wanted = uiOverride ?? target
  if (backend === 'ai-backend' || !wanted || !installed) return undefined
  if (comparable(backend, wanted) !== comparable(backend, installed)) return wanted
  const sameBuild = backend !== 'karvex-backend' || (wanted.releaseTag ?? '') === (installed.releaseTag ?? '')
  return sameBuild ? undefined : wanted
}

export function versionAction(
  backend: BackendServiceName,
  installed: BackendVersion | undefined,
  wanted: BackendVersion,
): VersionAction {
  if (!installed?.version || !wanted.version) return 'change'
  const order = compareVersions(comparable(backend, installed), comparable(backend, wanted))
  if (order === 0) return 'change'
  return order < 0 ? 'update' : 'downgrade'
}

/** The model server reports a fourth part that its releases don't name. */
function comparable(backend: BackendServiceName, { version }: BackendVersion): string {
  return backend === 'karvex-backend' ? version.split('.').slice(0, 3).join('.') : version
}
