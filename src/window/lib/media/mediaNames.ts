/** What pictures and videos are called for whoever can't see them, and that they are there. */
import type { MediaItem } from '../../../common/types/media.ts'
import { t } from '../texts.ts'

export function mediaName(item: MediaItem, all: readonly MediaItem[]): string {
  const prompt = item.settings?.prompt
  const name = prompt ? `${t('MEDIA_GENERATED_RESULT')}: ${prompt}` : t('MEDIA_GENERATED_RESULT')
  return [name, placeAmongAlike(item, all)].filter(Boolean).join(', ')
}

/** "2 of 3" where one prompt has led to several; else nothing. */
export function placeAmongAlike({ id, mode, settings }: MediaItem, all: readonly MediaItem[]): string | undefined {
  const alike = all.filter((other) => other.mode === mode && other.settings?.prompt === settings?.prompt)
  const number = alike.findIndex((other) => other.id === id) + 1
  return number > 0 && alike.length > 1 ? t('COM_PLACE', { number, count: alike.length }) : undefined
}

export function readyText(count: number): string {
  return t(count === 1 ? 'MEDIA_READY_ONE' : 'MEDIA_READY', { count })
}
