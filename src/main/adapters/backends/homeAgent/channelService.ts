/**
 * The calls of the Home Agent's service, one function each. None rejects: while the service doesn't run they answer at once,
 * without asking it.
 */
import type {
  ChannelIdentity,
  ChannelKind,
  ChannelPerson,
  ChannelSendAction,
  ChannelStart,
  HomeAgentInboundMessage,
} from '../../../../common/types/homeAgent.ts'
import type { IpcOkWith } from '../../../../common/types/rows.ts'
import { ipcErrorText, ipcFail } from '../../../kernel/wire/ipc.ts'
import type { ApiService } from '../apiService.ts'

export type ChannelFields = Record<string, string | undefined>
export type SentMessage = IpcOkWith<{ ts?: string; channel?: string; messageId?: number }>

/**
 * The answers of all endpoints in one shape. Each call reads its own few fields, and the casts to
 * this type check nothing, so every field is optional and needs a fallback where it matters.
 */
interface ServiceAnswer {
  status?: string
  error?: string
  identity?: string
  people?: ChannelPerson[]
  trouble?: 'shared' | 'blocked'
  code?: string
  ts?: string
  channel?: string
  message_id?: number
  hasLost?: true
}

/** In seconds. A message is handed over the moment it comes, and nobody is woken for nothing meanwhile. */
const NEWS_WITHIN = 25

export type ChannelService = ReturnType<typeof createChannelService>

/**
 * Holds no state of its own. getService is asked at each call, so a service that was started anew
 * or replaced in the meantime is picked up.
 */
export function createChannelService(getService: () => ApiService | undefined) {
  const running = () => {
    const service = getService()
    return service?.currentStatus === 'running' ? service : undefined
  }

  /** The token is new after each start of the service. */
  function ask(service: ApiService, path: string, body?: unknown): Promise<Response> {
    const headers = { 'X-ZMBX-Auth': service.getLoopbackAuthToken?.() ?? '' }
    // No body means GET, any body means POST, even an empty object; channelFlushPending passes {}
    // for that reason.
    if (body === undefined) return fetch(`${service.baseUrl}/channel/${path}`, { headers })
    return fetch(`${service.baseUrl}/channel/${path}`, {
      method: 'POST',
      headers: { ...headers, 'Content-Type': 'application/json' },
      body: JSON.stringify(body),
    })
  }

  return {
    isRunning: () => running() !== undefined,

    async channelSetConfig(kind: ChannelKind, fields: ChannelFields): Promise<ChannelStart> {
      const service = running()
      if (!service) return { status: 'not_running' }
      try {
        const answer = await ask(service, `${kind}/config`, fields)
        if (!answer.ok) {
          // A body that can't be read is left out: the text is then "HTTP 500 Internal Server
          // Error", otherwise the same with ": " and the body behind it.
          const body = await answer.text().catch(() => '')
          return { status: 'error', error: `HTTP ${answer.status} ${answer.statusText}${body && `: ${body}`}` }
        }
        // A successful answer without a status counts as "ok", which testLocalWeb doesn't accept
        // as a served page.
        const { status = 'ok', error, hasLost } = (await answer.json()) as ServiceAnswer
        return { status, ...(error !== undefined && { error }), ...(hasLost && { hasLost }) }
      } catch (error) {
        return { status: 'error', error: ipcErrorText(error) }
      }
    },

    async channelGetIdentity(kind: ChannelKind): Promise<ChannelIdentity> {
      const service = running()
      if (!service) return { error: 'service_not_running' }
      try {
        // The HTTP status isn't looked at here: the JSON decides, and a body that isn't JSON ends
        // in the catch.
        const { identity, people, trouble, error, code } = (await (
          await ask(service, `${kind}/identity`)
        ).json()) as ServiceAnswer
        // The credential tests compare this fallback and "service_not_running" above letter for
        // letter with their NOT_YET list, so the texts must change together.
        if (!identity) return { error: error ?? 'no identity yet', ...(code && { code }) }
        return { identity, ...(people && { people }), ...(trouble && { trouble }) }
      } catch (error) {
        return { error: ipcErrorText(error) }
      }
    },

    async channelPoll(kind: ChannelKind, signal?: AbortSignal): Promise<HomeAgentInboundMessage[]> {
      const service = running()
      if (!service) return []
      // Built here instead of through ask, because this request also needs the waiting time and
      // the signal that can end it early.
      const headers = { 'X-ZMBX-Auth': service.getLoopbackAuthToken?.() ?? '', Prefer: `wait=${NEWS_WITHIN}` }
      try {
        const messages = await (await fetch(`${service.baseUrl}/channel/${kind}/poll`, { headers, signal })).json()
        return Array.isArray(messages) ? messages : []
      } catch {
        // An aborted request, a lost connection and a quiet channel all look the same to the
        // caller. The list can also come back at once, so its arrival says nothing about time
        // passed.
        return []
      }
    },

    async channelFlushPending(kind: ChannelKind): Promise<void> {
      const service = running()
      // Nothing is reported: a failed request is swallowed, and the answer is not read.
      if (service) await ask(service, `${kind}/flush`, {}).catch(() => {})
    },

    async channelSend(
      kind: ChannelKind,
      action: ChannelSendAction,
      payload: Record<string, unknown>,
    ): Promise<SentMessage> {
      const service = running()
      if (!service) return { success: false, error: 'Home Agent not running' }
      try {
        const answer = await ask(service, `${kind}/send/${action}`, payload)
        // Without readable JSON the HTTP status alone decides: a 502 becomes "status 502", a 200
        // becomes a success without ids.
        const sent = (await answer.json().catch(() => ({}))) as ServiceAnswer
        // An error in the body makes the sending a failure even when the HTTP status is fine, and
        // its text is preferred to the number.
        if (!answer.ok || sent.error) return { success: false, error: sent.error ?? `status ${answer.status}` }
        return { success: true, ts: sent.ts, channel: sent.channel, messageId: sent.message_id }
      } catch (error) {
        return ipcFail(error)
      }
    },
  }
}
