/**
 * The sizes that workflows make pictures in: a table for the usual ratios, and a search for all others. A preset says
 * which pixel counts and ratios it offers.
 */
import type { MegapixelOption, ResolutionConfig } from '../../types/preset.ts'

interface Resolution {
  width: number
  height: number
  totalPixels: number
}

interface OfferedResolution extends Resolution {
  /** As the configuration spells it. */
  aspectRatio: string
  /** The option's label. */
  megapixels: string
}

const TIERS = ['0.25', '0.5', '0.8', '1.0', '1.2', '1.5'] as const
type MegapixelTier = (typeof TIERS)[number]
type Size = [width: number, height: number]

/** Landscape sizes by tier; each portrait ratio has the same two numbers the other way round. */
const LANDSCAPE_SIZES: Record<string, Size[]> = {
  '1/1': [
    [512, 512],
    [704, 704],
    [896, 896],
    [1024, 1024],
    [1120, 1120],
    [1248, 1248],
  ],
  '4/3': [
    [576, 448],
    [832, 640],
    [1024, 768],
    [1152, 896],
    [1280, 960],
    [1440, 1088],
  ],
  '3/2': [
    [640, 432],
    [896, 576],
    [1088, 704],
    [1216, 832],
    [1376, 928],
    [1536, 1024],
  ],
  '16/9': [
    [672, 384],
    [960, 544],
    [1216, 672],
    [1376, 768],
    [1504, 832],
    [1664, 928],
  ],
  '21/9': [
    [768, 320],
    [1088, 448],
    [1344, 576],
    [1536, 640],
    [1664, 704],
    [1856, 768],
  ],
}

const RESOLUTION_TABLE: Record<MegapixelTier, Map<string, Resolution>> = Object.fromEntries(
  TIERS.map((tier, index) => [tier, new Map(Object.entries(LANDSCAPE_SIZES).flatMap(bothWays(index)))]),
) as Record<MegapixelTier, Map<string, Resolution>>

function bothWays(index: number) {
  return ([ratio, sizes]: [string, Size[]]): [string, Resolution][] => {
    const [width, height] = sizes[index]!
    if (width === height) return [[ratio, resolution(width, height)]]
    const portrait = ratio.split('/').reverse().join('/')
    return [
      [ratio, resolution(width, height)],
      [portrait, resolution(height, width)],
    ]
  }
}

/** From landscape to portrait. */
const DEFAULT_ASPECT_RATIOS = ['21/9', '16/9', '3/2', '4/3', '1/1', '3/4', '2/3', '9/16', '9/21']

export const DEFAULT_RESOLUTION_CONFIG: ResolutionConfig = {
  megapixels: [
    { label: '0.25', totalPixels: 512 ** 2 },
    { label: '0.5', totalPixels: 704 ** 2 },
    { label: '0.8', totalPixels: 896 ** 2 },
    { label: '1.0', totalPixels: 1024 ** 2 },
  ],
  aspectRatios: DEFAULT_ASPECT_RATIOS,
  useLookupTable: true,
}

/** The table alone also reads "16:9", and 12/5 as the nearest ratio that it has. */
function getResolutionFromTable(megapixels: string, aspectRatio: string): Resolution | undefined {
  const ratio = aspectRatio.replace(/^(\d+):(\d+)$/, '$1/$2')
  return sizesOf(megapixels)?.get({ '12/5': '21/9', '5/12': '9/21' }[ratio] ?? ratio)
}

function sizesOf(megapixels: string): Map<string, Resolution> | undefined {
  const tier = TIERS.find((known) => known === megapixels)
  return tier && RESOLUTION_TABLE[tier]
}

const STEP = 64
const SMALLEST = 256
const LARGEST = 1920

/** The size nearest to the pixel count whose sides are multiples of 64; 0 x 0 when the ratio is too extreme for any. */
export function findBestResolution(totalPixels: number, aspectValue: number): Resolution {
  let best: Resolution | undefined
  for (let height = SMALLEST; height <= LARGEST; height += STEP) {
    const width = Math.round((aspectValue * height) / STEP) * STEP
    if (!(width >= SMALLEST && width <= LARGEST)) continue
    const candidate = resolution(width, height)
    const distance = ({ totalPixels: pixels }: Resolution) => Math.abs(pixels - totalPixels)
    if (!best || distance(candidate) < distance(best)) best = candidate
  }
  return best ?? resolution(0, 0)
}

/** Width by height; 1 for what isn't written as "16/9". */
export function parseAspectRatio(aspectRatio: string): number {
  const parts = aspectRatio.split('/')
  const [width, height] = parts.map(Number)
  return parts.length === 2 && width && height ? width / height : 1
}

export function computeResolution(option: MegapixelOption, aspectRatio: string, useLookupTable: boolean): Resolution {
  const known = useLookupTable ? getResolutionFromTable(option.label, aspectRatio) : undefined
  return known ?? findBestResolution(option.totalPixels, parseAspectRatio(aspectRatio))
}

/** Every size that a preset offers. */
export function getResolutionsFromConfig({
  megapixels,
  aspectRatios,
  useLookupTable,
}: ResolutionConfig): OfferedResolution[] {
  return megapixels.flatMap((option) =>
    aspectRatios.map((aspectRatio) => ({
      ...computeResolution(option, aspectRatio, useLookupTable !== false),
      aspectRatio,
      megapixels: option.label,
    })),
  )
}

/** Nothing when the configuration doesn't offer it, even if the table has it. */
export function getResolutionForConfig(
  config: ResolutionConfig,
  megapixels: string,
  aspectRatio: string,
): Resolution | undefined {
  const option = config.megapixels.find(({ label }) => label === megapixels)
  if (!option || !config.aspectRatios.includes(aspectRatio)) return undefined
  return computeResolution(option, aspectRatio, config.useLookupTable !== false)
}

interface ClosestResolution {
  megapixelLabel: string
  aspectRatio: string
  width: number
  height: number
}

/** Of equally near sizes the first. */
export function findClosestResolutionInConfig(
  config: ResolutionConfig,
  targetWidth: number,
  targetHeight: number,
): ClosestResolution | undefined {
  const distance = ({ width, height }: Resolution) => Math.abs(width - targetWidth) + Math.abs(height - targetHeight)
  const [first, ...rest] = getResolutionsFromConfig(config)
  if (!first) return undefined
  const closest = rest.reduce((best, size) => (distance(size) < distance(best) ? size : best), first)
  const { megapixels: megapixelLabel, aspectRatio, width, height } = closest
  return { megapixelLabel, aspectRatio, width, height }
}

function resolution(width: number, height: number): Resolution {
  return { width, height, totalPixels: width * height }
}
