/**
 * The model folders that this version ships, as `model_config.json` writes them. They are built in as well, because an
 * installation keeps its own copy of that file through every update: a kind of model that is new reaches it from here.
 */
export const SHIPPED_MODEL_FOLDERS: Readonly<Record<string, string>> = {
  ggufLLM: './resources/models/LLM/ggufLLM',
  karvexLLM: './resources/models/LLM/karvex',
  embedding: './resources/models/LLM/embedding',
  STT: './resources/models/STT',
  TTS: './resources/models/TTS',
  'karvex-image': './resources/models/karvex-image',
  checkpoints: './resources/models/ComfyUI/checkpoints',
  inpaint: './resources/models/ComfyUI/inpaint',
  unet: './resources/models/ComfyUI/unet',
  clip: './resources/models/ComfyUI/clip',
  vae: './resources/models/ComfyUI/vae',
  diffusion_models: './resources/models/ComfyUI/diffusion_models',
  clip_vision: './resources/models/ComfyUI/clip_vision',
  geometry_estimation: './resources/models/ComfyUI/geometry_estimation',
  background_removal: './resources/models/ComfyUI/background_removal',
  faceswap: './resources/models/ComfyUI/insightface',
  facerestore: './resources/models/ComfyUI/facerestore_models',
  nsfwdetector: './resources/models/ComfyUI/nsfw_detector',
  controlNet: './resources/models/ComfyUI/controlnet',
  upscale: './resources/models/ComfyUI/upscale_models',
  lora: './resources/models/ComfyUI/loras',
  loras: './resources/models/ComfyUI/loras',
}
