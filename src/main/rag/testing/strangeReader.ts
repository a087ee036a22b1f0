/** A reader's thread that meets the documents nobody wants to meet, by their names. */
import { parentPort, workerData } from 'node:worker_threads'

switch (workerData.filename) {
  case 'endless':
    for (;;);
  case 'greedy': {
    const memory = Buffer.alloc(300 * 1024 ** 2, 1)
    while (memory[0]);
    break
  }
  case 'crash':
    process.exit(1)
  default:
    parentPort?.postMessage({ document: { splitDB: [], hash: workerData.filename } })
}
