// Contents that travel by themselves, and not within JSON: the text and the bytes of artifacts, and files on their way to the
// service. Secrets are taken out of what is uploaded.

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
  const downloaded = await download(path`/artifacts/${artifactId}/content`, headers)
  if (!downloaded.ok) return downloaded
  const { bytes, response } = downloaded.data
  const text = new TextDecoder().decode(bytes)
  const isJson = response.headers.get('content-type')?.includes('application/json')
  const content = (isJson ? wrappedText(text) : null) ?? text
  return ok({ content, etag: response.headers.get('etag') })
}

/** In characters. JSON that is longer takes a while to parse, and is most likely a design, not an envelope. */
const LONG_JSON = 1024 * 1024

/** Some services answer with the text inside their usual envelope, as {"data": "…"}. Null: this is no such answer. */
function wrappedText(json: string): string | null {
  const mayBeEnvelope = json.length <= LONG_JSON || /"data"\s*:\s*"/.test(json.slice(0, 1000))
  return mayBeEnvelope ? textOf(objectIn(json)?.data) : null
}

export async function getBytes(path: string): Promise<Result<Uint8Array>> {
  const downloaded = await download(path)
  return downloaded.ok ? ok(downloaded.data.bytes) : downloaded
}

/**
 * The bytes as they come in, for files that are too large to be held here. When reading them fails, the error's message is
 * for the user.
 */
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

/**
 * Whether the answer is the content that was asked for. A web page is that only when it has a tag or a disposition, which
 * the service gives to what it keeps. Any other page comes from something on the way.
 */
function isContent({ ok, headers }: Response): boolean {
  if (!ok) return false
  const isPage = /^text\/html\b/i.test(headers.get('content-type') ?? '')
  return !isPage || headers.has('etag') || headers.has('content-disposition')
}

/** Uploads a file. Answers the id by which a new artifact, a new version or a message then names it. */
export async function uploadBlob(
  fileName: string,
  contentType: string,
  content: Uint8Array | string,
  { route = '/artifacts/uploads', failure = 'The upload failed', code = 'internal_error' } = {},
): Promise<Result<string>> {
  // In pieces: a large content would be copied several times while everything else stands still.
  const pieces: Blob[] = []
  for await (const piece of redactedInTurns(content)) {
    pieces.push(new Blob([piece as Uint8Array<ArrayBuffer>]))
  }
  const body = new Blob(pieces)
  const file = { fileName, contentType, sizeBytes: body.size }
  const ticket = await call<UploadTicket & { fileId?: string }>('POST', route, file)
  if (!ticket.ok) return ticket

  const { uploadUrl, method = 'PUT', headers = { 'content-type': contentType } } = ticket.data
  // Without a token: the address itself is the permission, and whoever keeps the files needn't learn who we are.
  const answer = await exchange(uploadUrl, { method, headers, body })
  if (!answer.ok) return answer
  const response = answer.data
  if (response.ok) return ok(ticket.data.fileId ?? ticket.data.blobId)
  const reason = await readBody(response, refused => refused.text())
  if (!reason.ok) return reason
  // The upload named no workspace, so its refusal is about none.
  return refusal({ response, workspaceId: null }, reason.data, `${failure} (${response.status}).`, code)
}
