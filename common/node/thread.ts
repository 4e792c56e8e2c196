// Runs heavy work in a thread of its own, so that nobody else waits for it.

import { type ResourceLimits, type TransferListItem, Worker } from 'node:worker_threads'

interface ThreadOptions {
  resourceLimits?: ResourceLimits
  /** What the thread gets as its own, in place of a copy. */
  transferList?: TransferListItem[]
}

/** The first that the program posts. Rejects when it fails, runs out of memory, or ends without a word. */
export const runThread = <T>(program: string, work: unknown, options: ThreadOptions = {}): Promise<T> =>
  new Promise((resolve, reject) => {
    const worker = new Worker(program, { workerData: work, ...options })
    worker.once('message', resolve)
    worker.once('error', reject)
    worker.once('exit', () => reject(new Error('The thread has ended without an answer.')))
  })
