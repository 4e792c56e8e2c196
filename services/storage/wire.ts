// Takes messages from one server of an installation to another, past the tables: nothing of them is kept. Where there is only
// one server, they stay in it.

import { setTimeout as sleep } from 'node:timers/promises'
import { sql } from 'kysely'
import { newId } from '../house'
import type { Database } from './records'

interface Wire<Message> {
  /** Under which the others reach this server. */
  name: string
  /** A server that has ended hears nothing, and nobody says so. */
  send(to: string, message: Message): Promise<void>
  close(): Promise<void>
}

/** PostgreSQL takes less than 8,000 bytes at once. */
const PIECE_BYTES = 7900
const AGAIN_MS = 1000
const ASK_MS = 30_000

/** `url`: the address of a PostgreSQL database, which several servers may share. */
export async function openWire<Message>(
  db: Database,
  url: string | undefined,
  hear: (message: Message) => void,
): Promise<Wire<Message>> {
  if (!url) return { name: 'here', send: async (_, message) => hear(message), close: async () => {} }
  const name = newId('wire')
  const close = await listen(url, name, text => hear(JSON.parse(text)))
  return {
    name,
    async send(to, message) {
      if (to === name) return hear(message)
      const pieces = piecesOf(message)
      // In one transaction, so that they arrive one after the other, with no other message between them.
      await sql`select pg_notify(${to}, piece) from unnest(${pieces}::text[]) as piece`.execute(db)
    },
    close,
  }
}

/** Each says which one it is, and of how many. */
function piecesOf(message: unknown): string[] {
  // Without letters of several bytes it can be cut anywhere.
  const text = JSON.stringify(message).replace(
    /[\u007f-\uffff]/g,
    letter => `\\u${letter.charCodeAt(0).toString(16).padStart(4, '0')}`,
  )
  const count = Math.ceil(text.length / PIECE_BYTES)
  return Array.from(
    { length: count },
    (_, at) => `${at}/${count} ${text.slice(at * PIECE_BYTES, (at + 1) * PIECE_BYTES)}`,
  )
}

async function listen(url: string, name: string, hear: (text: string) => void) {
  const { default: pg } = await import('pg')
  const connect = async () => {
    // The client only listens: nothing else tells that the database is out of reach. The system asks after two hours.
    const client = new pg.Client({
      connectionString: url,
      keepAlive: true,
      keepAliveInitialDelayMillis: ASK_MS,
    })
    const ended = new Promise<void>(resolve => client.once('end', resolve))
    client.on('error', () => {})
    let pieces: string[] = []
    client.on('notification', ({ payload = '' }) => {
      const [head = '', at, count] = /^(\d+)\/(\d+) /.exec(payload) ?? []
      if (at === '0') pieces = []
      // The beginning was sent before anybody listened.
      if (Number(at) !== pieces.length) return
      pieces.push(payload.slice(head.length))
      if (pieces.length === Number(count)) hear(pieces.join(''))
    })
    try {
      await client.connect()
      await client.query(`listen ${name}`)
    } catch (error) {
      await client.end().catch(() => {})
      throw error
    }
    return { client, ended }
  }

  let connection = await connect()
  const closing = new AbortController()
  const staying = (async () => {
    while (!closing.signal.aborted) {
      await connection.ended
      // The database restarts. Whoever waits for an answer meanwhile gives up in time.
      await sleep(AGAIN_MS, null, { signal: closing.signal }).catch(() => {})
      if (!closing.signal.aborted) connection = await connect().catch(() => connection)
    }
    await connection.client.end().catch(() => {})
  })()
  return async () => {
    closing.abort()
    await connection.client.end().catch(() => {})
    await staying
  }
}
