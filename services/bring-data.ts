// When a team goes over to PostgreSQL, its data comes along from the file: the server would begin anew beside it.

import { existsSync, renameSync } from 'node:fs'
import { join } from 'node:path'
import { sql } from 'kysely'
import { hasAccounts } from './accounts/links'
import { DATA_FILE, mustBeWhole } from './backup'
import { lockInstallation, openDatabase } from './storage/database'
import type { Database, Tx } from './storage/records'
import type { Tables } from './storage/tables'

const LEFT_FILE = 'data-before-postgresql.db'
const ROWS_AT_ONCE = 500
/** Isn't copied: each database notes for itself which changes of its tables it has been through. */
const MIGRATIONS_TABLE = 'migrations'

/**
 * Copies the data of the folder's file into the PostgreSQL database, unless somebody has an account there already.
 * Either all of it comes along or nothing.
 */
export async function bringData(database: Database, folder: string): Promise<void> {
  const file = join(folder, DATA_FILE)
  if (!existsSync(file) || (await hasAccounts(database))) return
  mustBeWhole(file)
  const fileDatabase = await openDatabase(file)
  try {
    if (!(await hasAccounts(fileDatabase))) return
    await database.transaction().execute(async tx => {
      await lockInstallation(tx)
      if (!(await hasAccounts(tx))) await copyTables(fileDatabase, tx)
    })
    // Without statistics about the new rows, queries would be slow until PostgreSQL collects them by itself.
    await sql`analyze`.execute(database)
  } finally {
    await fileDatabase.destroy()
  }

  // Renamed, so that nobody goes on with the old file by mistake. SQLite keeps its newest changes in files beside it.
  for (const part of ['', '-wal', '-shm']) {
    if (existsSync(file + part)) renameSync(file + part, join(folder, LEFT_FILE + part))
  }
  console.log(
    `The data of ${file} is in the PostgreSQL database now. The file stays as ${LEFT_FILE}, until you delete it.`,
  )
}

async function copyTables(from: Database, to: Tx): Promise<void> {
  // In the order in which they were created, so that no table refers to a later one.
  const tables = await sql<{ name: keyof Tables }>`
    select name from sqlite_master where type = 'table' and name not like 'sqlite_%' order by rowid`.execute(
    from,
  )
  for (const { name } of tables.rows) {
    if (name === MIGRATIONS_TABLE) continue
    // Somebody may have tried this database with another folder. Its keys would keep these people out.
    await to.deleteFrom(name).execute()

    let rows: object[] = []
    const storeRows = async () => {
      if (rows.length) {
        // The types need one table's name. It stands for any table here.
        await to
          .insertInto(name as 'users')
          .values(rows as never)
          .execute()
      }
      rows = []
    }
    for await (const row of from.selectFrom(name).selectAll().stream()) {
      rows.push(row)
      if (rows.length === ROWS_AT_ONCE) await storeRows()
    }
    await storeRows()
  }
  await continueCounting(to)
}

/**
 * Sets each column that PostgreSQL counts up by itself to the highest number copied, so that new rows come after it.
 */
async function continueCounting(to: Tx): Promise<void> {
  const columns = await sql<{ table: string; column: string }>`
    select table_name as table, column_name as column from information_schema.columns
    where table_schema = current_schema() and column_default like 'nextval(%'`.execute(to)
  for (const { table, column } of columns.rows) {
    await sql`
      select setval(pg_get_serial_sequence(${table}, ${column}), max(${sql.ref(column)}))
      from ${sql.table(table)} having max(${sql.ref(column)}) is not null`.execute(to)
  }
}
