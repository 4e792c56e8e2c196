// The thread that compares two versions. The build makes a program of its own of this file.

import { parentPort, workerData } from 'node:worker_threads'
import { compare } from './compare'

parentPort?.postMessage(compare(...(workerData as Parameters<typeof compare>)))
