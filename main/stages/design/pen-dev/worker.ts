// The program of the thread that `workOnDesign` starts: it does one task and ends. The build makes a file of its own of it.

import { parentPort, workerData } from 'node:worker_threads'
import { DESIGN_WORK } from './whole'

const { task, inputs } = workerData as { task: keyof typeof DESIGN_WORK; inputs: unknown[] }
const work = DESIGN_WORK[task] as (...inputs: unknown[]) => unknown
parentPort?.postMessage(work(...inputs))
