/*
 * Checks how the workspace file tells absent, valid and unreadable content apart, and what each
 * operation then does to the disk. Each test gets newly created files over the test data folder,
 * and looks at the stored names and text as well as at the answers.
 */
import { beforeEach, expect, test } from 'vitest'
import { testDeps } from './kit/testDeps.ts'
import { useTestUserData } from './kit/testUserData.ts'
import { createWorkspaceStateFiles } from './workspaceStateFiles.ts'

const data = useTestUserData()

let files: ReturnType<typeof createWorkspaceStateFiles>

beforeEach(() => {
  files = createWorkspaceStateFiles(testDeps())
})

const game = { workspaceDir: '/projects/game', lastWorkspaceByKind: { pick: '/projects', games: '/games/one' } }
/**
 * Has no "games" entry, so a write that merged with the earlier state instead of replacing it
 * would show.
 */
const none = { workspaceDir: '', lastWorkspaceByKind: { pick: '/projects' } }

test('a write replaces everything, an upload nothing', async () => {
  expect(await files.readAgentWorkspaceState()).toBeNull()
  expect(await files.migrateAgentWorkspaceState(game)).toBe(true)
  expect(await files.migrateAgentWorkspaceState(none)).toBe(false)
  expect(await files.readAgentWorkspaceState()).toEqual(game)
  // The extra key is dropped by validation, not refused.
  await files.writeAgentWorkspaceState({ ...none, wrong: true })
  expect(await data.json('agent-workspace.json')).toEqual({ schemaVersion: 1, ...none })
})

// The first doesn't parse; the second does, but breaks the schema. Both count as unreadable.
test.each(['not json', { schemaVersion: 1, workspaceDir: '', lastWorkspaceByKind: 'nope' }])(
  "an unreadable file isn't taken for an absent one: %j",
  async (content) => {
    await data.put('agent-workspace.json', content)
    const before = await data.text('agent-workspace.json')
    await expect(files.readAgentWorkspaceState()).rejects.toThrow('agent workspace file unreadable')
    await expect(files.migrateAgentWorkspaceState(game)).rejects.toThrow('agent workspace file unreadable')
    expect(await data.text('agent-workspace.json')).toBe(before)
    await files.writeAgentWorkspaceState(game)
    expect(await files.readAgentWorkspaceState()).toEqual(game)
    // The write succeeds, and a second file marked as unreadable remains beside the new one.
    expect(await data.names()).toEqual(['agent-workspace.json', 'agent-workspace.json.unreadable-TIME'])
  },
)

// The payload is refused before anything is stored, so not even an empty file appears.
test.each([{ wrong: true }, { ...game, workspaceDir: 5 }, null])('%j is no workspace state', async (payload) => {
  await expect(files.writeAgentWorkspaceState(payload)).rejects.toThrow('invalid agent workspace state')
  await expect(files.migrateAgentWorkspaceState(payload)).rejects.toThrow('invalid agent workspace state')
  expect(await data.names()).toEqual([])
})
