/**
 * Opens the window-wide dialogs and holds what they show; the dialogs themselves only draw and answer. Each kind has a
 * part of its own in dialogs/.
 */
import { defineStore } from 'pinia'
import { ref, shallowRef } from 'vue'
import type { CloseAskPayload } from '../../common/types/lifecycle.ts'
import { useDownloadDialog } from './dialogs/downloads.ts'
import { useMaskEditorDialog } from './dialogs/maskEditor.ts'
import { useWarningDialog } from './dialogs/warning.ts'

export type { DownloadDialogOptions, DownloadDialogRequest } from './dialogs/downloads.ts'

export const useDialogStore = defineStore('dialog', () => ({
  ...useWarningDialog(),
  ...useDownloadDialog(),
  ...useMaskEditorDialog(),
  ...useCameraDialog(),
  /** Set by the main process's question; the close dialog shows exactly while it is. */
  closeQuestion: shallowRef<CloseAskPayload | null>(null),
  /** No Scheduled Run may start: the question is open. */
  schedulesHeld: ref(false),
}))

function useCameraDialog() {
  const cameraDialogVisible = ref(false)
  let takePicture: ((file: File) => void) | undefined

  function closeCameraDialog(): void {
    cameraDialogVisible.value = false
    takePicture = undefined
  }

  return {
    cameraDialogVisible,
    closeCameraDialog,

    showCameraDialog(callback?: (file: File) => void): void {
      takePicture = callback
      cameraDialogVisible.value = true
    },

    handleCameraCapture(file: File): void {
      const take = takePicture
      closeCameraDialog()
      take?.(file)
    },
  }
}
