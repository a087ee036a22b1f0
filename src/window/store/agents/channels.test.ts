import { expect, test, vi } from 'vitest'
import { laterStores } from '../../parts/laterStores.ts'
import { parts } from '../../parts/parts.ts'
import { quietStores } from '../../testing/standIns.ts'
import { createAnswerSessions, tellNotifier } from './channels.ts'
import { openAgentWindow, settled } from './testing.ts'

async function open() {
  const window = await openAgentWindow({ answers: { 'notifications:lookupMessage': () => ({ sessionId: 's' }) } })
  const { agent, engine, host } = window
  void agent.generate('Sort')
  await settled()
  const id = agent.openSessionId
  engine.reply(id, 'Sorted.')
  await settled()
  return { ...window, id, config: () => host.callsOf('notifications:setConfig').at(-1)?.[0] }
}

test('the main process knows where to notify, and what is on screen; before the Home Agent is there it is told nothing', async () => {
  const { agent, id, config } = await open()
  const coming = Promise.withResolvers<never>()
  // With the store gone and its part's load left pending, tellNotifier stays at its first await
  // and sends no config.
  Reflect.deleteProperty(laterStores, 'homeAgent')
  vi.spyOn(parts.channels, 'load').mockReturnValue(coming.promise)
  void tellNotifier()
  await settled()
  expect(config()).toBeUndefined()
  const notificationRoute = { homeAgentEnabled: true, notificationChannel: 'telegram' as const }
  const homeAgent = { ...quietStores().homeAgent, notificationRoute, autoNotify: true }
  coming.resolve({ part: { start: () => ({ homeAgent }) }, english: {} } as never)
  // Showing the view is what turns sessionInView from null into the open session's id.
  agent.setViewShown(true)
  await settled()
  expect(config()).toMatchObject({ ...notificationRoute, autoNotify: true, sessionInView: id, realShellSessions: [] })
  // The header is looked up without values, so its placeholder travels unfilled.
  expect(config()?.templates.header).toBe('🤖 Agent · {title}')
})

test('an answer from afar goes to its session, on that session’s own settings', async () => {
  const { agent, engine, id } = await open()
  const sessions = createAnswerSessions()
  // Opens another session, so the answer has to find its target by id.
  agent.newSession()
  const sent = sessions.send(id, 'And the rest?', { channel: 'telegram', replyTo: '7' })
  await settled()
  expect(await sent).toEqual({ ok: true, queuePosition: null })
  expect(engine.turns.at(-1)).toMatchObject({
    sessionId: id,
    config: { answer: { channel: 'telegram', replyTo: '7' } },
  })
  // The engine hasn't replied to the answer above, so that turn still occupies the session.
  expect(await sessions.send(id, 'Hurry', { channel: 'telegram' })).toMatchObject({ ok: false, reason: 'busy' })

  // A download keeps its own kind; other pause reasons, such as confirmation, come back as
  // desktop.
  engine.setState(id, 'paused', { kind: 'download' })
  expect(sessions.pause(id)).toBe('download')
  engine.setState(id, 'paused', { kind: 'confirmation' })
  expect([sessions.pause(id), sessions.usesRealShell(id), sessions.label(id)]).toEqual(['desktop', false, '"Sort"'])
})
