/** The answer shapes that registries share: each runs the work and turns what it throws into the row's failure. */
import { z } from 'zod'
import type { IpcFail, IpcMutationResult, IpcOkWith, IpcStatusError } from '../../../common/types/rows.ts'
import { ipcErrorText, ipcFail } from './ipc.ts'

/** For work that answers in the row's own form, also most of its failures. */
export async function answered<Answer>(work: () => Answer | Promise<Answer>): Promise<Answer | IpcFail> {
  try {
    return await work()
  } catch (error) {
    return ipcFail(error)
  }
}

export function mutation(work: () => unknown): Promise<IpcMutationResult> {
  return answered(async () => {
    await work()
    return { success: true }
  })
}

/** The work's fields beside `success`. */
export function okWith<Fields extends object>(work: () => Promise<Fields>): Promise<IpcOkWith<Fields>> {
  return answered(async () => ({ success: true, ...(await work()) }))
}

/** For rows that read or upload a whole store: they tell "never written" from "could not be read". */
export async function wholeStore<Bootstrap>(work: () => Promise<Bootstrap>): Promise<Bootstrap | IpcStatusError> {
  try {
    return await work()
  } catch (error) {
    return { status: 'error', error: ipcErrorText(error) }
  }
}

/** Throws a text for people when the argument doesn't fit. */
export function parseArgument<Schema extends z.ZodType>(schema: Schema, argument: unknown): z.output<Schema> {
  const result = schema.safeParse(argument)
  if (!result.success) throw new Error(z.prettifyError(result.error))
  return result.data
}

/** Throws `complaint` when the argument isn't what its row says; the window's types are no proof at run time. */
export function demand(fits: boolean, complaint: string): void {
  if (!fits) throw new Error(complaint)
}
