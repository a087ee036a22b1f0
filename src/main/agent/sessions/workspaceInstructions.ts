/** Tells an agent where it is: which folder it works in, what its shell can do, and where its pages are served. */

export interface WorkspaceInstructions {
  /** As the agent's tools see the folder. */
  cwd: string
  workspaceDir: string
  /** Of the server that shows the workspace's pages, while there is one. */
  baseUrl?: string
  unsandboxed: boolean
}

export function buildWorkspaceInstructions({ cwd, workspaceDir, baseUrl, unsandboxed }: WorkspaceInstructions): string {
  const place = unsandboxed
    ? [
        `You work in the folder ${workspaceDir}. Your file tools write only there, and every command starts there.`,
        'Your shell is the real shell of this computer, with `node`, `npm`, `python3`, `git`, `curl` and live network access as far as they are installed.',
      ]
    : [
        `Your working directory is ${cwd}. It is the user's folder ${workspaceDir}; call it by that name when you tell the user where something is.`,
        'The file tools work relative to it, and writing anywhere else is refused.',
        'Your shell is emulated: it has text and file utilities only. There is no script interpreter (`python3`, `node`), no package manager, no network, no `curl` or `wget`. What you write outside the folder is lost.',
      ]
  const pages = baseUrl
    ? [
        `A static web server already shows the folder at ${baseUrl}. Don't start another one; a page is previewed and debugged through that address.`,
      ]
    : []
  return ['# Workspace', ...place, ...pages].join('\n')
}
