// The one way to the data: the same queries on SQLite (the default) and on PostgreSQL (a team's server).

import { Kysely, PostgresDialect, SqliteDialect, sql } from 'kysely'
import { copyBeforeUpdate } from './copy'
import { isOutOfDate, migrate } from './migrate'
import { openPostgres } from './postgres'
import type { Database, Db, Engine, Migration, Tx } from './records'
import { openSqlite } from './sqlite'
import type { Tables } from './tables'

const PATIENCE_MS = 30_000

/** A file with its tables as they are. */
export const connectToFile = (file: string): Database =>
  new Kysely<Tables>({ dialect: new SqliteDialect({ database: openSqlite(file) }) })

/** A file's path, ":memory:", or the address of a PostgreSQL database. Its tables are brought up to date. */
export async function openDatabase(place: string, steps?: readonly Migration[]): Promise<Database> {
  const patience = { ms: 0 }
  const onServer = /^postgres(ql)?:/.test(place)
  const database = onServer
    ? new Kysely<Tables>({ dialect: new PostgresDialect({ pool: await openPostgres(place, patience) }) })
    : connectToFile(place)
  try {
    if (!onServer && place !== ':memory:' && (await isOutOfDate(database, steps))) {
      await copyBeforeUpdate(database, place)
    }
    await migrate(database, onServer ? 'postgres' : 'sqlite', steps)
  } catch (error) {
    await database.destroy()
    throw error
  }
  // Bringing much data up to date may take long. Nothing else does.
  patience.ms = PATIENCE_MS
  return database
}

export function engineOf(db: Db): Engine {
  return db.getExecutor().adapter.supportsTransactionalDdl ? 'postgres' : 'sqlite'
}

const INSTALLATION_LOCK = 7_305_012

/** In ms. Servers that share a database agree on its time, not on their own. */
export const databaseTime = (db: Db) =>
  engineOf(db) === 'postgres'
    ? sql<number>`cast(extract(epoch from clock_timestamp()) * 1000 as bigint)`
    : sql<number>`cast(unixepoch('subsec') * 1000 as integer)`

/**
 * Holds a record for the rest of the transaction, so that two changes that start from the same state run one after
 * the other. SQLite has a single connection and therefore needs nothing.
 */
export async function lockRow(tx: Tx, table: keyof Tables & string, id: string): Promise<void> {
  if (engineOf(tx) === 'postgres') {
    await sql`select 1 from ${sql.table(table)} where id = ${id} for no key update`.execute(tx)
  }
}

/** As `hold`, for what there is one of in an installation, such as its first account: there is no row to hold yet. */
export async function lockInstallation(tx: Tx): Promise<void> {
  if (engineOf(tx) === 'postgres') await sql`select pg_advisory_xact_lock(${INSTALLATION_LOCK})`.execute(tx)
}

const codeOf = (error: unknown) => (error as { code?: unknown } | null)?.code

/** A broken unique rule, whichever database says so. */
export function isDuplicate(error: unknown): boolean {
  const code = codeOf(error)
  return (
    code === '23505' || (typeof code === 'string' && /^SQLITE_CONSTRAINT_(UNIQUE|PRIMARYKEY)$/.test(code))
  )
}

/** PostgreSQL compares a column with no number beyond its range, and keeps no long text in an index. */
export const isTooLarge = (error: unknown): boolean => ['22003', '54000'].includes(String(codeOf(error)))

const UNREACHABLE = /^(ECONN|ETIMEDOUT|EAI_AGAIN|ENOTFOUND|57P0)|^(timeout exceeded|Connection terminated)/

/** What others have to mend before anything can be stored or read again. */
export function storageTrouble(error: unknown): string | null {
  const code = String(codeOf(error) ?? (error as Error | null)?.message)
  if (['SQLITE_FULL', 'ENOSPC', '53100'].includes(code)) {
    return 'The disk that Plovin Arbenza keeps its data on is full.'
  }
  return UNREACHABLE.test(code) ? 'The server can’t reach its database right now.' : null
}
