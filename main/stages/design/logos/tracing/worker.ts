// The thread that traces one picture. The build makes a program of its own of this file.

import { parentPort, workerData } from 'node:worker_threads'
import { traceJob } from './outlines'

parentPort?.postMessage(traceJob(workerData))
