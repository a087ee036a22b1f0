import type { BackendServiceName } from '../../types/services.ts'

/** They talk to the model hub, and learn of another address only when they start. */
export const HUB_SERVICES: readonly BackendServiceName[] = ['ai-backend', 'comfyui-backend']
