// Takes messages from one server of an installation to another through the PostgreSQL database, without storing them in
// a table. Where there is only one server, they stay in it.

import { setTimeout as sleep } from 'node:timers/promises'
import { sql } from 'kysely'
import { newId } from '../house'
import type { Database } from './records'

interface Wire<Message> {
  /** The name by which the others reach this server. */
  name: string
  /** Sends a message to the server of that name. When that server has ended, the message is lost without an error. */
  send(to: string, message: Message): Promise<void>
  close(): Promise<void>
}

/** PostgreSQL takes less than 8,000 bytes at once. */
const PIECE_BYTES = 7900
const RECONNECT_MS = 1000
/** How long a connection is silent until the system asks whether the other end is still there. */
const KEEP_ALIVE_MS = 30_000

/**
 * `url` is the address of a PostgreSQL database, which several servers may share. `hear`
 * gets each message for this server.
 */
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

/** Cuts a message into pieces that begin with their place, as "0/3 " and "1/3 ". */
function piecesOf(message: unknown): string[] {
  // With nothing but ASCII letters, the text can be cut anywhere.
  const text = JSON.stringify(message).replace(
    /[\u007f-\uffff]/g,
    letter => `\\u${letter.charCodeAt(0).toString(16).padStart(4, '0')}`,
  )
  const count = Math.ceil(text.length / PIECE_BYTES)
  return Array.from({ length: count }, (_, index) => {
    const piece = text.slice(index * PIECE_BYTES, (index + 1) * PIECE_BYTES)
    return `${index}/${count} ${piece}`
  })
}

/** Puts the pieces of messages together again, and hands on each message that is complete. */
function pieceCollector(hear: (text: string) => void): (piece: string) => void {
  let pieces: string[] = []
  return piece => {
    const [head = '', index, count] = /^(\d+)\/(\d+) /.exec(piece) ?? []
    if (index === '0') pieces = []
    // The beginning of this message was sent before anybody listened.
    if (Number(index) !== pieces.length) return
    pieces.push(piece.slice(head.length))
    if (pieces.length === Number(count)) hear(pieces.join(''))
  }
}

/**
 * Listens for the messages to `name`, and connects again whenever the connection ends. Answers what closes it for good.
 */
async function listen(url: string, name: string, hear: (text: string) => void) {
  let connection = await connect(url, name, hear)
  const closing = new AbortController()
  const stayConnected = async () => {
    while (!closing.signal.aborted) {
      await connection.ended
      // The database restarts. Whoever waits for an answer meanwhile gives up in time.
      await sleep(RECONNECT_MS, null, { signal: closing.signal }).catch(() => {})
      if (!closing.signal.aborted) connection = await connect(url, name, hear).catch(() => connection)
    }
    await connection.client.end().catch(() => {})
  }

  const allClosed = stayConnected()
  return async () => {
    closing.abort()
    await connection.client.end().catch(() => {})
    await allClosed
  }
}

async function connect(url: string, name: string, hear: (text: string) => void) {
  const { default: pg } = await import('pg')
  // This client only listens, so it would never notice by itself that the database is out of reach. The
  // system would ask only after two hours.
  const client = new pg.Client({
    connectionString: url,
    keepAlive: true,
    keepAliveInitialDelayMillis: KEEP_ALIVE_MS,
  })
  const ended = new Promise<void>(resolve => client.once('end', resolve))
  client.on('error', () => {})
  const collect = pieceCollector(hear)
  client.on('notification', ({ payload = '' }) => collect(payload))
  try {
    await client.connect()
    await client.query(`listen ${name}`)
  } catch (error) {
    await client.end().catch(() => {})
    throw error
  }
  return { client, ended }
}
