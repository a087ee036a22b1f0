import { cpSync } from 'node:fs'

/**
 * With everything below it. Without a filter, Node.js leaves the work to code that misreads letters such as "ö" in the paths
 * of Windows: the copy lands elsewhere, or the whole process ends.
 */
export function copySync(source: string, target: string): void {
  cpSync(source, target, { recursive: true, filter: () => true })
}
