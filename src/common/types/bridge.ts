/**
 * The raw road between the page and the main process, as the desktop shell lays it. The bridge object `hostApi` is
 * built on top of it; nothing else in the window ever sees it.
 */
export interface BridgePort {
  /** Asks the main process; rejects with "Error invoking remote method '<channel>': <failure>". */
  invoke(channel: string, args: unknown[]): Promise<unknown>
  /** Tells the main process something; nothing comes back. */
  send(channel: string, args: unknown[]): void
  /** Calls back with each payload pushed on the channel until the returned function is called. */
  listen(channel: string, callback: (payload: unknown) => void): () => void
  /** The path on disk of a file that the user dropped or picked. */
  getFilePath(file: object): Promise<string>
}

/** Facts that the document finds beside `hostApi` as `envVars`. */
export interface EnvVars extends BuildInfo {
  /** Whether the desktop shell can drag a file out of the window. */
  dragsFiles: boolean
}

export interface BuildInfo {
  /** Stands in the title bar after the product's name. */
  platformTitle?: string
  debugToolsEnabled: boolean
  productVersion: string
  /** Empty for a build from a tree without history; `gitTag` also without a release tag. */
  gitCommit: string
  gitTag: string
  /** Of the person at this computer. Paths below it are shown from there. */
  homeFolder?: string
}
