/**
 * Runs the program that speaks with Telegram, Slack and the browsers of the home network. What is said to it about channels
 * goes by way of homeAgentChannels.ts.
 */
import { join } from 'node:path'
import { appDataFolder } from '../../../kernel/files/appDataFolder.ts'
import type { BackendHost } from '../apiService.ts'
import { OwnPythonService } from '../ownPythonService.ts'

/** A server that ends more often than this won't work the next time either. */
const MOST_ENDS = { count: 3, withinMs: 600_000 }

export class HomeAgentService extends OwnPythonService {
  readonly isRequired = false
  #ends: number[] = []

  constructor(port: number, host: BackendHost) {
    super('home-agent-backend', port, host)
  }

  protected ownVariables() {
    return { ZMBX_STATE_DIR: join(appDataFolder(), 'home-agent') }
  }

  /** Whoever needs it sits at a phone and can't start it. */
  protected override comesBack(): boolean {
    const now = Date.now()
    this.#ends = [...this.#ends.filter((end) => now - end < MOST_ENDS.withinMs), now]
    return this.#ends.length <= MOST_ENDS.count
  }

  /** Where model requests without an address of their own go from now on. Nobody waits for it. */
  notifyUpstreamReady(baseUrl: string): void {
    if (this.currentStatus === 'running') void this.#setUpstreamUrl(baseUrl)
  }

  async #setUpstreamUrl(url: string): Promise<void> {
    try {
      const answer = await fetch(`${this.baseUrl}/set-upstream`, {
        method: 'POST',
        headers: { 'Content-Type': 'application/json', 'X-ZMBX-Auth': this.getLoopbackAuthToken() },
        body: JSON.stringify({ url }),
      })
      if (!answer.ok) throw new Error(`set-upstream returned ${answer.status}: ${await answer.text()}`)
    } catch (error) {
      this.host.log.warn(`Failed to set upstream URL for home-agent: ${error}`, this.name)
    }
  }
}
