// The one way to the data: the same queries on SQLite (the default) and on PostgreSQL (a team's server).

import { Kysely, PostgresDialect, SqliteDialect, sql } from 'kysely'
import { copyBeforeUpdate } from './copy'
import { isOutOfDate, migrate } from './migrate'
import { openPostgres } from './postgres'
import type { Database, Db, Engine, Migration, Tx } from './records'
import { openSqlite } from './sqlite'
import type { Tables } from './tables'

/** After so long without a word from PostgreSQL, a query is given up. */
const PATIENCE_MS = 30_000

/** Opens a SQLite file without bringing its tables up to date. */
export const connectToFile = (file: string): Database =>
  new Kysely<Tables>({ dialect: new SqliteDialect({ database: openSqlite(file) }) })

/**
 * Opens a database and brings its tables up to date. `place` is a file's path, ":memory:", or
 * the address of a PostgreSQL database.
 */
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
  // There was no limit so far, since bringing much data up to date may take long. Nothing else does.
  patience.ms = PATIENCE_MS
  return database
}

/** Kysely doesn't name the engine, but of the two only PostgreSQL's adapter has this trait. */
export function engineOf(db: Db): Engine {
  return db.getExecutor().adapter.supportsTransactionalDdl ? 'postgres' : 'sqlite'
}

/** Any number will do, as long as all servers use the same and nothing else uses it. */
const INSTALLATION_LOCK = 7_305_012

/** SQL for the database's own time in ms. Servers that share a database go by it, since their own clocks may differ. */
export const databaseTime = (db: Db) =>
  engineOf(db) === 'postgres'
    ? sql<number>`cast(extract(epoch from clock_timestamp()) * 1000 as bigint)`
    : sql<number>`cast(unixepoch('subsec') * 1000 as integer)`

/**
 * Locks a row for the rest of the transaction, so that two changes that start from the same state run one after the
 * other. SQLite has a single connection and therefore needs nothing.
 */
export async function lockRow(tx: Tx, table: keyof Tables & string, id: string): Promise<void> {
  if (engineOf(tx) === 'postgres') {
    await sql`select 1 from ${sql.table(table)} where id = ${id} for no key update`.execute(tx)
  }
}

/**
 * Like `lockRow`, but for what an installation has only one of, such as its first account: there
 * is no row yet that could be locked.
 */
export async function lockInstallation(tx: Tx): Promise<void> {
  if (engineOf(tx) === 'postgres') await sql`select pg_advisory_xact_lock(${INSTALLATION_LOCK})`.execute(tx)
}

/** PostgreSQL's own codes for the errors that are told apart here. */
const POSTGRES_ERROR = {
  duplicate: '23505',
  numberOutOfRange: '22003',
  tooLongForIndex: '54000',
  diskFull: '53100',
}

const codeOf = (error: unknown) => (error as { code?: unknown } | null)?.code

/** Whether a row was refused because another one has the same unique value. */
export function isDuplicate(error: unknown): boolean {
  const code = codeOf(error)
  if (code === POSTGRES_ERROR.duplicate) return true
  return typeof code === 'string' && /^SQLITE_CONSTRAINT_(UNIQUE|PRIMARYKEY)$/.test(code)
}

/** Whether PostgreSQL has refused a value: a number beyond its column's range, or a text too long for an index. */
export function isTooLarge(error: unknown): boolean {
  const code = codeOf(error)
  return code === POSTGRES_ERROR.numberOutOfRange || code === POSTGRES_ERROR.tooLongForIndex
}

/** Fits the codes of errors, and where there is no code, how their messages begin. */
const UNREACHABLE = /^(ECONN|ETIMEDOUT|EAI_AGAIN|ENOTFOUND|57P0)|^(timeout exceeded|Connection terminated)/

/** A sentence for people when the disk is full or the database out of reach. Null: the error has another reason. */
export function storageTrouble(error: unknown): string | null {
  const code = String(codeOf(error) ?? (error as Error | null)?.message)
  if (['SQLITE_FULL', 'ENOSPC', POSTGRES_ERROR.diskFull].includes(code)) {
    return 'The disk that Plovin Arbenza keeps its data on is full.'
  }
  return UNREACHABLE.test(code) ? 'The server can’t reach its database right now.' : null
}
