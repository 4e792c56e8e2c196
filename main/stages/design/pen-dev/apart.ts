// Does the work with whole designs in a thread, once they are large enough for anybody to notice.

import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { runThread } from '../../../../common/node/thread'
import { WORK } from './whole'

type Work = typeof WORK

/** Less is done before a thread has begun. */
const LARGE = 512 * 1024

let program: string | null = null

/** The folder of the built main process. Without one, as in tests, there is no thread. */
export function setDesignWorker(build: string | null): void {
  program = build && join(build, 'design-worker.js')
}

/** Bytes are given away by it. A build that was cleared away under the running application only makes it slower. */
export async function apart<W extends keyof Work>(
  what: W,
  ...given: Parameters<Work[W]>
): Promise<ReturnType<Work[W]>> {
  if (program && sizeOf(given) > LARGE && existsSync(program)) {
    return runThread(program, { what, given }, { transferList: bytesIn(given).flatMap(ownOf) })
  }
  return (WORK[what] as (...given: Parameters<Work[W]>) => ReturnType<Work[W]>)(...given)
}

function bytesIn(value: unknown): Uint8Array[] {
  if (value instanceof Uint8Array) return [value]
  return value && typeof value === 'object' ? Object.values(value).flatMap(bytesIn) : []
}

/** Small ones may share theirs with others. */
const ownOf = ({ buffer, byteLength }: Uint8Array): ArrayBuffer[] =>
  buffer instanceof ArrayBuffer && byteLength === buffer.byteLength ? [buffer] : []

function sizeOf(value: unknown): number {
  if (typeof value === 'string') return value.length
  if (value instanceof Uint8Array) return value.byteLength
  return value && typeof value === 'object'
    ? Object.values(value).reduce((sum: number, each) => sum + sizeOf(each), 0)
    : 0
}
