/** The history's question before something goes for good, for views that are there before the history is. */
import { defineAsyncComponent } from 'vue'
import { withTexts } from '../../parts/loadParts.ts'

export const LaterDeleteDialog = defineAsyncComponent(withTexts('history', () => import('./DeleteDialog.vue')))
