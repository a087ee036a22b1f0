/** The one backend that every installation needs: it downloads models and answers questions about them. */
import { resolveProductMode } from '../../../common/types/settings.ts'
import type { ProcessSignature } from '../install/processes/staleProcesses.ts'
import { uvPath } from '../install/python/uv.ts'
import type { BackendHost } from './apiService.ts'
import { OwnPythonService } from './ownPythonService.ts'

export class AiBackendService extends OwnPythonService {
  readonly isRequired = true

  constructor(port: number, host: BackendHost) {
    super('ai-backend', port, host)
  }

  /** Also an installation of any service that an earlier run left behind: it would go on writing into its environment. */
  override orphanSignatures(): ProcessSignature[] {
    return [...super.orphanSignatures(), [uvPath(this.uv)]]
  }

  protected ownVariables() {
    return { HF_ENDPOINT: this.host.settings.huggingfaceEndpoint }
  }

  protected override installVariables() {
    return resolveProductMode(this.host.settings) === 'voridu' ? { UV_TORCH_BACKEND: 'cu128' } : undefined
  }
}
