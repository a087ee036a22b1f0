import { ref } from 'vue'

/** How many there are. Who would take the view away from under one waits until it is closed: somebody may type in it. */
export const openDialogs = ref(0)
