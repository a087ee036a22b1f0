/**
 * The calls of Windows that tell about display adapters and their performance counters, as plain functions. Results are the
 * system's own codes.
 */
import type { TypeObject } from 'koffi'
import { loadKoffi, systemLibrary, type Handle } from '../../../../shell/win32/libraries.ts'

export interface AdapterDescription {
  result: number
  name: string
  vendorId: number
  dedicatedBytes: number
  sharedBytes: number
  /** Both halves of the identifier that the counters' instances are named after. */
  luidHigh: number
  luidLow: number
  flags: number
}

export interface CounterArray {
  status: number
  /** What the buffer must hold. */
  size: number
  items: { name: string; status: number; value: number }[]
}

export interface WindowsGpuApi {
  initializeCom(): number
  createFactory(): { result: number; object: Handle | null }
  enumerateAdapter(factory: Handle, index: number): { result: number; object: Handle | null }
  describeAdapter(adapter: Handle): AdapterDescription
  release(object: Handle): void
  openQuery(): { status: number; handle: Handle | null }
  addEnglishCounter(query: Handle, path: string): { status: number; handle: Handle | null }
  collectQueryData(query: Handle): number
  /** With size 0 it only asks how much there is. */
  readCounterArray(counter: Handle, size: number): CounterArray
  closeQuery(query: Handle): void
}

const COINIT_MULTITHREADED = 0
/** Numbers as doubles (0x200), and each process's share as it is, not cut at 100 (0x8000). */
const COUNTER_FORMAT = 0x8200
/** 770aae78-f26f-4dba-a829-253c83d1b387 as it lies in memory. */
const IID_IDXGIFACTORY1 = Buffer.from('78ae0a776ff2ba4da829253c83d1b387', 'hex')
/** Places in the objects' tables of methods. */
const RELEASE = 2
const GET_DESC1 = 10
const ENUM_ADAPTERS1 = 12

/** Fails when a library or one of its functions is missing. */
export function loadWindowsGpuApi(libraryPath = systemLibrary): WindowsGpuApi {
  const koffi = loadKoffi()
  const { array, load, out, pointer, proto, sizeof, struct } = koffi
  const [ole32, dxgi, pdh] = ['ole32', 'dxgi', 'pdh'].map((name) => load(libraryPath(name)))

  const Description = struct({
    name: array('char16_t', 128, 'String'),
    vendorId: 'uint32',
    deviceId: 'uint32',
    subSystemId: 'uint32',
    revision: 'uint32',
    dedicatedBytes: 'size_t',
    dedicatedSystemBytes: 'size_t',
    sharedBytes: 'size_t',
    luidLow: 'uint32',
    luidHigh: 'int32',
    flags: 'uint32',
  })
  const CounterItem = struct({ name: 'str16', status: 'uint32', value: 'double' })
  const handleOut = out(pointer('void *'))
  const releaseMethod = proto('__stdcall', 'uint32', ['void *'])
  const enumerateMethod = proto('__stdcall', 'int32', ['void *', 'uint32', handleOut])
  const describeMethod = proto('__stdcall', 'int32', ['void *', 'void *'])

  const coInitializeEx = ole32!.func('__stdcall', 'CoInitializeEx', 'int32', ['void *', 'uint32'])
  const createFactory1 = dxgi!.func('__stdcall', 'CreateDXGIFactory1', 'int32', ['void *', handleOut])
  const openQuery = pdh!.func('__stdcall', 'PdhOpenQueryW', 'int32', ['str16', 'uintptr_t', handleOut])
  const addEnglishCounter = pdh!.func('__stdcall', 'PdhAddEnglishCounterW', 'int32', [
    'void *',
    'str16',
    'uintptr_t',
    handleOut,
  ])
  const collectQueryData = pdh!.func('__stdcall', 'PdhCollectQueryData', 'int32', ['void *'])
  const getCounterArray = pdh!.func('__stdcall', 'PdhGetFormattedCounterArrayW', 'int32', [
    'void *',
    'uint32',
    'void *',
    'void *',
    'void *',
  ])
  const closeQuery = pdh!.func('__stdcall', 'PdhCloseQuery', 'int32', ['void *'])

  /** Objects begin with the address of a table of their methods. */
  function callMethod(object: Handle, place: number, type: TypeObject, ...args: unknown[]): number {
    const table: Handle = koffi.decode(object, 'void *')
    const method: Handle = koffi.decode(table, place * sizeof('void *'), 'void *')
    return koffi.call(method, type, object, ...args)
  }

  return {
    initializeCom: () => coInitializeEx(null, COINIT_MULTITHREADED),
    createFactory() {
      const object: [Handle | null] = [null]
      return { result: createFactory1(IID_IDXGIFACTORY1, object), object: object[0] }
    },
    enumerateAdapter(factory, index) {
      const object: [Handle | null] = [null]
      return { result: callMethod(factory, ENUM_ADAPTERS1, enumerateMethod, index, object), object: object[0] }
    },
    describeAdapter(adapter) {
      const bytes = Buffer.alloc(sizeof(Description))
      const result = callMethod(adapter, GET_DESC1, describeMethod, bytes)
      const description: Omit<AdapterDescription, 'result'> = koffi.decode(bytes, Description)
      return {
        ...description,
        result,
        dedicatedBytes: Number(description.dedicatedBytes),
        sharedBytes: Number(description.sharedBytes),
      }
    },
    release: (object) => void callMethod(object, RELEASE, releaseMethod),
    openQuery() {
      const handle: [Handle | null] = [null]
      return { status: openQuery(null, 0, handle), handle: handle[0] }
    },
    addEnglishCounter(query, path) {
      const handle: [Handle | null] = [null]
      return { status: addEnglishCounter(query, path, 0, handle), handle: handle[0] }
    },
    collectQueryData: (query) => collectQueryData(query),
    readCounterArray(counter, size) {
      const [neededSize, count] = [Uint32Array.of(size), new Uint32Array(1)]
      // The names lie in the same buffer, behind the items that point to them.
      const buffer = size > 0 ? Buffer.alloc(size) : null
      const status: number = getCounterArray(counter, COUNTER_FORMAT, neededSize, count, buffer)
      const items = buffer && status === 0 ? koffi.decode(buffer, array(CounterItem, count[0]!)) : []
      return { status, size: neededSize[0]!, items }
    },
    closeQuery: (query) => void closeQuery(query),
  }
}
