/**
 * The door to every npm command: `node scripts/run.mjs start`. In words that any Node.js understands, as several systems
 * bring one of long ago.
 */
if (Number(process.versions.node.split('.')[0]) < 16) {
  console.error(`Zembrix needs Node.js 20.19, 22.12 or later, and this is ${process.version}.`)
  process.exit(1)
}
import('./command.mjs')
