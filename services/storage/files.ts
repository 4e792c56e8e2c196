// Where the bytes of uploaded files lie: in the installation's folder, or in pieces in the database when that may have
// several servers, which share nothing else. Whoever writes one gives each of them a name of its own.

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
  /** Complete and safe once it has returned; nothing is left of one that fails. */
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

/** So that the new name, too, outlives a power cut. Windows does that by itself and refuses the request. */
async function syncFolder(folder: string): Promise<void> {
  if (process.platform === 'win32') return
  const handle = await open(folder)
  try {
    await handle.sync()
  } finally {
    await handle.close()
  }
}

/** Large enough for few rows, small enough for many readers at once. */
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
    const piece = (number: number) =>
      house.db
        .selectFrom('pieces')
        .select('bytes')
        .where('content_id', '=', id)
        .where('number', '=', number)
        .executeTakeFirst()
    const first = await piece(0)
    // The file was uploaded when there was one server, which hasn't brought it here yet.
    if (!first) return inFolder.read(house, id)
    let next: typeof first | undefined = first
    let number = 0
    return new ReadableStream<Uint8Array>(
      {
        async pull(controller) {
          next ??= await piece(number)
          if (next) controller.enqueue(next.bytes)
          else controller.close()
          next = undefined
          number++
        },
      },
      { highWaterMark: 0 },
    )
  },
  // The pieces go with the row that they belong to.
  remove: (house, id) => inFolder.remove(house, id),
}

async function storePieces(db: Db, id: string, bytes: Bytes): Promise<void> {
  let number = 0
  let waiting: Uint8Array[] = []
  const store = async () => {
    await db
      .insertInto('pieces')
      .values({ content_id: id, number: number++, bytes: Buffer.concat(waiting) })
      .execute()
    waiting = []
  }
  let size = 0
  for await (const chunk of bytes) {
    waiting.push(chunk)
    size += chunk.length
    if (size < PIECE_BYTES) continue
    await store()
    size = 0
  }
  // An empty file has a piece too, by which it is known to be here.
  if (size || !number) await store()
}

/** Brings along what lies in the folder of a server that was the only one. The next start goes on after a stop. */
export async function moveFilesToDatabase(house: House, stop: AbortSignal): Promise<void> {
  if (filesOf(house) !== inDatabase) return
  for (const id of await readdir(folderOf(house)).catch(() => [])) {
    if (stop.aborted) return
    const known = await house.db
      .selectFrom('contents')
      .leftJoin('pieces', 'pieces.content_id', 'contents.id')
      .select(['contents.checksum', 'pieces.number'])
      .where('contents.id', '=', id)
      .executeTakeFirst()
    // The file belongs to another database, which may be in use again tomorrow.
    if (!known) continue
    if (known.checksum && known.number === null) {
      const file = await open(join(folderOf(house), id))
      // All at once: whoever reads it meanwhile finds the whole file, here or there.
      await house.db.transaction().execute(tx => storePieces(tx, id, file.createReadStream()))
    }
    await inFolder.remove(house, id)
  }
}
