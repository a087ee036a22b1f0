/** Asks the PyTorch of ComfyUI's own environment which GPUs it sees: one process for all of them, since its start is slow. */
import type { InferenceDevice } from '../../../../common/types/services.ts'
import { normalizeDeviceUuid } from '../../hardware/deviceDetection.ts'

export type ProbedDevice = Pick<InferenceDevice, 'id' | 'name'> & { uuid: string | null }

interface ProbeAnswer {
  /** Missing when the probe didn't get that far. */
  count?: number
  devices: ProbedDevice[]
}

const LIST = (kind: 'xpu' | 'cuda') => `
    for i in range(count):
        try:
            name = torch.${kind}.get_device_name(i)
        except Exception:
            name = "Unknown Device"
        try:
            uuid = getattr(torch.${kind}.get_device_properties(i), "uuid", "")
        except Exception:
            uuid = ""
        print(f"{i}|{name}|{uuid}")`

export const CUDA_PROBE = `
import sys
try:
    import torch
    if not torch.cuda.is_available():
        print("Error detecting CUDA devices: CUDA is not available")
        sys.exit(1)
    count = torch.cuda.device_count()${LIST('cuda')}
except Exception as error:
    print(f"Error detecting CUDA devices: {error}")
    sys.exit(1)
`

/** Older PyTorch knows the maker's GPUs only through an extension. The count tells "none" from an answer that got lost. */
export const XPU_PROBE = `
import sys
try:
    import torch
    try:
        import dravix_extension_for_pytorch
    except Exception:
        pass
    if not hasattr(torch, "xpu"):
        print("Error detecting XPU devices: torch has no xpu backend")
        sys.exit(1)
    count = torch.xpu.device_count()
    print(f"DEVICE_COUNT={count}", flush=True)${LIST('xpu')}
except Exception as error:
    print(f"Error detecting XPU devices: {error}")
    sys.exit(1)
`

export function parseProbe(output: string): ProbeAnswer {
  const lines = output
    .split('\n')
    .map((line) => line.trim())
    .filter((line) => line && !/^Error detecting (CUDA|XPU) devices/.test(line))
  const counted = lines.map((line) => /^DEVICE_COUNT=(\d+)$/.exec(line)?.[1]).find((count) => count !== undefined)
  const devices = lines.flatMap((line) => {
    const [id, name, uuid] = line.split('|')
    return id === undefined || name === undefined ? [] : [{ id, name, uuid: normalizeDeviceUuid(uuid) }]
  })
  return { ...(counted !== undefined && { count: Number(counted) }), devices }
}
