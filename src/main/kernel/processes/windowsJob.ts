/**
 * What a program of Windows starts is lost from sight as soon as the one between them has ended, which is how a shell starts
 * the programs of a pipe or a list. A job holds them all, and ends with this process, however that comes about.
 */
import { loadKoffi, systemLibrary, type Handle } from '../../../shell/win32/libraries.ts'

interface WindowsJob {
  /** To be called at once: what the program has started by then isn't part of it. */
  add(pid: number): void
  /** Ends all of them. */
  end(): void
  /** What still runs then goes on until this process ends. */
  release(): void
}

const SET_QUOTA_AND_TERMINATE = 0x0101
const EXTENDED_LIMITS = { kind: 9, size: 144, flagsAt: 16, killOnClose: 0x2000 }
const ACCOUNTING = { kind: 1, size: 48, activeAt: 40 }

let loaded: ReturnType<typeof loadApi> | undefined

function loadApi() {
  const kernel = loadKoffi().load(systemLibrary('kernel32'))
  const declare = (name: string, result: string, ...parameters: string[]) =>
    kernel.func('__stdcall', name, result, parameters)
  return {
    create: declare('CreateJobObjectW', 'void *', 'void *', 'void *'),
    set: declare('SetInformationJobObject', 'int32', 'void *', 'int32', 'void *', 'uint32'),
    query: declare('QueryInformationJobObject', 'int32', 'void *', 'int32', 'void *', 'uint32', 'void *'),
    openProcess: declare('OpenProcess', 'void *', 'uint32', 'int32', 'uint32'),
    assign: declare('AssignProcessToJobObject', 'int32', 'void *', 'void *'),
    terminate: declare('TerminateJobObject', 'int32', 'void *', 'uint32'),
    close: declare('CloseHandle', 'int32', 'void *'),
  }
}

export function createWindowsJob(): WindowsJob {
  const api = (loaded ??= loadApi())
  const job: Handle = api.create(null, null)
  const limits = Buffer.alloc(EXTENDED_LIMITS.size)
  limits.writeUInt32LE(EXTENDED_LIMITS.killOnClose, EXTENDED_LIMITS.flagsAt)
  api.set(job, EXTENDED_LIMITS.kind, limits, limits.length)
  return {
    add(pid) {
      const program: Handle | null = api.openProcess(SET_QUOTA_AND_TERMINATE, 0, pid)
      if (program === null) return
      api.assign(job, program)
      api.close(program)
    },
    end: () => api.terminate(job, 1),
    release() {
      const accounting = Buffer.alloc(ACCOUNTING.size)
      api.query(job, ACCOUNTING.kind, accounting, accounting.length, null)
      if (accounting.readUInt32LE(ACCOUNTING.activeAt) === 0) api.close(job)
    },
  }
}
