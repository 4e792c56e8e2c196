// The thread that works with one whole design. The build makes a program of its own of this file.

import { parentPort, workerData } from 'node:worker_threads'
import { WORK } from './whole'

const { what, given } = workerData as { what: keyof typeof WORK; given: unknown[] }
parentPort?.postMessage((WORK[what] as (...given: unknown[]) => unknown)(...given))
