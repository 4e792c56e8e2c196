// Has long work on a logo done in a thread of its own, so that the application never stands still for it.

import { join } from 'node:path'
import { Worker } from 'node:worker_threads'
import { record } from '../../../../core/diagnostics'
import { within } from '../../../../core/time-limit'
import type { JOBS, JobName } from './jobs'

const MOST_MS = 30_000
const MAX_MEMORY_MB = 1024

/** The path of the thread's program. */
let program: string | null = null

/** The folder of the built main process. Without one, as in tests, there is no thread. */
export function setTraceWorker(build: string | null): void {
  program = build && join(build, 'trace-worker.js')
}

type Job<Name extends JobName> = (typeof JOBS)[Name]

/** Null: the work can't be done, takes too long, or was stopped. */
export async function runLogoJob<Name extends JobName>(
  name: Name,
  input: Parameters<Job<Name>>[0],
  signal?: AbortSignal,
): Promise<ReturnType<Job<Name>> | null> {
  if (signal?.aborted) return null
  if (!program) {
    const { JOBS } = await import('./jobs')
    const job = JOBS[name] as (input: Parameters<Job<Name>>[0]) => ReturnType<Job<Name>>
    return job(input)
  }

  const worker = new Worker(program, {
    workerData: { name, input },
    resourceLimits: { maxOldGenerationSizeMb: MAX_MEMORY_MB },
  })
  const limitedSignal = within(MOST_MS, signal)
  const stop = () => void worker.terminate()
  limitedSignal.addEventListener('abort', stop)
  try {
    return await new Promise(resolve => {
      worker.once('message', resolve)
      worker.once('exit', () => resolve(null))
      worker.once('error', ({ message }) => {
        record({ level: 'warn', kind: 'uncaught', message: `Work on a logo failed: ${message}` })
        resolve(null)
      })
    })
  } finally {
    limitedSignal.removeEventListener('abort', stop)
  }
}
