/** It brings everything that draws messages. A window that opens on an empty chat shows before that is loaded. */
export const loadTranscript = () => import('./Transcript.vue')
