// The contents of artifacts, uploads and attachments. Bytes pass through in a stream, however many they are. A content
// is complete and safe on the disk before any row relies on it, and never changes afterwards. One that no artifact or
// message has taken over in time is removed.

import { createHash, type Hash } from 'node:crypto'
import type { UploadTicket } from '../../main/session/records'
import { type House, hashOf, newId, newSecret, pipelineAddress } from '../house'
import { arriving } from '../http/arriving'
import type { App } from '../http/caller'
import { Refusal } from '../http/refusal'
import { type Bytes, filesOf } from './files'
import type { Tx } from './records'

const MINUTE_MS = 60_000
/** How long an upload address can be used. */
const UPLOAD_ADDRESS_MS = 30 * MINUTE_MS
/** How long a file is kept that nothing has taken over yet. */
const UNCLAIMED_MS = 24 * 60 * MINUTE_MS

interface StoredContent {
  id: string
  checksum: string
  sizeBytes: number
}

/** What is known of a file before its bytes come. */
interface Announced {
  workspaceId: string
  contentType: string
  sizeBytes: number
}

/** Makes an address for an upload. It takes a file of exactly this size, once, from whoever knows the address. */
export async function offerUpload(house: House, file: Announced): Promise<UploadTicket> {
  await removeUnclaimed(house)
  const token = newSecret()
  const id = newId('blob')
  await house.db
    .insertInto('contents')
    .values({
      ...announcedRow(id, file),
      token_hash: hashOf(token),
      expires_at: timeFromNow(house, UPLOAD_ADDRESS_MS),
    })
    .execute()
  return {
    uploadUrl: `${pipelineAddress(house)}/uploads/${token}`,
    method: 'PUT',
    headers: { 'content-type': file.contentType },
    blobId: id,
  }
}

/** Stands before the routes that need a signed-in person: whoever knows the address may upload. */
export function uploadRoute(app: App, house: House): void {
  app.put('/uploads/:token', async c => {
    // The address is used up before the first byte is read, so that a second request with it finds nothing.
    const announced = await house.db
      .updateTable('contents')
      .set({ token_hash: null, expires_at: timeFromNow(house, UNCLAIMED_MS) })
      .where('token_hash', '=', hashOf(c.req.param('token')))
      .where('expires_at', '>', house.now().toISOString())
      .returning(['id', 'size_bytes'])
      .executeTakeFirst()
    if (!announced) throw new Refusal('not_found', 'This upload address has been used or has expired.')

    const { id, size_bytes: size } = announced
    const length = c.req.header('content-length')
    if (length !== undefined && Number(length) !== size) throw wrongSize(size)
    const bytes = arriving(c.req.raw.body)
    const checksum = await writeContent(house, id, size, bytes)
    await house.db.updateTable('contents').set({ checksum }).where('id', '=', id).execute()
    return c.body(null, 204)
  })
}

/** Stores a text as a content of its own, which has to be taken over as an upload has. */
export async function storeText(
  house: House,
  file: Omit<Announced, 'sizeBytes'> & { text: string },
): Promise<StoredContent> {
  const bytes = Buffer.from(file.text)
  const id = newId('blob')
  await house.db
    .insertInto('contents')
    .values({
      ...announcedRow(id, { ...file, sizeBytes: bytes.length }),
      expires_at: timeFromNow(house, UNCLAIMED_MS),
    })
    .execute()
  const checksum = await writeContent(house, id, bytes.length, [bytes])
  await house.db.updateTable('contents').set({ checksum }).where('id', '=', id).execute()
  return { id, checksum, sizeBytes: bytes.length }
}

/**
 * Keeps a content for good. Call it in the transaction that writes which artifact or message it belongs to from now on:
 * it can belong to a single one.
 */
export async function takeOverContent(tx: Tx, workspaceId: string, id: string): Promise<StoredContent> {
  const content = await tx
    .updateTable('contents')
    .set({ expires_at: null })
    .where('id', '=', id)
    .where('workspace_id', '=', workspaceId)
    .where('checksum', 'is not', null)
    .where('expires_at', 'is not', null)
    .returning(['checksum', 'size_bytes'])
    .executeTakeFirst()
  if (!content?.checksum) throw new Refusal('validation_failed', 'The file was not uploaded. Send it again.')
  return { id, checksum: content.checksum, sizeBytes: content.size_bytes }
}

export const readContent = (house: House, id: string): Promise<ReadableStream<Uint8Array>> =>
  filesOf(house).read(house, id)

const timeFromNow = (house: House, ms: number) => new Date(house.now().getTime() + ms).toISOString()
const wrongSize = (expected: number) =>
  new Refusal('validation_failed', `The upload must have exactly the ${expected} bytes that were announced.`)

const announcedRow = (id: string, file: Announced) => ({
  id,
  workspace_id: file.workspaceId,
  content_type: file.contentType,
  size_bytes: file.sizeBytes,
  checksum: null,
  token_hash: null,
})

/** Writes the bytes and answers their checksum. */
async function writeContent(house: House, id: string, size: number, bytes: Bytes): Promise<string> {
  const hash = createHash('sha256')
  await filesOf(house).write(house, id, checkedBytes(size, bytes, hash))
  return hash.digest('hex')
}

/** Passes the bytes on and adds them to the hash. Throws when they are more or fewer than announced. */
async function* checkedBytes(size: number, bytes: Bytes, hash: Hash): AsyncIterable<Uint8Array> {
  let passed = 0
  for await (const chunk of bytes) {
    passed += chunk.length
    if (passed > size) throw wrongSize(size)
    hash.update(chunk)
    yield chunk
  }
  if (passed !== size) throw wrongSize(size)
}

/**
 * Removes a content whose artifact or message is gone. Call it for one after the other: on PostgreSQL the bytes are
 * deleted with the row, and those of many would take longer than a query may.
 */
export async function removeContent(house: House, id: string): Promise<void> {
  await filesOf(house).remove(house, id)
  await house.db.deleteFrom('contents').where('id', '=', id).execute()
}

async function removeUnclaimed(house: House): Promise<void> {
  const expired = await house.db
    .deleteFrom('contents')
    .where('expires_at', '<', house.now().toISOString())
    .returning('id')
    .execute()
  for (const { id } of expired) await filesOf(house).remove(house, id)
}
