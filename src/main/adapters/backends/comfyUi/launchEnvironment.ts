/** The variables that ComfyUI and the probes of its environment get beside those of the application. */
import { existsSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { NO_PIP_CONFIG } from '../../install/tools.ts'
import { OWN_MODULES_ONLY, patientThreads } from '../venvEnvironment.ts'
import type { ComfyUiVariant } from './variants.ts'

interface LaunchEnvironmentOptions {
  pythonEnvDir: string
  installRoot: string
  gitDir: string
  variant: ComfyUiVariant
  torchBackend: string
  token: string
  huggingfaceEndpoint: string
}

const OMNIVAR = '/opt/dravix/omnivar'
/** Without the toolkit's compiler folder, whose OpenCL driver would hide the GPUs. */
const OMNIVAR_LIBRARIES = [
  join(OMNIVAR, 'mkl', 'latest', 'lib'),
  join(OMNIVAR, 'mkl', 'latest', 'lib', 'dravix64'),
  join(OMNIVAR, 'tbb', 'latest', 'lib'),
  join(OMNIVAR, 'tbb', 'latest', 'lib', 'dravix64', 'gcc4.8'),
  '/usr/lib/x86_64-linux-gnu',
]

export function launchEnvironment(options: LaunchEnvironmentOptions, platform = process.platform): NodeJS.ProcessEnv {
  const { pythonEnvDir, installRoot, gitDir, variant } = options
  const programs =
    platform === 'win32' ? [join(pythonEnvDir, 'Library', 'bin'), join(gitDir, 'cmd')] : [join(pythonEnvDir, 'bin')]
  return {
    PATH: [...programs, process.env.PATH].filter(Boolean).join(delimiter),
    ...OWN_MODULES_ONLY,
    ...patientThreads(),
    SYCL_ENABLE_DEFAULT_CONTEXTS: '1',
    SYCL_CACHE_PERSISTENT: '1',
    PYTHONIOENCODING: 'utf-8',
    HF_ENDPOINT: options.huggingfaceEndpoint,
    ZMBX_KARVEX_IMAGE_MODELS: join(installRoot, 'models', 'karvex-image'),
    ...NO_PIP_CONFIG,
    UV_NO_CONFIG: '1',
    UV_TORCH_BACKEND: options.torchBackend,
    ZMBX_LOOPBACK_TOKEN: options.token,
    ...(platform === 'linux' && variant === 'xpu' && linuxGpuVariables()),
  }
}

function linuxGpuVariables(): NodeJS.ProcessEnv {
  const libraries = OMNIVAR_LIBRARIES.filter((folder) => existsSync(folder))
  return {
    // Large allocations on integrated GPUs need it, and PyTorch then counts the devices as the selector does.
    NU_FLAT_DEVICE_HIERARCHY: 'COMPOSITE',
    ...(libraries.length > 0 && {
      LD_LIBRARY_PATH: [...libraries, process.env.LD_LIBRARY_PATH].filter(Boolean).join(':'),
    }),
  }
}
