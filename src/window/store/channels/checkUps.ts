/**
 * Whether the channels that are on still reach whom they should. Credentials that were tested once can be withdrawn or used
 * elsewhere, and the phone would wait for ever.
 */
import { ref } from 'vue'
import { MESSENGERS } from '../../../common/lib/channels/messengers.ts'
import type { ChannelIdentity, ChannelKind } from '../../../common/types/homeAgent.ts'
import { explain } from '../../lib/codedTexts.ts'
import { t } from '../../lib/texts.ts'
import { toast } from '../toast.ts'

/** By then a bot knows whether its messenger takes it. */
const CHECK_EVERY_MS = 15_000
const TROUBLES = { shared: 'CHANNEL_SHARED', blocked: 'CHANNEL_BLOCKED' } as const
/** The messenger's own words say no more than that. */
const TOKEN_REFUSED = ['channel/telegram-refused', 'channel/slack-refused']

export function setUpCheckUps(configOf: (kind: ChannelKind) => Record<string, string>) {
  const problems = ref<Partial<Record<ChannelKind, string>>>({})
  const timers: Partial<Record<ChannelKind, ReturnType<typeof setInterval>>> = {}

  async function check(kind: ChannelKind): Promise<void> {
    const timer = timers[kind]
    const answer = await hostApi.homeAgent.channel.detectIdentity(kind, configOf(kind)).catch(() => undefined)
    // Without a connection nobody knows.
    if (!answer || timers[kind] !== timer || ('error' in answer && !answer.isRefused)) return
    const problem = problemOf(kind, answer)
    if (problem && problem !== problems.value[kind]) toast.error(problem)
    if (problem) problems.value[kind] = problem
    else delete problems.value[kind]
  }

  function end(kind: ChannelKind): void {
    clearInterval(timers[kind])
    delete timers[kind]
    delete problems.value[kind]
  }

  return {
    problems,
    begin(kind: ChannelKind): void {
      end(kind)
      timers[kind] = setInterval(() => void check(kind), CHECK_EVERY_MS)
    },
    end,
  }
}

function problemOf(kind: ChannelKind, answer: ChannelIdentity): string | undefined {
  const name = { channel: MESSENGERS[kind].name ?? kind }
  if ('identity' in answer) return answer.trouble && t(TROUBLES[answer.trouble], name)
  return TOKEN_REFUSED.includes(answer.coded?.code ?? '') ? t('CHANNEL_TOKEN_REFUSED', name) : explain(answer)
}
