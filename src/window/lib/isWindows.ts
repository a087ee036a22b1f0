/** Whether the application runs on Windows. */
export function isWindows(): boolean {
  return navigator.userAgent.includes('Windows')
}
