// Brings files, or an image of this computer's Docker, onto a host. They are packed and sent piece by piece, so that any size
// fits.

import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { pipeline } from 'node:stream/promises'
import { constants, createGzip } from 'node:zlib'
import type { SshHost } from '../../../common/connections'
import { type Env, OS } from '../../core/platform'
import { redact, stripAnsi, trackChild } from '../../core/process'
import { expectedSsh, findSsh } from './client'
import { sshCommand } from './command'

/** How many characters of the programs' messages are kept. */
const LONGEST_OUTPUT = 4000
/** How long the output of an ssh that has ended may stay open: the programs that it was led through may hold on to it. */
const DRAIN_MS = 500
/** With smaller pieces, gzip would spend its time on waiting for the next one. */
const PIECES = { chunkSize: 2 ** 18, highWaterMark: 2 ** 20 }

interface Piped {
  ok: boolean
  /** How many bytes were sent, after compression. */
  bytes: number
  /** True when the connection failed, and neither of the programs. Where ssh couldn't even be started, this is false. */
  sshFailed: boolean
  /** The end of what both programs have printed as messages. */
  stderr: string
  aborted: boolean
}

interface PipeOptions {
  signal?: AbortSignal
  onProgress?: (bytes: number) => void
  onLine?: (text: string) => void
}

/** Sends images. `saveArgs` are the arguments of `docker`, beginning with "save". Never throws. */
export const pipeImage = (
  host: SshHost,
  docker: string,
  saveArgs: readonly string[],
  env: Env,
  options?: PipeOptions,
): Promise<Piped> => pipeTo(host, { program: docker, args: saveArgs }, 'gunzip | docker load', env, options)

/** Runs a program here, and a command on the host that reads what the program prints, packed with gzip. Never throws. */
export async function pipeTo(
  host: SshHost,
  source: { program: string; args: readonly string[] },
  command: string,
  env: Env,
  { signal, onProgress, onLine }: PipeOptions = {},
): Promise<Piped> {
  let output = ''
  let bytes = 0
  const readOutput = (chunk: Buffer) => {
    const text = redact(stripAnsi(chunk.toString()))
    output = `${output}${text}`.slice(-LONGEST_OUTPUT)
    for (const line of text.split('\n')) {
      if (line.trim()) onLine?.(line.trim())
    }
  }

  const call = sshCommand(host, env)
  const ssh = (await findSsh(env)) ?? expectedSsh(env)
  // Detached, since Ctrl+C in a terminal is for the application alone, and would end these programs too.
  const options = { detached: OS.family !== 'windows', windowsHide: true }
  const sender = trackChild(
    spawn(source.program, source.args, { ...options, env, stdio: ['ignore', 'pipe', 'pipe'] }),
    source.program,
  )
  const receiver = trackChild(spawn(ssh, [...call.args, command], { ...options, env: call.env }), ssh)
  const stop = () => {
    sender.kill('SIGTERM')
    receiver.kill('SIGTERM')
  }
  /** Answers the exit code. When one of the two fails, the other is ended: it would wait for ever on a broken pipe. */
  const untilEnd = async (child: ChildProcess, other: ChildProcess) => {
    const exitCode = await once(child, 'close').then(
      ([code]) => code as number | null,
      (error: Error) => {
        readOutput(Buffer.from(`${error.message}\n`))
        return -1
      },
    )
    if (exitCode !== 0) other.kill('SIGTERM')
    return exitCode
  }
  sender.stderr.on('data', readOutput)
  receiver.stderr.on('data', readOutput)
  receiver.stdout.on('data', readOutput)
  receiver.once('exit', () =>
    setTimeout(() => {
      receiver.stdout.destroy()
      receiver.stderr.destroy()
    }, DRAIN_MS),
  )
  signal?.addEventListener('abort', stop, { once: true })
  if (signal?.aborted) stop()

  const gzip = createGzip({ level: constants.Z_BEST_SPEED, ...PIECES })
  gzip.on('data', (chunk: Buffer) => {
    bytes += chunk.length
    onProgress?.(bytes)
  })
  // A broken pipe shows in the exit codes.
  const piping = pipeline(sender.stdout, gzip, receiver.stdin).catch(() => {})
  const [senderCode, receiverCode] = await Promise.all([
    untilEnd(sender, receiver),
    untilEnd(receiver, sender),
  ])
  await piping
  signal?.removeEventListener('abort', stop)
  const aborted = signal?.aborted === true
  return {
    ok: senderCode === 0 && receiverCode === 0 && !aborted,
    bytes,
    sshFailed: receiverCode === 255,
    stderr: output,
    aborted,
  }
}
