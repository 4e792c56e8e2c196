// Has a job done in a thread of its own: the application never stands still for it.

import { join } from 'node:path'
import { Worker } from 'node:worker_threads'
import { record } from '../../../../core/diagnostics'
import { within } from '../../../../core/time-limit'
import type { JOBS, JobName } from './jobs'

const MOST_MS = 30_000
const MAX_MEMORY_MB = 1024

let program: string | null = null

/** The folder of the built main process. Without one, as in tests, there is no thread. */
export function setTraceWorker(build: string | null): void {
  program = build && join(build, 'trace-worker.js')
}

type Job<Name extends JobName> = (typeof JOBS)[Name]

/** Null when it can't be done, or is stopped. */
export async function runLogoJob<Name extends JobName>(
  name: Name,
  input: Parameters<Job<Name>>[0],
  signal?: AbortSignal,
): Promise<ReturnType<Job<Name>> | null> {
  if (signal?.aborted) return null
  if (!program) {
    const job = (await import('./jobs')).JOBS[name] as (one: typeof input) => ReturnType<Job<Name>>
    return job(input)
  }
  const worker = new Worker(program, {
    workerData: { name, input },
    resourceLimits: { maxOldGenerationSizeMb: MAX_MEMORY_MB },
  })
  const end = within(MOST_MS, signal)
  const stop = () => void worker.terminate()
  end.addEventListener('abort', stop)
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
    end.removeEventListener('abort', stop)
  }
}
