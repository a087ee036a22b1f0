/** MCP servers, the game library and the hidden web browser. */
import type { ArcadeCatalogEntry, GameLibraryEntry } from '../agent.ts'
import type { McpServerConfig, McpServerInfo, McpStatus, McpToolCallResult, McpToolInfo } from '../mcp.ts'
import { invoke, push, send, withOptions, type IpcMutationResult, type IpcOkWith, type IpcRow } from '../rows.ts'
import type { WebBrowserInteraction, WebBrowserState, WebPageSnapshot, WebSearchResults } from '../webBrowser.ts'

/**
 * Second argument of `games:create`, where it may be left out altogether. As an absent `scaffold`
 * still means a starting page, code that reads it has to compare with false; a plain truth test
 * would treat `{}` like `{ scaffold: false }`.
 */
export interface CreateGameOptions {
  /** Only false leaves the starting page out. */
  scaffold?: boolean
  /**
   * Any string compiles here; the type doesn't tie it to the backend names that chat turns use.
   */
  backend?: string
  startingModel?: string
  initialPrompt?: string
}

/**
 * `startServer` and `stopServer` answer the status to their caller, and `mcp:statusChanged` pushes
 * it with the `serverId`, so a listener must tell servers apart by that id. The `raw: true` on
 * both pushes is read by the type system too: it places them in `RawPushChannelName`.
 * `webBrowser:readPage` and `webBrowser:screenshot` take no arguments and so can't name a page;
 * they depend on what an earlier `navigate` or `interact` left open, and callers that overlap can
 * get each other's page. `games:read` may answer null, which is no failure result.
 */
export const mcpChannels = {
  'mcp:listServers': invoke<[], McpServerInfo[]>(),
  'mcp:startServer': invoke<[serverId: string], McpStatus>(),
  'mcp:stopServer': invoke<[serverId: string], McpStatus>(),
  'mcp:getServerStatus': invoke<[serverId: string], McpStatus>(),
  'mcp:listServerTools': invoke<[serverId: string], McpToolInfo[]>(),
  'mcp:invokeServerTool': invoke<
    [serverId: string, toolName: string, args: Record<string, unknown>],
    McpToolCallResult
  >(),
  'mcp:openConfig': send<[]>(),
  'mcp:openConfigInFolder': send<[]>(),
  'mcp:reloadConfig': invoke<[], McpServerInfo[]>(),
  'mcp:addServer': invoke<[serverId: string, config: McpServerConfig], void>(),
  'mcp:getServerConfig': invoke<[serverId: string], McpServerConfig>(),
  'mcp:updateServer': invoke<[serverId: string, config: McpServerConfig], void>(),
  'mcp:removeServer': invoke<[serverId: string], void>(),
  /** Also of servers that agents start, and of those that end by themselves. */
  'mcp:statusChanged': withOptions(push<{ serverId: string; status: McpStatus }>(), { raw: true }),

  'games:list': invoke<[], GameLibraryEntry[]>(),
  'games:read': invoke<[dir: string], GameLibraryEntry | null>(),
  'games:create': invoke<[name?: string, options?: CreateGameOptions], GameLibraryEntry>(),
  'games:publish': invoke<
    [dir: string, fields: { name?: string; description?: string }],
    IpcOkWith<{ game: GameLibraryEntry }>
  >(),
  'games:openFolder': invoke<[dir?: string], void>(),
  'games:play': invoke<[dir: string], IpcMutationResult>(),
  'games:openArcade': invoke<[], IpcOkWith<{ path: string }>>(),
  'games:arcadeCatalog': invoke<[], ArcadeCatalogEntry[]>(),
  'games:setArcadeShown': invoke<
    [target: { kind: ArcadeCatalogEntry['kind']; id: string; shown: boolean }],
    IpcMutationResult
  >(),

  'webBrowser:navigate': invoke<[url: string], WebPageSnapshot>(),
  'webBrowser:readPage': invoke<[], WebPageSnapshot>(),
  'webBrowser:search': invoke<[query: string, maxResults?: number], WebSearchResults>(),
  'webBrowser:interact': invoke<[interaction: WebBrowserInteraction], WebPageSnapshot>(),
  /** Answers a PNG in base64, without a data URI's head. */
  'webBrowser:screenshot': invoke<[], string>(),
  'webBrowser:show': invoke<[], WebBrowserState>(),
  'webBrowser:hide': invoke<[], WebBrowserState>(),
  'webBrowser:close': invoke<[], WebBrowserState>(),
  'webBrowser:getState': invoke<[], WebBrowserState>(),
  'webBrowser:stateChanged': withOptions(push<WebBrowserState>(), { raw: true }),
} satisfies Record<string, IpcRow>
