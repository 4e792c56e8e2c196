// PostgreSQL for a team's server. Counts and sums come back as numbers, as they do from SQLite.

const INT8 = 20
const NUMERIC = 1700

export async function openPostgres(url: string) {
  const { default: pg } = await import('pg')
  const numbers = new Set<number>([INT8, NUMERIC])
  return new pg.Pool({
    connectionString: url,
    max: 20,
    types: {
      getTypeParser: ((type: number, format?: 'text' | 'binary') =>
        numbers.has(type)
          ? Number
          : pg.types.getTypeParser(type, format as 'text')) as typeof pg.types.getTypeParser,
    },
  })
}
