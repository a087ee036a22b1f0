/** How a Python of the system may be called. On Windows its installer puts only the launcher on the search path. */
export function pythonCommands(platform = process.platform): [string, ...string[]][] {
  return platform === 'win32' ? [['py', '-3'], ['python']] : [['python3'], ['python']]
}
