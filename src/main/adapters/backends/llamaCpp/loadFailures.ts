/** Why a model doesn't load, from what llama-server wrote before it ended. */
import { failure, type CodedError } from '../../../../common/lib/codedTexts.ts'

/** Windows ends a program with this code that lacks one of its libraries, and lets it say nothing. */
const LIBRARY_MISSING = 0xc0000135

const DAMAGED =
  /failed to read key-value pairs|failed to read tensor|invalid magic|not within the file bounds|unexpectedly reached end of file/i
const UNKNOWN_KIND = /unknown (?:model )?architecture|unknown pre-tokenizer|unsupported model architecture/i
const PARAMETER = /(?:invalid|unknown) argument: (\S+)/i
/** A flag that it knows, with something behind it that it can't use. */
const VALUE = /error while handling argument "([^"]+)": (.+)/
/** The model has none of the layers that would draft its next words. */
const DRAFTING = /failed to create MTP context/i
const PROJECTOR = /wrong mmproj|mismatch between text model .* and mmproj|failed to load (?:CLIP|multimodal) model/i

/** What a server is launched for; another wish means another launch. */
export interface ModelWish {
  model: string
  contextSize?: number
  modelArgs?: string
  deviceId?: string
}

/** A start that would go well without something that the application has added to it. */
export interface Refusal {
  kind: 'projector' | 'parameter' | 'drafting'
  parameter?: string
}

export function refusalIn(output: string): Refusal | undefined {
  if (PROJECTOR.test(output)) return { kind: 'projector' }
  if (DRAFTING.test(output)) return { kind: 'drafting' }
  const [, parameter] = PARAMETER.exec(output) ?? []
  return parameter ? { kind: 'parameter', parameter } : undefined
}

/** Only a language model has a context size that the user can change. */
export function memoryFailure({ model, contextSize: size }: ModelWish): CodedError {
  return size === undefined
    ? failure('model/no-memory-to-read', { model })
    : failure('model/no-memory', { model, size })
}

/** The last lines tell a missing library, a damaged file and a true lack of memory apart. */
export function exitFailure({ model, contextSize }: ModelWish, exitCode: number | null, output: string): CodedError {
  if (exitCode === LIBRARY_MISSING) return failure('model/no-library', { model })
  if (DAMAGED.test(output)) return failure('model/damaged', { model })
  if (UNKNOWN_KIND.test(output)) return failure('model/unknown-kind', { model })
  const [, given, complaint] = VALUE.exec(output) ?? []
  const parameter = given ? `${given}: ${complaint}` : refusalIn(output)?.parameter
  if (parameter) return failure('model/parameter-refused', { parameter })
  const reason = {
    code: contextSize === undefined ? ('model/exit-of-reader' as const) : ('model/exit' as const),
    values: { model, code: String(exitCode) },
  }
  return output ? failure('model/with-output', { reason, output }) : failure(reason.code, reason.values)
}
