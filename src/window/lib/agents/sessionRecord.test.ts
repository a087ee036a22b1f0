/*
 * These tests pin how a session record is titled, saved, renamed and migrated. Most build on one
 * shared session fixture, save it through snapshotSession with a chosen clock value, then pass the
 * result back as the existing record to see which fields are kept. Where a function promises to
 * return the same object when nothing changed, the check is by identity, not by equal content.
 */
import { expect, test } from 'vitest'
import type { ZmbxUiMessage } from '../../../common/types/message.ts'
import {
  applySessionPresetNames,
  deriveSessionTitle,
  snapshotSession,
  takeLegacyPlanningThinkingOnly,
  type AgentSessionRecord,
  type SessionSnapshot,
} from './sessionRecord.ts'

const said = (...texts: string[]): ZmbxUiMessage => ({
  id: texts.join(),
  role: 'user',
  parts: texts.map((text) => ({ type: 'text', text })),
})

// Text parts are joined by a space and trimmed. 61 characters are one over the limit, so 60 stay
// and the ellipsis follows; blanks and a missing list of parts both fall back to the default
// title.
test.each([
  { parts: ['Sort', 'the scans'], title: 'Sort the scans' },
  { parts: ['x'.repeat(61)], title: `${'x'.repeat(60)}…` },
  { parts: ['  '], title: 'New session' },
  { parts: [], title: 'New session' },
])('a session that began with $parts is called "$title"', ({ parts, title }) => {
  expect(deriveSessionTitle([said(...parts)])).toBe(title)
})

const session: SessionSnapshot = {
  id: 's',
  workspaceDir: '/work',
  messages: [said('one')],
  capabilities: ['web'],
  presetName: 'Agent',
  responseLocale: 'de',
}

test('a record keeps what it began with, and moves up only with its transcript', () => {
  const first = snapshotSession(session, 10)
  expect(first).toEqual({ ...session, title: 'one', createdAt: 10, updatedAt: 10 })
  // The messages are still the same objects, so saving at 20 leaves updatedAt at 10, and the other
  // folder, capabilities and locale lose to those on record.
  const elsewhere = { ...session, existing: first, workspaceDir: '/other', capabilities: [], responseLocale: 'fr' }
  expect(snapshotSession(elsewhere, 20)).toEqual(first)
  const answered = snapshotSession({ ...elsewhere, messages: [...session.messages, said('two')] }, 30)
  expect(answered).toMatchObject({ createdAt: 10, updatedAt: 30, responseLocale: 'de' })
  expect(snapshotSession({ ...session, messages: [] })).toBeUndefined()
})

test('a given title stays; one given later counts for nothing', () => {
  const titled = snapshotSession({ ...session, title: 'Tide table' })
  // The stored title differs from the one its first message would give, which marks it as given;
  // the new first message can't replace it.
  const later = snapshotSession({ ...session, existing: titled, messages: [said('two'), said('three')] })
  expect([titled?.title, later?.title]).toEqual(['Tide table', 'Tide table'])
  const untitled = snapshotSession(session)
  expect(snapshotSession({ ...session, existing: untitled, title: 'Too late' })?.title).toBe('one')
})

test('old sessions are named by the preset of today', () => {
  const record = (id: string, fields: Partial<AgentSessionRecord>): AgentSessionRecord => ({
    id,
    workspaceDir: '/work',
    title: id,
    messages: [],
    createdAt: 1,
    updatedAt: 1,
    ...fields,
  })
  const sessions = {
    renamed: record('renamed', { presetName: 'Game Maker' }),
    game: record('game', { workspaceDir: '/games/birds' }),
    folder: record('folder', {}),
  }
  const named = applySessionPresetNames(sessions, new Set(['/games/birds']))
  expect(Object.values(named).map(({ presetName }) => presetName)).toEqual(['Dodo Rurid', 'Dodo Rurid', 'Agent'])
  // Every record now has a preset name, so folders are no longer consulted and the empty set
  // changes nothing.
  expect(applySessionPresetNames(named, new Set())).toBe(named)
})

test('the planning switch moves out of the chat settings', () => {
  // The preferred bag is asked first, so its false wins over the true that is listed earlier.
  const bags = { 'Dodo Rurid': { planningThinkingOnly: true, a: 1 }, Agent: { planningThinkingOnly: false } }
  expect(takeLegacyPlanningThinkingOnly(bags, 'Agent')).toEqual({
    value: false,
    bags: { 'Dodo Rurid': { a: 1 }, Agent: {} },
  })
  const clean = { Agent: { a: 1 } }
  expect(takeLegacyPlanningThinkingOnly(clean, 'Agent').bags).toBe(clean)
})
