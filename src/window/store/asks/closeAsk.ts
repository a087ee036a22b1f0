import { useDialogStore } from '../dialog.ts'

/** Shows what the main process asks before it closes the application. Once per page load. */
export function startCloseAskBridge(): void {
  const dialogs = useDialogStore()
  const { lifecycle } = hostApi
  lifecycle.onAskClose((question) => {
    dialogs.closeQuestion = question
  })
  lifecycle.onCloseQuestionChanged((question) => {
    // A refresh that comes after the answer must not bring the dialog back.
    if (dialogs.closeQuestion?.requestId === question.requestId) dialogs.closeQuestion = question
  })
  lifecycle.onHoldSchedules((held) => {
    dialogs.schedulesHeld = held
  })
  // Whoever asked an earlier page now asks this one.
  lifecycle.bridgeReady()
}
