// PostgreSQL for a team's server. Counts and sums come back as numbers, as they do from SQLite.

const INT8 = 20
const NUMERIC = 1700
/** PostgreSQL usually takes 100 in all, and a team may run several of these servers. */
const CONNECTIONS = 10

export async function openPostgres(url: string) {
  const { default: pg } = await import('pg')
  const numbers = new Set<number>([INT8, NUMERIC])
  const pool = new pg.Pool({
    connectionString: url,
    max: CONNECTIONS,
    types: {
      getTypeParser: ((type: number, format?: 'text' | 'binary') =>
        numbers.has(type)
          ? Number
          : pg.types.getTypeParser(type, format as 'text')) as typeof pg.types.getTypeParser,
    },
  })
  // A database that restarts ends its connections. The pool makes new ones, and a request that was under way fails; but
  // an error that nobody hears ends the process, and the pool hears only connections that are not in use.
  pool.on('error', error => {
    if (!pool.ending) console.error(`[services] The database ended a connection: ${error.message}`)
  })
  pool.on('connect', connection => {
    connection.on('error', () => {})
    // Our queries are short. Compiling one takes longer than most of them run.
    connection.query('set jit = off').catch(() => {})
  })
  return pool
}
