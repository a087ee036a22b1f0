import { beforeEach, expect, test } from 'vitest'
import { useTestUserData } from './kit/testUserData.ts'
import {
  migrateAgentWorkspaceState,
  readAgentWorkspaceState,
  resetAgentWorkspaceFiles,
  setAgentWorkspaceFilesDeps,
  writeAgentWorkspaceState,
} from './workspaceStateFiles.ts'

const data = useTestUserData()

beforeEach(() => {
  resetAgentWorkspaceFiles()
  setAgentWorkspaceFilesDeps({ logger: { warn() {} } })
})

const game = { workspaceDir: '/projects/game', lastWorkspaceByKind: { pick: '/projects', games: '/games/one' } }
const none = { workspaceDir: '', lastWorkspaceByKind: { pick: '/projects' } }

test('a write replaces everything, an upload nothing', async () => {
  expect(await readAgentWorkspaceState()).toBeNull()
  expect(await migrateAgentWorkspaceState(game)).toBe(true)
  expect(await migrateAgentWorkspaceState(none)).toBe(false)
  expect(await readAgentWorkspaceState()).toEqual(game)
  await writeAgentWorkspaceState({ ...none, wrong: true })
  expect(await data.json('agent-workspace.json')).toEqual({ schemaVersion: 1, ...none })
})

test.each(['not json', { schemaVersion: 1, workspaceDir: '', lastWorkspaceByKind: 'nope' }])(
  "an unreadable file isn't taken for an absent one: %j",
  async (content) => {
    await data.put('agent-workspace.json', content)
    const before = await data.text('agent-workspace.json')
    await expect(readAgentWorkspaceState()).rejects.toThrow('agent workspace file unreadable')
    await expect(migrateAgentWorkspaceState(game)).rejects.toThrow('agent workspace file unreadable')
    expect(await data.text('agent-workspace.json')).toBe(before)
    await writeAgentWorkspaceState(game)
    expect(await readAgentWorkspaceState()).toEqual(game)
    expect(await data.names()).toEqual(['agent-workspace.json', 'agent-workspace.json.unreadable-TIME'])
  },
)

test.each([{ wrong: true }, { ...game, workspaceDir: 5 }, null])('%j is no workspace state', async (payload) => {
  await expect(writeAgentWorkspaceState(payload)).rejects.toThrow('invalid agent workspace state')
  await expect(migrateAgentWorkspaceState(payload)).rejects.toThrow('invalid agent workspace state')
  expect(await data.names()).toEqual([])
})
