// Compares two versions of a file in a thread of its own. For a large design that takes seconds, in which
// the server could answer nobody else.

import { join } from 'node:path'
import { runThread } from '../../common/node/thread'
import type { compare } from './compare'

const MOST_MEMORY = { resourceLimits: { maxOldGenerationSizeMb: 1024 } }

let workerProgram: string | null = null

/** Says in which folder the built programs are. Without one, as in tests, there is no thread. */
export function setCompareWorker(buildFolder: string | null): void {
  workerProgram = buildFolder && join(buildFolder, 'compare-worker.js')
}

/** Answers the changes as a patch, as `compare` does. */
export async function compareApart(fileName: string, oldText: string, newText: string): Promise<string> {
  if (!workerProgram) {
    const { compare } = await import('./compare')
    return compare(fileName, oldText, newText)
  }
  const input: Parameters<typeof compare> = [fileName, oldText, newText]
  return runThread<string>(workerProgram, input, MOST_MEMORY).catch(error => {
    // An empty patch says that there is nothing to show. It must not hide any other failure.
    if (error.code !== 'ERR_WORKER_OUT_OF_MEMORY') throw error
    return ''
  })
}
