// The program of the thread that `runLogoJob` starts: it does one job and ends. The build makes a file of its own of it.

import { parentPort, workerData } from 'node:worker_threads'
import { JOBS, type JobName } from './jobs'

const { name, input } = workerData as { name: JobName; input: never }
parentPort?.postMessage(JOBS[name](input))
