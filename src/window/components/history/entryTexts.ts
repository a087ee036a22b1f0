/** What a row of the history says about a session: where it works, and what it is doing right now. */
import { Clock, Download, Hand } from '@lucide/vue'
import type { Component } from 'vue'
import { MESSENGERS } from '../../../common/lib/channels/messengers.ts'
import type { ChannelKind } from '../../../common/types/homeAgent.ts'
import { t } from '../../lib/texts.ts'
import type { AgentEntry } from '../../store/chat/history/entries.ts'
import { pausedStatusLabel, queueOrdinal } from '../../store/chat/history/labels.ts'

/** What is asked before it is done to an entry. */
export type EntryQuestion = 'rename' | 'delete'

interface StatusMarker {
  /** The accessible name and the tip. */
  label: string
  look: 'dial' | 'dot' | 'failedDot' | 'icon'
  icon?: Component
  /** Beside the icon. */
  short?: string
  /** The user is asked for something. */
  waits?: boolean
}

export function channelName(channel: ChannelKind): string {
  return MESSENGERS[channel].name ?? t('HISTORY_CHANNEL_LAN')
}

/** Absent: no turn, and nothing that the user hasn't seen. */
export function statusMarker(
  { status, queuePosition, download, pauseReason }: AgentEntry,
  locale: string,
): StatusMarker | undefined {
  switch (status) {
    case undefined:
      return undefined
    case 'running':
      return { look: 'dial', label: t('HISTORY_STATUS_RUNNING') }
    case 'queued': {
      if (!queuePosition) return { look: 'icon', icon: Clock, label: t('HISTORY_STATUS_QUEUED') }
      const label = t('HISTORY_STATUS_QUEUED_AT', { position: queuePosition })
      return { look: 'icon', icon: Clock, label, short: queueOrdinal(queuePosition, locale) }
    }
    case 'downloading': {
      const isRunning = download !== undefined && !download.queued
      if (!isRunning) return { look: 'icon', icon: Download, label: t('HISTORY_STATUS_DOWNLOAD_QUEUED') }
      const { percent } = download
      return {
        look: 'icon',
        icon: Download,
        label: t('HISTORY_STATUS_DOWNLOADING', { percent }),
        short: t('COM_PERCENT', { percent }),
      }
    }
    case 'paused':
      return { look: 'icon', icon: Hand, waits: true, ...pausedStatusLabel(pauseReason) }
    case 'unseen':
      return { look: 'dot', label: t('HISTORY_STATUS_UNSEEN') }
    case 'unseenFailed':
      return { look: 'failedDot', label: t('HISTORY_STATUS_UNSEEN_FAILED') }
  }
}

/** Inside the library of games only the game's own place counts. */
export function workspacePlace(folder: string): { isGame: boolean; text: string } {
  const segments = folder.split(/[\\/]/)
  const library = segments.slice(0, -1).lastIndexOf('games')
  return library < 0 ? { isGame: false, text: folder } : { isGame: true, text: segments.slice(library + 1).join('/') }
}
