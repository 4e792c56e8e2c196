// Contents that come and go as they are: the text and the bytes of artifacts, and files on their way to the service.

import { objectIn, textOf } from '../../../common/json'
import { redactedInTurns } from '../../core/process'
import { ok, type Result } from '../../core/result'
import type { UploadTicket } from '../records'
import { call, exchange, path, readBody, refusal, request } from './client'

export interface TaggedContent {
  content: string
  /** Sent back with a new version, it keeps this one from replacing somebody else's. */
  etag: string | null
}

export async function getArtifactContentTagged(artifactId: string): Promise<Result<TaggedContent>> {
  const headers = { accept: 'text/markdown, text/plain;q=0.9, application/json;q=0.5' }
  const read = await download(path`/artifacts/${artifactId}/content`, headers)
  if (!read.ok) return read
  const { bytes, response } = read.data
  const text = new TextDecoder().decode(bytes)
  const isJson = response.headers.get('content-type')?.includes('application/json')
  const content = (isJson ? wrappedText(text) : null) ?? text
  return ok({ content, etag: response.headers.get('etag') })
}

/** To parse a longer one takes a while, and it is most likely a design. */
const LONG = 1024 * 1024

/** A service may answer with the text inside its usual envelope. */
function wrappedText(json: string): string | null {
  if (json.length > LONG && !/"data"\s*:\s*"/.test(json.slice(0, 1000))) return null
  return textOf(objectIn(json)?.data)
}

export async function getBytes(path: string): Promise<Result<Uint8Array>> {
  const read = await download(path)
  return read.ok ? ok(read.data.bytes) : read
}

/** The bytes as they come in, for files that needn't be held here. Reading them fails in words for the user. */
export async function streamBytes(path: string): Promise<Result<AsyncIterable<Uint8Array>>> {
  const reply = await request('GET', path)
  if (!reply.ok) return reply
  const { response } = reply.data
  if (isContent(response)) return ok(piecesOf(response))
  const reason = await readBody(response, response => response.text())
  return reason.ok ? refusal(reply.data, reason.data) : reason
}

async function* piecesOf(response: Response): AsyncGenerator<Uint8Array> {
  const reader = response.body?.getReader()
  try {
    while (reader) {
      const piece = await readBody(response, () => reader.read())
      if (!piece.ok) throw new Error(piece.error.message)
      if (piece.data.done) return
      yield piece.data.value
    }
  } finally {
    await reader?.cancel().catch(() => {})
  }
}

async function download(path: string, headers?: Record<string, string>) {
  const reply = await request('GET', path, { headers })
  if (!reply.ok) return reply
  const { response } = reply.data
  const body = await readBody(response, async () => new Uint8Array(await response.arrayBuffer()))
  if (!body.ok) return body
  if (!isContent(response)) return refusal(reply.data, new TextDecoder().decode(body.data))
  return ok({ bytes: body.data, response })
}

/** A web page that the service keeps has a tag or a disposition. Any other comes from something on the way. */
const isContent = ({ ok, headers }: Response): boolean =>
  ok &&
  (headers.has('etag') ||
    headers.has('content-disposition') ||
    !/^text\/html\b/i.test(headers.get('content-type') ?? ''))

/** Gives the id by which a new artifact or version names the uploaded file, or whatever else the route is for. */
export async function uploadBlob(
  fileName: string,
  contentType: string,
  content: Uint8Array | string,
  { route = '/artifacts/uploads', failure = 'The upload failed', code = 'internal_error' } = {},
): Promise<Result<string>> {
  // Whole, it would be copied several times while everything else stands still.
  const pieces: Blob[] = []
  for await (const piece of redactedInTurns(content)) {
    pieces.push(new Blob([piece as Uint8Array<ArrayBuffer>]))
  }
  const body = new Blob(pieces)
  const asked = { fileName, contentType, sizeBytes: body.size }
  const ticket = await call<UploadTicket & { fileId?: string }>('POST', route, asked)
  if (!ticket.ok) return ticket
  const { uploadUrl, method = 'PUT', headers = { 'content-type': contentType } } = ticket.data
  // The address authorises itself: whoever keeps the files learns nothing of who we are.
  const sent = await exchange(uploadUrl, { method, headers, body })
  if (!sent.ok) return sent
  if (sent.data.ok) return ok(ticket.data.fileId ?? ticket.data.blobId)
  const reason = await readBody(sent.data, response => response.text())
  const reply = { response: sent.data, workspaceId: null }
  return reason.ok ? refusal(reply, reason.data, `${failure} (${sent.data.status}).`, code) : reason
}
