import { spawnSync } from 'node:child_process'

/** The integrity levels that only an elevated process has: "high" and "system". */
const ELEVATED = /S-1-16-(12288|16384)/

/** Whether Windows runs this process with administrator's rights, which everything that it starts would have, too. */
export function isAdministrator(platform: NodeJS.Platform = process.platform, listGroups = listOwnGroups): boolean {
  return platform === 'win32' && ELEVATED.test(listGroups())
}

function listOwnGroups(): string {
  // By its full path: a terminal of Git finds a program of that name that knows no groups.
  const whoami = `${process.env.SystemRoot}\\System32\\whoami.exe`
  return spawnSync(whoami, ['/groups'], { encoding: 'utf8', windowsHide: true }).stdout ?? ''
}
