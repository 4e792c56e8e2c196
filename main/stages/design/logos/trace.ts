// Turns pictures of marks and logos into outlines, in a thread of its own: the application never stands still for it.

import { join } from 'node:path'
import { Worker } from 'node:worker_threads'
import { record } from '../../../core/diagnostics'
import { within } from '../../../core/time-limit'
import { looksLike } from './tracing/compare'
import { decode, decodeLogo, drawn } from './tracing/decode'
import type { TracedMark, TraceJob, traceJob } from './tracing/outlines'

export type { TracedMark } from './tracing/outlines'

type Traced = ReturnType<typeof traceJob>

const TRACE_MS = 30_000
const MAX_MEMORY_MB = 1024

let program: string | null = null

/** The folder of the built main process. Without one, as in tests, there is no thread. */
export function setTraceWorker(build: string | null): void {
  program = build && join(build, 'trace-worker.js')
}

/** Null when no clear mark can be seen. Rejects with the signal's reason. */
export async function traceMark(
  png: Uint8Array,
  markColors: readonly string[],
  signal?: AbortSignal,
): Promise<TracedMark | null> {
  const picture = await decode(png)
  const traced = picture && (await trace({ ...picture, colors: markColors, ground: null }, signal))
  signal?.throwIfAborted()
  return traced?.mark ?? null
}

export interface TracedLogo {
  svg: string
  colors: string[]
}

/** A logo that people have as a picture only. "differs": as shapes in plain colors it would be another one. */
export async function vectorize(bytes: Uint8Array, onDark = false): Promise<TracedLogo | 'differs' | null> {
  const picture = await decodeLogo(bytes, onDark)
  const traced = picture && (await trace({ ...picture, colors: null }))
  if (!traced) return null
  const { width, height, layers, frame } = traced.mark
  // Without the thin line, light shines through where two colors meet.
  const paths = layers.map(
    ({ hex, d }) =>
      `<path fill="${hex}" stroke="${hex}" stroke-width="0.25" stroke-linejoin="round" d="${d}"/>`,
  )
  const svg = (viewBox: string, size = '') =>
    `<svg xmlns="http://www.w3.org/2000/svg" viewBox="${viewBox}"${size}>${paths.join('')}</svg>\n`
  const inPlace = svg(frame.join(' '), ` width="${picture.width}" height="${picture.height}"`)
  if (!looksLike(await drawn(inPlace, picture), picture)) return 'differs'
  return { svg: svg(`0 0 ${width} ${height}`), colors: [...traced.colors] }
}

async function trace(job: TraceJob, signal?: AbortSignal): Promise<Traced> {
  if (signal?.aborted) return null
  if (!program) return (await import('./tracing/outlines')).traceJob(job)
  const worker = new Worker(program, {
    workerData: job,
    resourceLimits: { maxOldGenerationSizeMb: MAX_MEMORY_MB },
  })
  const end = within(TRACE_MS, signal)
  const stop = () => void worker.terminate()
  end.addEventListener('abort', stop)
  try {
    return await new Promise(resolve => {
      worker.once('message', resolve)
      worker.once('exit', () => resolve(null))
      worker.once('error', ({ message }) => {
        record({ level: 'warn', kind: 'uncaught', message: `Tracing a picture failed: ${message}` })
        resolve(null)
      })
    })
  } finally {
    end.removeEventListener('abort', stop)
  }
}
