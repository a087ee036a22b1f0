/** The packages that were downloaded for an engine outlast it, for later installations. Whoever removes one may want the room. */
import { userTexts } from '../../kernel/userTexts.ts'
import { cacheSize, hasUv, uvOrThrow, type UvTools } from '../install/python/uv.ts'
import type { BackendHost } from './apiService.ts'

const GIGABYTE = 1e9

/** Never fails: the engine is gone already. */
export function offerToFreeCache(uv: UvTools, askUser: BackendHost['askUser']): Promise<void> {
  return offer(uv, askUser).catch((error) => uv.log.warn(`The downloaded packages stay: ${error}`, 'uv.cache'))
}

async function offer(uv: UvTools, askUser: BackendHost['askUser']): Promise<void> {
  const size = (await hasUv(uv)) ? await cacheSize(uv) : 0
  if (size < GIGABYTE) return
  const say = await userTexts()
  const answer = await askUser({
    type: 'question',
    title: say('cacheTitle'),
    message: say('cacheTitle'),
    detail: say('cacheFull', { size: (size / GIGABYTE).toFixed(1) }),
    buttons: [say('cacheRemove'), say('cacheKeep')],
    defaultId: 1,
    cancelId: 1,
  })
  if (answer !== 0) return
  await uvOrThrow(uv, ['cache', 'clean'], 'uv.cache', { UV_LOCK_TIMEOUT: '5' })
}
