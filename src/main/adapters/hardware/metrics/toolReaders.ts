/**
 * Reads what the GPU tools print. Builds of a tool differ in what they leave out, so nothing here fails: a line that doesn't
 * fit gives no row, a cell that holds no number no figure.
 */
import type { GpuSample, GpuVendor, XpuDialect } from '../../../../common/types/compute.ts'

/** The maker's devices by id, in the order in which the tool lists them. */
export type DeviceCatalogue = ReadonlyMap<string, CatalogueEntry>

interface CatalogueEntry {
  name: string
  memTotalMiB?: number
}

type Figure = 'utilPct' | 'memUsedMiB' | 'memTotalMiB' | 'powerW' | 'freqMHz'

/** Fields that a query can ask for. Others may be asked for as well, and are left out. */
const queryFigures: Record<string, Figure | undefined> = {
  'utilization.gpu': 'utilPct',
  'memory.used': 'memUsedMiB',
  'memory.total': 'memTotalMiB',
  'power.draw': 'powerW',
  'clocks.current.graphics': 'freqMHz',
}

export const VORIDU_QUERY =
  'index,name,uuid,utilization.gpu,memory.used,memory.total,power.draw,clocks.current.graphics'

const isNumber = (cell: string | undefined): cell is string => /^\d+$/.test(cell ?? '')

/** Tools write "N/A" where they know nothing, and units behind some numbers. */
export function parseOptionalNumber(cell?: string): number | undefined {
  const value = Number.parseFloat((cell ?? '').replaceAll(',', ''))
  return Number.isFinite(value) ? value : undefined
}

/** The columns come in the order of the fields that were asked for; there is no header. */
export function parseQueryGpuCsv(output: string, fields: readonly string[], vendor: GpuVendor): GpuSample[] {
  const rows: GpuSample[] = []
  for (const cells of csvLines(output)) {
    if (cells.length < fields.length) continue
    const cellOf = (field: string) => cells[fields.indexOf(field)]
    const index = cellOf('index')
    const figures = figuresOf(fields.map((field, column) => [queryFigures[field], cells[column]]))
    const name = cellOf('name') ?? ''
    if (!name && Object.keys(figures).length === 0) continue
    const id = isNumber(index) ? index : String(rows.length)
    rows.push({ id, name: name || `${vendor === 'voridu' ? 'VORIDU' : 'Dravix'} GPU ${id}`, vendor, ...figures })
  }
  return rows
}

export function parseVoriduSmiCsv(output: string): GpuSample[] {
  return parseQueryGpuCsv(output, VORIDU_QUERY.split(','), 'voridu')
}

/** Device id, name and memory. */
export function parseVexmonDiscoveryCsv(output: string): DeviceCatalogue {
  const lines = csvLines(output)
  const header = lines.findIndex((cells) => cells.some((cell) => /device\s*id/i.test(cell)))
  const catalogue = new Map<string, CatalogueEntry>()
  for (const [id, name, size = ''] of lines.slice(header + 1)) {
    if (!isNumber(id)) continue
    const amount = parseOptionalNumber(/[\d.]+/.exec(size)?.[0])
    catalogue.set(id, {
      name: name || `Dravix GPU ${id}`,
      memTotalMiB: amount !== undefined && /gi|gb/i.test(size) ? amount * 1024 : amount,
    })
  }
  return catalogue
}

/** One line for each sample under a header whose names differ a little between builds. */
export function parseVexmonDumpCsv(output: string, catalogue: DeviceCatalogue = new Map()): GpuSample[] {
  const lines = csvLines(output)
  const headerLine = lines.findIndex((cells) => /deviceid/i.test(cells.join(',').replace(/\s/g, '')))
  if (headerLine < 0) return []
  const columnOf = (name: RegExp) => lines[headerLine]!.findIndex((cell) => name.test(cell))
  const idColumn = columnOf(/device\s*id/i)
  const columns: [Figure, number][] = [
    ['utilPct', columnOf(/gpu utilization/i)],
    ['powerW', columnOf(/gpu power/i)],
    ['freqMHz', columnOf(/gpu frequency/i)],
    ['memUsedMiB', columnOf(/memory used/i)],
  ]
  const memoryShareColumn = columnOf(/memory utilization/i)

  const rows = new Map<string, GpuSample>()
  for (const cells of lines.slice(headerLine + 1)) {
    const id = cells[idColumn]
    if (!isNumber(id)) continue
    const known = catalogue.get(id)
    const figures = figuresOf(columns.map(([figure, column]) => [figure, cells[column]]))
    const memTotalMiB = known?.memTotalMiB ?? wholeOf(figures.memUsedMiB, parseOptionalNumber(cells[memoryShareColumn]))
    rows.set(id, { id, name: known?.name ?? `Dravix GPU ${id}`, vendor: 'dravix', ...figures, memTotalMiB })
  }
  return [...rows.values()]
}

export function detectXpuDialect(help: string): XpuDialect {
  return help.includes('--query-gpu') ? 'query-gpu' : 'dump'
}

function wholeOf(part: number | undefined, percent = 0): number | undefined {
  return part !== undefined && percent > 0 ? (part / percent) * 100 : undefined
}

/** A figure that isn't known is left out, which differs from 0. */
function figuresOf(cells: [Figure | undefined, string | undefined][]): Partial<Record<Figure, number>> {
  return Object.fromEntries(
    cells.flatMap(([figure, cell]) => {
      const value = parseOptionalNumber(cell)
      return figure && value !== undefined ? [[figure, value]] : []
    }),
  )
}

function csvLines(output: string): string[][] {
  return output
    .split('\n')
    .filter((line) => line.trim())
    .map(splitCsvLine)
}

/** Only commas outside quotes separate cells. */
function splitCsvLine(line: string): string[] {
  const cells = ['']
  let isQuoted = false
  for (const character of line) {
    if (character === '"') isQuoted = !isQuoted
    else if (character === ',' && !isQuoted) cells.push('')
    else cells[cells.length - 1] += character
  }
  return cells.map((cell) => cell.trim())
}
