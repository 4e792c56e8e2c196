// Brings the tables up to date at start. Steps are numbered and only ever added: a step that has landed is never
// changed, and there is no way back. Each runs whole or not at all.

import { type Kysely, sql } from 'kysely'
import { MIGRATIONS } from './migrations'
import type { ColumnTypes, Engine, Migration } from './records'
import type { Tables } from './tables'

/**
 * Makes two servers take turns that start at once on one PostgreSQL database. The
 * number only has to be the same for both.
 */
const MIGRATION_LOCK = 7_305_011

/** Whether the database has data from before the newest step. An empty one has none. */
export async function isOutOfDate(
  database: Kysely<Tables>,
  steps: readonly Migration[] = MIGRATIONS,
): Promise<boolean> {
  const tables = await database.introspection.getTables()
  if (!tables.some(({ name }) => name === 'migrations')) return false
  const newest = await database
    .selectFrom('migrations')
    .select(({ fn }) => fn.max('number').as('number'))
    .executeTakeFirst()
  return newest?.number != null && Number(newest.number) < (steps.at(-1)?.number ?? 0)
}

/** Runs all steps that the database hasn't been through yet. Refuses data of a newer version. */
export async function migrate(
  database: Kysely<Tables>,
  engine: Engine,
  steps: readonly Migration[] = MIGRATIONS,
): Promise<void> {
  const types: ColumnTypes =
    engine === 'postgres'
      ? { engine, bigint: sql`bigint`, serial: sql`bigserial`, bytes: sql`bytea` }
      : { engine, bigint: sql`integer`, serial: sql`integer`, bytes: sql`blob` }
  await database.transaction().execute(async tx => {
    if (engine === 'postgres') await sql`select pg_advisory_xact_lock(${MIGRATION_LOCK})`.execute(tx)
    await tx.schema
      .createTable('migrations')
      .ifNotExists()
      .addColumn('number', 'integer', column => column.primaryKey())
      .addColumn('name', 'text', column => column.notNull())
      .addColumn('at', 'text', column => column.notNull())
      .execute()

    const rows = await tx.selectFrom('migrations').select('number').execute()
    const finishedSteps = new Set(rows.map(row => row.number))
    const newestInData = Math.max(0, ...finishedSteps)
    const newestHere = steps.at(-1)?.number ?? 0
    if (newestInData > newestHere) {
      throw new Error(
        `The data was written by a newer version of the services (step ${newestInData}, known are ${newestHere}). Start that version, or a newer one.`,
      )
    }

    for (const step of steps) {
      if (finishedSteps.has(step.number)) continue
      await step.up(tx, types)
      await tx
        .insertInto('migrations')
        .values({ number: step.number, name: step.name, at: new Date().toISOString() })
        .execute()
    }
  })
}
