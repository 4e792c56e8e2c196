// Where the bytes of uploaded files lie: in the installation's folder, or in pieces in the PostgreSQL database, which
// is all that several servers share. Each file needs an id that no other has.

import { mkdir, open, readdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { Readable } from 'node:stream'
import type { ReadableStream as NodeStream } from 'node:stream/web'
import { move } from '../../common/node/move.mjs'
import type { House } from '../house'
import { engineOf } from './database'
import type { Db } from './records'

export type Bytes = AsyncIterable<Uint8Array> | Iterable<Uint8Array>

interface Files {
  /** Once this has returned, the file is complete and safe on the disk. When it fails, nothing of the file is left. */
  write(house: House, id: string, bytes: Bytes): Promise<void>
  read(house: House, id: string): Promise<ReadableStream<Uint8Array>>
  remove(house: House, id: string): Promise<void>
}

export const filesOf = (house: House): Files => (engineOf(house.db) === 'postgres' ? inDatabase : inFolder)

const folderOf = (house: House) => join(house.folder, 'contents')

const inFolder: Files = {
  async write(house, id, bytes) {
    const folder = folderOf(house)
    await mkdir(folder, { recursive: true, mode: 0o700 })
    const unfinished = join(folder, `${id}.part`)
    const file = await open(unfinished, 'wx', 0o600)
    try {
      for await (const chunk of bytes) await file.writeFile(chunk)
      await file.sync()
      await file.close()
      await move(unfinished, join(folder, id))
    } catch (error) {
      await file.close()
      await rm(unfinished, { force: true })
      throw error
    }
    await syncFolder(folder)
  },
  async read(house, id) {
    const file = await open(join(folderOf(house), id))
    return Readable.toWeb(file.createReadStream()) as NodeStream as ReadableStream<Uint8Array>
  },
  async remove(house, id) {
    await rm(join(folderOf(house), id), { force: true })
    await rm(join(folderOf(house), `${id}.part`), { force: true })
  },
}

/** Makes the new name outlive a power cut, too. Windows does that by itself and refuses the request. */
async function syncFolder(folder: string): Promise<void> {
  if (process.platform === 'win32') return
  const handle = await open(folder)
  try {
    await handle.sync()
  } finally {
    await handle.close()
  }
}

/** Large pieces make few rows. But many people may read files at once, and each reader has a piece in memory. */
const PIECE_BYTES = 512 * 1024

const inDatabase: Files = {
  async write({ db }, id, bytes) {
    try {
      await storePieces(db, id, bytes)
    } catch (error) {
      await db.deleteFrom('pieces').where('content_id', '=', id).execute()
      throw error
    }
  },
  async read(house, id) {
    const loadPiece = (number: number) =>
      house.db
        .selectFrom('pieces')
        .select('bytes')
        .where('content_id', '=', id)
        .where('number', '=', number)
        .executeTakeFirst()
    const first = await loadPiece(0)
    // The file was uploaded when there was one server, which hasn't brought it here yet.
    if (!first) return inFolder.read(house, id)

    let next: typeof first | undefined = first
    let number = 0
    return new ReadableStream<Uint8Array>(
      {
        async pull(controller) {
          next ??= await loadPiece(number)
          if (next) controller.enqueue(next.bytes)
          else controller.close()
          next = undefined
          number++
        },
      },
      { highWaterMark: 0 },
    )
  },
  // The database deletes the pieces together with the row of the content. A file may be left in the folder.
  remove: (house, id) => inFolder.remove(house, id),
}

async function storePieces(db: Db, id: string, bytes: Bytes): Promise<void> {
  let number = 0
  let chunks: Uint8Array[] = []
  let size = 0
  const storePiece = async () => {
    await db
      .insertInto('pieces')
      .values({ content_id: id, number: number++, bytes: Buffer.concat(chunks) })
      .execute()
    chunks = []
    size = 0
  }

  for await (const chunk of bytes) {
    chunks.push(chunk)
    size += chunk.length
    if (size >= PIECE_BYTES) await storePiece()
  }
  // An empty file has a piece too, which tells that it is in the database.
  if (size || !number) await storePiece()
}

/**
 * When a server has gone over to PostgreSQL, brings the files in its folder into the database. Interrupted by `stop`,
 * the next start goes on with it.
 */
export async function moveFilesToDatabase(house: House, stop: AbortSignal): Promise<void> {
  if (filesOf(house) !== inDatabase) return
  for (const id of await readdir(folderOf(house)).catch(() => [])) {
    if (stop.aborted) return
    const content = await house.db
      .selectFrom('contents')
      .leftJoin('pieces', 'pieces.content_id', 'contents.id')
      .select(['contents.checksum', 'pieces.number'])
      .where('contents.id', '=', id)
      .executeTakeFirst()
    // The file belongs to another database, which may be in use again tomorrow.
    if (!content) continue
    // An upload that was never completed has no checksum. Its file is only deleted.
    if (content.checksum && content.number === null) {
      const file = await open(join(folderOf(house), id))
      // In one transaction: whoever reads the file meanwhile finds all of it, in the folder or in the database.
      await house.db.transaction().execute(tx => storePieces(tx, id, file.createReadStream()))
    }
    await inFolder.remove(house, id)
  }
}
