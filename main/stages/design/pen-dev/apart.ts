// Does the work with whole designs. With large ones it takes so long that it is done in a thread.

import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { runThread } from '../../../../common/node/thread'
import { DESIGN_WORK } from './whole'

type DesignWork = typeof DESIGN_WORK

/** In bytes or characters. Work with less is over before a thread has begun. */
const THREAD_FROM = 512 * 1024

/** The path of the thread's program. */
let program: string | null = null

/** The folder of the built main process. Without one, as in tests, there is no thread. */
export function setDesignWorker(build: string | null): void {
  program = build && join(build, 'design-worker.js')
}

/**
 * Does one task of `DESIGN_WORK`. Bytes among its inputs can't be used any more afterwards: the thread gets them as its own. Without its program,
 * as when the build was cleared away while the application runs, the work is done here, and only holds up everything else.
 */
export async function workOnDesign<Task extends keyof DesignWork>(
  task: Task,
  ...inputs: Parameters<DesignWork[Task]>
): Promise<ReturnType<DesignWork[Task]>> {
  if (program && sizeOf(inputs) > THREAD_FROM && existsSync(program)) {
    return runThread(program, { task, inputs }, { transferList: bytesIn(inputs).flatMap(ownBuffer) })
  }
  const work = DESIGN_WORK[task] as (...inputs: Parameters<DesignWork[Task]>) => ReturnType<DesignWork[Task]>
  return work(...inputs)
}

/** All bytes within the value, at any depth. */
function bytesIn(value: unknown): Uint8Array[] {
  if (value instanceof Uint8Array) return [value]
  return value && typeof value === 'object' ? Object.values(value).flatMap(bytesIn) : []
}

/** The memory behind the bytes, if they have it to themselves: small buffers may share theirs, and can't give it away. */
const ownBuffer = ({ buffer, byteLength }: Uint8Array): ArrayBuffer[] =>
  buffer instanceof ArrayBuffer && byteLength === buffer.byteLength ? [buffer] : []

function sizeOf(value: unknown): number {
  if (typeof value === 'string') return value.length
  if (value instanceof Uint8Array) return value.byteLength
  if (!value || typeof value !== 'object') return 0
  return Object.values(value).reduce((sum: number, part) => sum + sizeOf(part), 0)
}
