/** The backend services of this version, in the order in which they are built and shown. */
import { AiBackendService } from './aiBackendService.ts'
import type { ServiceRecipe } from './apiServiceRegistry.ts'
import { LlamaCppBackendService } from './llamaCpp/llamaCppBackendService.ts'

export const serviceRecipes: ServiceRecipe[] = [
  { ports: [59000, 59999], build: (port, host) => new AiBackendService(port, host) },
  { ports: [39000, 39999], build: (port, host) => new LlamaCppBackendService(port, host) },
]
