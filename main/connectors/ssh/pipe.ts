// Brings files, or an image of this computer's Docker, onto a host: packed, and as they come, so that any size fits.

import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { pipeline } from 'node:stream/promises'
import { constants, createGzip } from 'node:zlib'
import type { SshHost } from '../../../common/connections'
import { type Env, OS } from '../../core/platform'
import { redact, stripAnsi, trackChild } from '../../core/process'
import { expectedSsh, findSsh } from './client'
import { sshCommand } from './command'

const KEPT = 4000
/** How long the output of an ssh that has ended may stay open, which the programs that it was led through hold on to. */
const DRAIN_MS = 500
/** In small pieces, gzip would spend its time on waiting for the next one. */
const PIECES = { chunkSize: 2 ** 18, highWaterMark: 2 ** 20 }

interface Piped {
  ok: boolean
  /** How many bytes were sent, after compression. */
  bytes: number
  /** True when ssh itself failed, and neither of the programs. */
  sshFailed: boolean
  /** The end of what both programs said. */
  stderr: string
  aborted: boolean
}

interface PipeOptions {
  signal?: AbortSignal
  onProgress?: (bytes: number) => void
  onLine?: (text: string) => void
}

/** `saveArgs` are those of `docker save`. Never throws. */
export const pipeImage = (
  host: SshHost,
  docker: string,
  saveArgs: readonly string[],
  env: Env,
  options?: PipeOptions,
): Promise<Piped> => pipeTo(host, { program: docker, args: saveArgs }, 'gunzip | docker load', env, options)

/** What the program here prints is packed on its way; the command there reads it. Never throws. */
export async function pipeTo(
  host: SshHost,
  from: { program: string; args: readonly string[] },
  command: string,
  env: Env,
  { signal, onProgress, onLine }: PipeOptions = {},
): Promise<Piped> {
  let said = ''
  let bytes = 0
  const hear = (chunk: Buffer) => {
    const text = redact(stripAnsi(chunk.toString()))
    said = `${said}${text}`.slice(-KEPT)
    for (const line of text.split('\n')) {
      if (line.trim()) onLine?.(line.trim())
    }
  }
  const call = sshCommand(host, env)
  const program = (await findSsh(env)) ?? expectedSsh(env)
  // Ctrl+C in a terminal is for the application, as with every other program.
  const options = { detached: OS.family !== 'windows', windowsHide: true }
  const save = trackChild(
    spawn(from.program, from.args, { ...options, env, stdio: ['ignore', 'pipe', 'pipe'] }),
    from.program,
  )
  const load = trackChild(spawn(program, [...call.args, command], { ...options, env: call.env }), program)
  const stop = () => {
    save.kill('SIGTERM')
    load.kill('SIGTERM')
  }
  const end = async (child: typeof save | typeof load, other: typeof save | typeof load) => {
    const code = await once(child, 'close').then(
      ([code]) => code as number | null,
      (error: Error) => {
        hear(Buffer.from(`${error.message}\n`))
        return -1
      },
    )
    // Neither may wait for the other on a broken pipe.
    if (code !== 0) other.kill('SIGTERM')
    return code
  }
  save.stderr.on('data', hear)
  load.stderr.on('data', hear)
  load.stdout.on('data', hear)
  load.once('exit', () =>
    setTimeout(() => {
      load.stdout.destroy()
      load.stderr.destroy()
    }, DRAIN_MS),
  )
  signal?.addEventListener('abort', stop, { once: true })
  if (signal?.aborted) stop()
  const gzip = createGzip({ level: constants.Z_BEST_SPEED, ...PIECES })
  gzip.on('data', (chunk: Buffer) => {
    bytes += chunk.length
    onProgress?.(bytes)
  })
  const sent = pipeline(save.stdout, gzip, load.stdin).catch(() => {})
  const [saved, loaded] = await Promise.all([end(save, load), end(load, save)])
  await sent
  signal?.removeEventListener('abort', stop)
  const aborted = signal?.aborted === true
  return {
    ok: saved === 0 && loaded === 0 && !aborted,
    bytes,
    sshFailed: loaded === 255,
    stderr: said,
    aborted,
  }
}
