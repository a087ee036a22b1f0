/*
 * Checks how checkForChat chooses between the model service's answer and the names on disk. open
 * sets the service's status and answers, with chat and eyes on disk and other not; missing then
 * reduces the result to the ids that are not there.
 */
import { expect, test } from 'vitest'
import type { BackendStatus } from '../../../common/types/services.ts'
import { fakeAiBackend } from '../../testing/aiBackend.ts'
import { freshWindow } from '../../testing/freshWindow.ts'
import { service } from '../../testing/services.ts'
import { useBackendServices } from '../backendServices.ts'
import { useModels } from './models.ts'

const [chat, eyes, other] = ['own/chat.gguf', 'own/mmproj.gguf', 'own/other.gguf'].map((name) => ({
  repo_id: name,
  type: 'ggufLLM',
  backend: 'llama_cpp' as const,
}))

async function open(answers: Parameters<typeof fakeAiBackend>[0], status: BackendStatus = 'running') {
  freshWindow({
    getServices: () => [service('ai-backend', { status })],
    // Never settles, so a start that is asked for doesn't complete during the test.
    startService: () => new Promise(() => {}),
    getDownloadedGGUFLLMs: () => [chat.repo_id, eyes.repo_id],
  })
  fakeAiBackend(answers)
  await useBackendServices().hydrateFromMain()
}

const missing = async (...models: (typeof chat)[]) =>
  (await useModels().checkForChat(models)).flatMap(({ repo_id: id, already_loaded: isThere }) => (isThere ? [] : [id]))

test('a chat asks the model service what is missing', async () => {
  await open({
    '/api/checkModelAlreadyLoaded': ({ data }) => ({
      data: data.map((_: unknown, index: number) => ({ already_loaded: index > 0 })),
    }),
  })
  expect(await missing(chat, eyes)).toEqual([chat.repo_id])
})

test('while the service does not answer, what lies on disk can be chatted with', async () => {
  await open({ '/api/checkModelAlreadyLoaded': () => new Response('', { status: 500 }) })
  expect(await missing(chat, eyes)).toEqual([])
  // own/other.gguf is not on disk, so names can't settle the question and the service's failure
  // comes through.
  await expect(missing(chat, other)).rejects.toThrow()
})

test('what lies on disk can be chatted with before the service has started', async () => {
  await open({}, 'starting')
  expect(await missing(chat, eyes)).toEqual([])
})
