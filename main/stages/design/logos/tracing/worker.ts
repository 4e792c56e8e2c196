// The thread that does one job. The build makes a program of its own of this file.

import { parentPort, workerData } from 'node:worker_threads'
import { JOBS, type JobName } from './jobs'

const { name, input } = workerData as { name: JobName; input: never }
parentPort?.postMessage(JOBS[name](input))
