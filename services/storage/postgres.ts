// PostgreSQL for a team's server. Counts and sums come back as numbers, as they do from SQLite.

import type { Socket } from 'node:net'

/** PostgreSQL's own numbers for the types of counts and sums. */
const INT8 = 20
const NUMERIC = 1700
/** PostgreSQL usually takes 100 in all, and a team may run several of these servers. */
const CONNECTIONS = 10
/** How long a request waits for a connection. */
const CONNECT_MS = 15_000

/**
 * `patience.ms` is how long the database may say nothing until a query is given up, and the connection with it. With 0
 * that never happens. It can be changed while the database is in use.
 */
export async function openPostgres(url: string, patience: { ms: number }) {
  const { default: pg } = await import('pg')
  const numberTypes = new Set<number>([INT8, NUMERIC])
  const pool = new pg.Pool({
    connectionString: url,
    max: CONNECTIONS,
    connectionTimeoutMillis: CONNECT_MS,
    types: {
      getTypeParser: ((type: number, format?: 'text' | 'binary') =>
        numberTypes.has(type)
          ? Number
          : pg.types.getTypeParser(type, format as 'text')) as typeof pg.types.getTypeParser,
    },
  })

  // A database that restarts ends its connections. The pool makes new ones, and requests that were
  // under way fail. But an error that nobody listens for would end this process, and the pool listens
  // only to connections that are not in use.
  pool.on('error', error => {
    if (!pool.ending) console.error(`[services] The database ended a connection: ${error.message}`)
  })
  pool.on('connect', connection => {
    connection.on('error', () => {})
    // Our queries are short. Compiling one takes longer than most of them run.
    connection.query('set jit = off').catch(() => {})
  })
  // When the network to a database is gone, nothing reports it: the system notices only after a quarter of an hour.
  pool.on('acquire', connection => {
    const { stream } = (connection as unknown as { connection: { stream: Socket } }).connection
    stream.removeAllListeners('timeout')
    stream.setTimeout(patience.ms, () => stream.destroy())
  })
  return pool
}
