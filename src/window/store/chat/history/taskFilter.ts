/** The history panel's filter by Task: the Tasks to pick from, and the one whose sessions alone are listed. */
import { computed, ref, watch, type Ref } from 'vue'
import type { ModeType } from '../../../../common/types/preset.ts'
import { laterStores } from '../../../parts/laterStores.ts'
import { useUIStore } from '../../ui.ts'
import type { HistoryEntry, HistoryFilter } from './entries.ts'

export interface TaskRef {
  id: string
  name: string
}

interface TaskPickerEntry extends TaskRef {
  sessionCount: number
}

interface Panel {
  currentMode: Readonly<Ref<ModeType>>
  filter: Ref<HistoryFilter>
  query: Ref<string>
}

export function setUpTaskFilter({ currentMode, filter, query }: Panel) {
  // Only the id is kept. The Task is looked up anew from the current list, so a renamed Task shows
  // its new name and a deleted one turns `taskFilter` to null.
  const taskFilterId = ref<string | null>(null)
  const tasksAvailable = computed(() => currentMode.value === 'agent' && laterStores.agentMode?.sessionScoped === true)
  const taskFilter = computed(() => findTask(taskFilterId.value))

  function findTask(id: string | null | undefined): TaskRef | null {
    const task = laterStores.agentTasks?.tasks.find((item) => item.id === id)
    return task ? { id: task.id, name: task.name } : null
  }

  // Tasks without sessions are listed too, with a count of 0. Sorting is done on the array that
  // `map` made, so the store's own list keeps its order; case and accents don't count.
  const taskPickerEntries = computed((): TaskPickerEntry[] => {
    if (!tasksAvailable.value) return []
    const sessions = Object.values(laterStores.agentMode?.sessions ?? {})
    return (laterStores.agentTasks?.tasks ?? [])
      .map(({ id, name }) => ({ id, name, sessionCount: sessions.filter(({ taskId }) => taskId === id).length }))
      .sort((a, b) => a.name.localeCompare(b.name, undefined, { sensitivity: 'base' }))
  })

  // While a Task is picked all listed sessions belong to it, so the marker is left out.
  function taskMarker(entry: HistoryEntry): TaskRef | null {
    return entry.kind === 'agent' && tasksAvailable.value && !taskFilter.value ? findTask(entry.taskId) : null
  }

  function setTaskFilter(id: string): void {
    // An unknown id leaves the former choice as it was.
    if (findTask(id)) taskFilterId.value = id
  }

  function clearTaskFilter(): void {
    // The watcher also calls this when no Task is picked, for example as the panel closes; without
    // this return it would overwrite the filter the user chose.
    if (taskFilterId.value === null) return
    taskFilterId.value = null
    filter.value = 'current'
  }

  // Picking and opening happen without an `await` between them, so the watcher below runs once,
  // after both. A pause there could let it see a closed panel and drop the Task.
  function showTaskSessions(id: string): void {
    query.value = ''
    setTaskFilter(id)
    useUIStore().openHistory()
  }

  /** It ends with the panel, with the agent preset that has Tasks, and with its Task. */
  watch([() => useUIStore().showHistory, tasksAvailable, () => taskFilter.value !== null], (conditions) => {
    // One condition that no longer holds is enough.
    if (!conditions.every(Boolean)) clearTaskFilter()
  })

  return { tasksAvailable, taskFilter, taskPickerEntries, taskMarker, setTaskFilter, clearTaskFilter, showTaskSessions }
}
