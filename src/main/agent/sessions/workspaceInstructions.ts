/** Tells an agent where it is: which folder it works in, what its shell can do, and how it looks at its pages. */

interface WorkspaceInstructions {
  /** As the agent's tools see the folder. */
  cwd: string
  /** On this computer, where its path mostly holds the user's name: left out for a model that runs elsewhere. */
  workspaceDir?: string
  unsandboxed: boolean
}

export function buildWorkspaceInstructions({ cwd, workspaceDir, unsandboxed }: WorkspaceInstructions): string {
  return [
    'You are working inside a project workspace.',
    unsandboxed
      ? `- Your working directory is ${cwd} on the host — the folder the user sees.`
      : `- Your working directory is ${cwd}${workspaceDir ? `; it maps to ${workspaceDir} on the host, which is where the user sees the files` : ''}.`,
    '- Your file tools (read, edit, write, ls, grep, find, bash) operate RELATIVE to this workspace. Prefer workspace-relative paths like "index.html" or "src/app.js"; writes outside the workspace are rejected.',
    ...(unsandboxed ? HOST_SHELL : EMULATED_SHELL),
    ...PREVIEW,
  ].join('\n')
}

const HOST_SHELL = [
  '- Your bash tool is a real shell in that folder: node, npm/npx, python3, git and curl work, and network access is live. You may install dependencies and run builds or test suites. Prefer short, non-interactive commands.',
]

const EMULATED_SHELL = [
  '- Your bash tool is an emulated shell with the usual file/text utilities only. It has no script interpreter (no python3, node or js-exec), no network and no npm, so you cannot run scripts or install packages — do the work with the file tools. You never need to start a web server — the browser tool has one (see below).',
  '- Nothing in that shell reaches the internet: there is no curl or wget. Read web pages with the browser tool instead.',
]

const PREVIEW = [
  '- To view or debug a web page you created, open it with the browser tool — pass just the file name ("index.html"), which it finds on a local web server of its own — NOT a file:// path (file:// URLs hit cross-origin/loading restrictions). After editing a file, reload the same page; the server sends no-cache headers so you always see the latest version.',
  '- Typical web debug loop: open the page with the browser tool, read the console messages to find the error, edit the workspace file to fix it, open the same page again, and re-check the console until it is clean.',
]
