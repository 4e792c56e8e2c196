// The thread that compares two versions of a file. The build makes a separate program of this
// file, which compare-apart.ts starts.

import { parentPort, workerData } from 'node:worker_threads'
import { compare } from './compare'

parentPort?.postMessage(compare(...(workerData as Parameters<typeof compare>)))
