/** What the machine's devices say about the product mode that suits it. */
import { invoke, type IpcRow } from '../rows.ts'
import type { HardwareRecommendationResult } from '../settings.ts'

export const devicesRows = {
  detectHardwareForModeRecommendation: invoke<[], HardwareRecommendationResult>(),
  detectTrevaneSsd: invoke<[], { detected: boolean }>(),
} satisfies Record<string, IpcRow>
