// Has versions compared in a thread: for a design that takes seconds, in which nobody else would be answered.

import { join } from 'node:path'
import { runThread } from '../../common/node/thread'
import type { compare } from './compare'

const MOST_MEMORY = { resourceLimits: { maxOldGenerationSizeMb: 1024 } }

let program: string | null = null

/** The folder of the built programs. Without one, as in tests, there is no thread. */
export function setCompareWorker(build: string | null): void {
  program = build && join(build, 'compare-worker.js')
}

/** Nothing, when it takes too much memory. Any other failure is one: nothing would mean that nothing has changed. */
export async function compareApart(...texts: Parameters<typeof compare>): Promise<string> {
  if (!program) return (await import('./compare')).compare(...texts)
  return runThread<string>(program, texts, MOST_MEMORY).catch(error => {
    if (error.code !== 'ERR_WORKER_OUT_OF_MEMORY') throw error
    return ''
  })
}
