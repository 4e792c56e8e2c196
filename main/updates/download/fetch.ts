// Downloads an installer in one attempt. Its checksums are computed
// while it arrives, and the file is removed when anything is wrong.

import { createHash } from 'node:crypto'
import { mkdir, open, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { cancelled, UpdateFailure } from '../failures'
import { declaredSize, statusFailure, thrownFailure, type UpdateTransport } from '../http'
import type { ReleaseArtifact } from '../releases'

interface FetchOptions {
  artifact: Pick<ReleaseArtifact, 'url' | 'fileName' | 'size' | 'sha512'>
  folder: string
  /** So long the server has to begin its answer. */
  startTimeoutMs: number
  /** The download fails when nothing arrives for so long. */
  stallMs: number
  maxBytes: number
  allowUrl(address: string): boolean
  signal: AbortSignal
  headers: Record<string, string>
  onProgress(received: number, total: number | null): void
}

interface FetchedInstaller {
  /** Where the installer lies, with ".part" after its name until it is verified. */
  partPath: string
  size: number
  sha256: string
  sha512: string | null
}

const seconds = (ms: number) => Math.round(ms / 1000)

export async function fetchArtifact(
  options: FetchOptions,
  http: Pick<UpdateTransport, 'fetch'>,
): Promise<FetchedInstaller> {
  const { artifact, folder, startTimeoutMs, stallMs, signal } = options
  const partPath = join(folder, `${artifact.fileName}.part`)
  // Ends the request when the user cancels, or when it takes too long.
  const request = new AbortController()
  const cancel = () => request.abort(cancelled())
  if (signal.aborted) cancel()
  else signal.addEventListener('abort', cancel, { once: true })

  let timer: NodeJS.Timeout | undefined
  const endAfter = (ms: number, message: string) => {
    clearTimeout(timer)
    timer = setTimeout(() => request.abort(new UpdateFailure('timeout', message)), ms)
  }
  const noteArrival = () =>
    endAfter(stallMs, `The download stalled: nothing arrived for ${seconds(stallMs)} s.`)

  try {
    endAfter(startTimeoutMs, `The download didn't start within ${seconds(startTimeoutMs)} s.`)
    const { headers } = options
    const response = await http.fetch(artifact.url, { headers, redirect: 'follow', signal: request.signal })
    return await receive(response, options, partPath, noteArrival, request.signal)
  } catch (thrown) {
    await rm(partPath, { force: true }).catch(() => {})
    if (isFileError(thrown) && !request.signal.aborted) {
      const reason = thrown.code === 'ENOSPC' ? 'the disk is full.' : thrown.message
      const message = `Couldn't save the installer: ${reason}`
      throw new UpdateFailure('storage', message, { retryable: false, cause: thrown })
    }
    throw thrownFailure(thrown, request.signal)
  } finally {
    clearTimeout(timer)
    signal.removeEventListener('abort', cancel)
  }
}

/** Writes the installer to the disk. Calls `noteArrival` whenever something has arrived. */
async function receive(
  response: Response,
  options: FetchOptions,
  partPath: string,
  noteArrival: () => void,
  signal: AbortSignal,
): Promise<FetchedInstaller> {
  const { artifact, folder, onProgress } = options
  const { total, limit } = await checkResponse(response, options)
  await mkdir(folder, { recursive: true, mode: 0o700 })
  const file = await open(partPath, 'w', 0o600)
  try {
    const sha256 = createHash('sha256')
    const sha512 = artifact.sha512 === null ? null : createHash('sha512')

    let size = 0
    onProgress(0, total)
    noteArrival()

    for await (const chunk of response.body!) {
      signal.throwIfAborted()
      size += chunk.length
      if (size > limit) {
        throw new UpdateFailure('size_mismatch', `The installer is larger than ${limit} bytes.`)
      }
      sha256.update(chunk)
      sha512?.update(chunk)
      await file.writeFile(chunk)
      onProgress(size, total)
      noteArrival()
    }

    signal.throwIfAborted()
    await file.sync()
    return { partPath, size, sha256: sha256.digest('hex'), sha512: sha512?.digest('hex') ?? null }
  } finally {
    await file.close().catch(() => {})
  }
}

/**
 * How many bytes will come (null: unknown), and how many are read
 * at most. Fails when the answer isn't what the release promised.
 */
async function checkResponse(
  response: Response,
  options: FetchOptions,
): Promise<{ total: number | null; limit: number }> {
  const problem = whyRefused(response, options)
  if (problem) {
    await response.body?.cancel().catch(() => {})
    throw problem
  }
  const { artifact, maxBytes } = options
  const total = artifact.size ?? declaredSize(response)
  return { total, limit: Math.min(total ?? maxBytes, maxBytes) }
}

function whyRefused(
  response: Response,
  { artifact, maxBytes, allowUrl }: FetchOptions,
): UpdateFailure | null {
  if (!response.ok) return statusFailure(response, artifact.url)
  if (response.url && !allowUrl(response.url)) {
    const message = `The installer was redirected to ${response.url}, which isn't allowed (https only).`
    return new UpdateFailure('invalid_response', message)
  }
  const declared = declaredSize(response)
  if (artifact.size !== null && declared !== null && declared !== artifact.size) {
    const message = `The server sends ${declared} bytes; the release says ${artifact.size}.`
    return new UpdateFailure('size_mismatch', message)
  }
  const total = artifact.size ?? declared
  if (total !== null && total > maxBytes) {
    const message = `The installer is ${total} bytes, more than the ${maxBytes} allowed.`
    return new UpdateFailure('size_mismatch', message)
  }
  if (!response.body) return new UpdateFailure('invalid_response', 'The installer download has no body.')
  return null
}

/** Whether the disk has failed, and not the network. Errors of writing to an open file have no path. */
const isFileError = (thrown: unknown): thrown is NodeJS.ErrnoException =>
  thrown instanceof Error &&
  'syscall' in thrown &&
  ('path' in thrown || thrown.syscall === 'write' || thrown.syscall === 'fsync')
