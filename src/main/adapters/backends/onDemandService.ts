/**
 * A backend whose servers are launched when somebody asks for a model. Its own `start` launches nothing: `running` means
 * that servers may be launched.
 */
import type {
  ApiServiceInformation,
  BackendServiceName,
  BackendStatus,
  InferenceDevice,
  SetupProgress,
} from '../../../common/types/services.ts'
import { ownedPids } from '../install/processes/ownedProcesses.ts'
import { selectOnly, type BackendHost } from './apiService.ts'
import { recordInstallation, type InstallationStep } from './recordInstallation.ts'

/**
 * Keeps the status, the devices and the installed flag; a subclass supplies the servers, the
 * installation steps and the whole report that `get_info` returns.
 */
export abstract class OnDemandService {
  abstract readonly name: BackendServiceName
  abstract readonly baseUrl: string
  abstract devices: InferenceDevice[]
  readonly isRequired = false
  port: number
  currentStatus: BackendStatus = 'uninitializedStatus'
  isSetUp = false
  setUpInProgress = false
  protected readonly host: BackendHost

  constructor(port: number, host: BackendHost) {
    this.port = port
    this.host = host
  }

  abstract get_info(): ApiServiceInformation
  /** What is installed, as a failure names it. */
  protected abstract readonly product: string
  protected abstract installationSteps(stopped?: AbortSignal): AsyncGenerator<InstallationStep>
  protected abstract stopServers(): Promise<unknown>

  /** What each of them tells, whatever else it has to say. */
  protected plainInformation() {
    // Holds no service name, so `get_info` has to add it. `errorDetails` is null here, even when
    // the status is `failed`.
    const { currentStatus: status, baseUrl, port, isSetUp, isRequired, devices } = this
    return { status, baseUrl, port, isSetUp, isRequired, devices, errorDetails: null }
  }

  ownedPids(): number[] {
    return ownedPids(this.name)
  }

  setStatus(status: BackendStatus): void {
    // Set first, because publishing reads the status back through `get_info`.
    this.currentStatus = status
    this.updateStatus()
  }

  updateStatus(): void {
    this.host.publish(this.get_info())
  }

  async selectDevice(deviceId: string): Promise<void> {
    // An unknown id changes nothing and publishes nothing, so the earlier selection stays.
    if (!this.devices.some(({ id }) => id === deviceId)) return
    this.devices = selectOnly(this.devices, deviceId)
    this.updateStatus()
  }

  set_up(stopped?: AbortSignal): AsyncGenerator<SetupProgress> {
    return recordInstallation({
      service: this,
      log: this.host.log,
      subject: this.product,
      steps: this.installationSteps(stopped),
      stopped,
      // Reads the flag at the moment of the call and checks nothing anew, so the flag must be up
      // to date by then.
      isSetUpNow: () => this.isSetUp,
    })
  }

  /**
   * Never throws for a bad moment: during an installation the status comes back unchanged, and a
   * second call while `running` publishes nothing. A call during `stopping` does set `running`.
   */
  async start(): Promise<BackendStatus> {
    if (this.setUpInProgress) this.info(`start() ignored for ${this.name}: an installation is in progress`)
    else if (this.currentStatus !== 'running') {
      this.info(`${this.name} service ready - model servers will start on-demand`)
      this.setStatus('running')
    }
    return this.currentStatus
  }

  async stop(): Promise<BackendStatus> {
    this.info(`Stopping backend ${this.name}. It was in state ${this.currentStatus}`)
    // Set before the wait, as the check afterwards depends on it: if `start` runs meanwhile, the
    // status goes from `stopping` to `running` and stays there, though this call still returns
    // `stopped`.
    this.setStatus('stopping')
    await this.stopServers()
    // Who asks for a model meanwhile has started it again.
    if (this.currentStatus === 'stopping') this.setStatus('stopped')
    return 'stopped'
  }

  protected info(message: string): void {
    this.host.log.info(message, this.name)
  }
}
