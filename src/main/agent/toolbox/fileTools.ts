/**
 * The seven tools with which an agent works on files. The runtime brings their descriptions and how results are written;
 * where they read, write and run is decided by the workspace behind them: the sandbox, or the real computer.
 */
import { homedir } from 'node:os'
import { basename, relative, resolve } from 'node:path'
import type { AgentRuntime } from '../runtime/loadRuntime.ts'
import { textResult, type AgentTool, type AgentToolResult } from '../tools/agentTool.ts'
import type { Edit } from './exactEdit.ts'
import type { HeavyWork } from './heavyWork.ts'
import { imageTypeOf, type ModelImage } from './images.ts'
import type { FilePlace } from './largeText.ts'
import { assertHoldsText, documentType, noText, readableText, type ReadDocumentText } from './readableText.ts'
import type { TextSearch } from './search.ts'

export interface CommandOptions {
  /** Hears the end of what a running command has written so far. */
  onOutput(text: string): void
  signal?: AbortSignal
  /** In seconds. */
  timeout: number
}

export interface CommandResult {
  /** Shortened, when it is long. */
  output: string
  exitCode: number | null
  /** It was ended because its time was over. */
  timedOut: boolean
}

/** Every path is absolute, as the runtime has resolved it. */
export interface Workspace {
  /** Where relative paths and commands begin. */
  cwd: string
  exists(path: string): Promise<boolean>
  isFolder(path: string): Promise<boolean>
  list(path: string): Promise<string[]>
  read(path: string): Promise<Buffer>
  /** Fails when there is nothing to read. */
  assertReadable(path: string): Promise<void>
  /** Fails before anything is read when the agent may not change the file. */
  assertEditable(path: string): Promise<void>
  write(path: string, bytes: string | Uint8Array, action: 'write' | 'edit'): Promise<void>
  makeFolder(path: string): Promise<void>
  /** Commands begin in the workspace. */
  runCommand(command: string, options: CommandOptions): Promise<CommandResult>
  /** For the agent, of a file that is too large to be edited. */
  wayAroundEdit: string
  /** In seconds, for a command that names no limit of its own: everybody else waits for it. */
  commandLimit: number
  /** Gives absolute paths. */
  find(pattern: string, folder: string, options: { ignore: string[]; limit: number }): Promise<string[]>
  /** The folder on disk that a search may read, and the place in it. Fails for a place outside. */
  placeOf(path: string | undefined): FilePlace
  /** The same for what is only read; nothing for what isn't on the disk. */
  onDisk(path: string): FilePlace | undefined
  dispose?(): void
}

export const FILE_TOOL_NAMES = ['read', 'write', 'edit', 'bash', 'grep', 'find', 'ls'] as const

const SEARCH_LIMIT = 100
/** The runtime's own words promise that '*.ts' finds files at any depth. */
const FIND_PATTERN =
  "Glob pattern for the whole path below the searched folder, e.g. '**/*.ts' for files at any depth; '*.ts' finds only those directly in it."
/** Bytes. */
const LARGE_TEXT = 8 * 1024 * 1024
/** A day. */
const LONGEST_COMMAND = 86_400

export function createFileTools(
  runtime: AgentRuntime,
  workspace: Workspace,
  heavy: HeavyWork,
  readDocumentText: ReadDocumentText,
) {
  const { cwd } = workspace
  const edit = runtime.createEditToolDefinition(cwd)
  const find = runtime.createFindToolDefinition(cwd, {
    operations: {
      exists: workspace.exists,
      // The runtime takes off the folder and one letter more, also where that ends in a slash, as a whole drive does.
      glob: async (pattern, folder, options) =>
        (await workspace.find(pattern, folder, options)).map((path) => `${folder}/${relative(folder, path)}`),
    },
  })
  return [
    readTool(runtime, workspace, heavy, readDocumentText),
    plain(
      runtime.createWriteToolDefinition(cwd, {
        operations: {
          async writeFile(path, text) {
            assertHoldsText(path)
            await workspace.write(path, text, 'write')
          },
          mkdir: workspace.makeFolder,
        },
      }),
    ),
    {
      ...plain(edit),
      execute: (_id: string, { path, edits }: { path: string; edits: Edit[] }, signal?: AbortSignal) =>
        editFile(runtime, workspace, heavy, { path, edits }, signal),
    },
    commandTool(workspace),
    searchTool(workspace, heavy),
    {
      ...plain(find),
      parameters: {
        ...find.parameters,
        properties: { ...find.parameters.properties, pattern: { type: 'string', description: FIND_PATTERN } },
      },
    },
    plain(
      runtime.createLsToolDefinition(cwd, {
        operations: {
          exists: workspace.exists,
          readdir: workspace.list,
          async stat(path) {
            const isFolder = await workspace.isFolder(path)
            return { isDirectory: () => isFolder }
          },
        },
      }),
    ),
  ]
}

/** Without what draws it in a terminal. */
function plain<Tool extends { renderCall?: unknown; renderResult?: unknown }>(tool: Tool) {
  const { renderCall: _call, renderResult: _result, ...rest } = tool
  return rest
}

/** The runtime takes a file as a whole and picks the lines: of a large one it gets only those, each at its place. */
function readTool(runtime: AgentRuntime, workspace: Workspace, heavy: HeavyWork, readDocumentText: ReadDocumentText) {
  const pictures = createPictures(workspace, heavy)

  async function readText(path: string, { offset = 1, limit = runtime.DEFAULT_MAX_LINES + 1 }: ReadRange) {
    const place = workspace.onDisk(path)
    const size = (place && (await heavy.run('glanceAt', place))?.size) ?? 0
    if (!place || size < LARGE_TEXT || documentType(path)) {
      return readableText(await workspace.read(path), path, readDocumentText)
    }
    const range = { from: Math.max(0, offset - 1), count: limit, most: runtime.DEFAULT_MAX_BYTES }
    return Buffer.from((await heavy.run('readLines', { ...place, ...range })) ?? noText(path, size))
  }

  const definitionFor = (range: ReadRange) =>
    plain(
      runtime.createReadToolDefinition(workspace.cwd, {
        autoResizeImages: false,
        operations: {
          async access(path) {
            await workspace.assertReadable(path)
            if (await workspace.isFolder(path)) throw new Error(`${basename(path)} is a folder. List it with ls.`)
          },
          detectImageMimeType: pictures.typeOf,
          readFile: async (path) => (await pictures.read(path)) ?? readText(path, range),
        },
      }),
    )
  return {
    ...definitionFor({}),
    execute: (...[id, input, ...rest]: Parameters<ReturnType<typeof definitionFor>['execute']>) =>
      definitionFor(input).execute(id, input, ...rest),
  }
}

interface ReadRange {
  /** The first line, from 1. */
  offset?: number
  limit?: number
}

/** The runtime's own edit writes the whole file anew, with one kind of line end and other quotation marks. */
async function editFile(
  runtime: AgentRuntime,
  workspace: Workspace,
  heavy: HeavyWork,
  { path, edits }: { path: string; edits: Edit[] },
  signal?: AbortSignal,
): Promise<AgentToolResult> {
  const file = resolveToolPath(path, workspace.cwd)
  return runtime.withFileMutationQueue(file, async () => {
    assertHoldsText(file)
    await workspace.assertEditable(file)
    const place = workspace.placeOf(file)
    const { bytes, ...changes } = await heavy.run(
      'editedFile',
      { ...place, edits, name: path, wayOut: workspace.wayAroundEdit },
      signal,
    )
    await workspace.write(file, bytes, 'edit')
    return textResult(`Successfully replaced ${edits.length} block(s) in ${path}.`, changes)
  })
}

/** In place of the runtime's, which keeps whatever a command writes in a file that grows without an end and stays. */
function commandTool(workspace: Workspace) {
  return {
    name: 'bash',
    label: 'bash',
    description:
      'Execute a bash command in the current working directory. Returns stdout and stderr. Of a long output only the end is returned, and the name of a file with the rest.',
    promptSnippet: 'Execute bash commands (ls, grep, find, etc.)',
    parameters: {
      type: 'object',
      required: ['command'],
      properties: {
        command: { type: 'string', description: 'Bash command to execute' },
        timeout: { type: 'number', description: `Timeout in seconds (optional, default ${workspace.commandLimit})` },
      },
    },
    async execute(
      _id: string,
      { command, timeout = 0 }: { command: string; timeout?: number },
      signal?: AbortSignal,
      onUpdate?: (partial: AgentToolResult) => void,
    ): Promise<AgentToolResult> {
      const limit = timeout > 0 ? Math.min(timeout, LONGEST_COMMAND) : workspace.commandLimit
      const { output, exitCode, timedOut } = await workspace.runCommand(command, {
        onOutput: (text) => onUpdate?.(textResult(text)),
        signal,
        timeout: limit,
      })
      const failure = timedOut ? `Command timed out after ${limit} seconds` : `Command exited with code ${exitCode}`
      if (timedOut || exitCode) throw new Error(output ? `${output}\n\n${failure}` : failure)
      return textResult(output || '(no output)')
    },
  }
}

/** As the runtime resolves the paths of its other tools: models copy them out of prompts, with "@" and odd blanks. */
function resolveToolPath(path: string, cwd: string): string {
  const plain = path.replace(/^@/, '').replace(/[\u00A0\u2000-\u200A\u202F\u205F\u3000]/g, ' ')
  return resolve(cwd, plain === '~' || plain.startsWith('~/') ? homedir() + plain.slice(1) : plain)
}

/** The runtime asks for a file's type first and reads it then; a picture is prepared once. */
function createPictures(workspace: Workspace, heavy: HeavyWork) {
  const prepared = new Map<string, Promise<ModelImage>>()

  async function typeOf(path: string): Promise<string | undefined> {
    const place = workspace.onDisk(path)
    const start = place ? (await heavy.run('glanceAt', place))?.start : undefined
    const mimeType = start && imageTypeOf(Buffer.from(start))
    if (!mimeType) return undefined
    const image = heavy.run('imageForModel', { bytes: await workspace.read(path), mimeType })
    prepared.set(path, image)
    const { bytes: shown, mimeType: type } = await image
    return shown && type
  }

  /** Nothing when the file is none. */
  async function read(path: string): Promise<Buffer | undefined> {
    const image = await prepared.get(path)
    prepared.delete(path)
    if (!image) return undefined
    if (image.bytes) return Buffer.from(image.bytes)
    const note = `[Image omitted: this ${image.mimeType} file could not be decoded, so it cannot be shown to the model. Ask the user to re-save it as a plain PNG or JPEG.]`
    return Buffer.from(note)
  }

  return { typeOf, read }
}

/** In place of the runtime's, which downloads a program for it. */
function searchTool(workspace: Workspace, heavy: HeavyWork): AgentTool {
  const text = (description: string) => ({ type: 'string', description })
  return {
    name: 'grep',
    label: 'grep',
    description:
      'Search file contents for a pattern. Returns matching lines with file paths and line numbers. Searches the workspace only.',
    promptSnippet: 'Search file contents by regex',
    parameters: {
      type: 'object',
      required: ['pattern'],
      properties: {
        pattern: text('Regular expression to search for.'),
        path: text(`File or directory to search. Defaults to ${workspace.cwd}.`),
        glob: text("Only search files matching this glob, e.g. '**/*.ts'."),
        ignoreCase: { type: 'boolean', description: 'Case-insensitive search.' },
        literal: { type: 'boolean', description: 'Treat the pattern as literal text instead of a regex.' },
        limit: { type: 'number', description: `Maximum number of matches (default ${SEARCH_LIMIT}).` },
      },
    },
    async execute(_id, { path, limit = SEARCH_LIMIT, ...wanted }: SearchInput, signal) {
      const search = { ...wanted, ...workspace.placeOf(path), limit }
      const { lines, truncated } = await heavy.run('searchText', search, signal)
      if (truncated) lines.push(`… truncated at ${limit} matches`)
      return textResult(lines.join('\n') || 'No matches found.')
    },
  }
}

type SearchInput = Omit<TextSearch, 'root' | 'path' | 'limit'> & { path?: string; limit?: number }
