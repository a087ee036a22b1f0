/** Tells when the computer shuts down or the user's Windows session ends, before the system closes the windows. */
import { spawn } from 'node:child_process'

interface Watcher {
  program: string
  args: string[]
  /** What the program prints when it happens. */
  sign: RegExp
}

// Both watchers end when their input does, so they end with this process also when it is killed.
const WINDOWS_SCRIPT = `
$end = [Console]::OpenStandardInput().ReadAsync((New-Object byte[] 1), 0, 1)
Register-ObjectEvent ([Microsoft.Win32.SystemEvents]) SessionEnding -Action { [Console]::Out.WriteLine('session-ending') } | Out-Null
while (-not $end.IsCompleted) { Wait-Event -Timeout 10 }`

const LINUX_SCRIPT = `
dbus-monitor --system "type='signal',interface='org.freedesktop.login1.Manager',member='PrepareForShutdown'" &
read -r end
kill $!
wait`

function shutdownWatcher(platform: NodeJS.Platform): Watcher {
  return platform === 'win32'
    ? // Without "-MTA" the event would wait for a message loop, which a script doesn't have.
      { program: 'powershell.exe', args: ['-NoProfile', '-MTA', '-Command', WINDOWS_SCRIPT], sign: /session-ending/ }
    : // The same signal with "false" tells that a shutdown was called off.
      { program: 'sh', args: ['-c', LINUX_SCRIPT], sign: /PrepareForShutdown\s+boolean true/ }
}

/** Where nobody can tell, the listener is never called. The returned function ends the watching. */
export function onSystemShutdown(listener: () => void): () => void {
  const { program, args, sign } = shutdownWatcher(process.platform)
  const child = spawn(program, args, { stdio: ['pipe', 'pipe', 'ignore'], windowsHide: true })
  let text = ''
  child.on('error', () => {})
  child.stdout.setEncoding('utf8').on('data', (part: string) => {
    text += part
    if (!sign.test(text)) return
    text = ''
    listener()
  })
  return () => child.stdin.end()
}
