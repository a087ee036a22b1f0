/** How each backend service of this version is built, in the order of the one table of backends. */
import { allBackendServiceNames, type BackendServiceName } from '../../../common/lib/backends.ts'
import { AiBackendService } from './aiBackendService.ts'
import type { ServiceRecipe } from './apiServiceRegistry.ts'
import { ComfyUiBackendService } from './comfyUi/comfyUiBackendService.ts'
import { HomeAgentService } from './homeAgent/homeAgentService.ts'
import { canRunKarvex, KarvexBackendService } from './karvex/karvexBackendService.ts'
import { LlamaCppBackendService } from './llamaCpp/llamaCppBackendService.ts'
import { canRunSdCpp, SdCppBackendService } from './sdCpp/sdCppBackendService.ts'
import { SpeechService } from './speech/speechService.ts'
import { SPEECH_TO_TEXT, TEXT_TO_SPEECH } from './speech/speechServiceKinds.ts'

/**
 * The key type demands a recipe for each backend name, so a name added to the table without one
 * here fails to compile. No two port ranges overlap, so services that keep to their own ranges
 * cannot collide with one another. A new range must stay clear of the others; the one from 29000
 * to 29099 has room for just a hundred ports.
 */
const recipes: Record<BackendServiceName, ServiceRecipe> = {
  'ai-backend': { ports: [59000, 59999], build: (port, host) => new AiBackendService(port, host) },
  'home-agent-backend': { ports: [58000, 58999], build: (port, host) => new HomeAgentService(port, host) },
  'qwen3-tts-backend': { ports: [57000, 57999], build: (port, host) => new SpeechService(TEXT_TO_SPEECH, port, host) },
  'whisper-backend': { ports: [56000, 56999], build: (port, host) => new SpeechService(SPEECH_TO_TEXT, port, host) },
  'llamacpp-backend': { ports: [39000, 39999], build: (port, host) => new LlamaCppBackendService(port, host) },
  'karvex-backend': {
    ports: [29000, 29099],
    isOffered: canRunKarvex,
    // Nothing is constructed when this module loads; the function runs once a port and a host are
    // known.
    build: (port, host) => new KarvexBackendService(port, host),
  },
  'comfyui-backend': { ports: [49000, 49999], build: (port, host) => new ComfyUiBackendService(port, host) },
  'sdcpp-backend': {
    ports: [46000, 46999],
    isOffered: canRunSdCpp,
    build: (port, host) => new SdCppBackendService(port, host),
  },
}

/**
 * The order comes from the list of names, so moving an entry in the literal above changes nothing.
 */
export const serviceRecipes = allBackendServiceNames.map((name) => recipes[name])
