// SQLite behind the query builder. The driver is quick, but a boolean parameter would end the whole
// process, a NUL character would cut a text off, and bytes come back as an ArrayBuffer. This wrapper
// changes such values on their way in and out.

import Sqlite from 'libsql'

/** Preparing a statement takes longer than running most of them. */
const STATEMENTS_KEPT = 500
/** Another process may hold the file for a moment: a backup, or a second server that is about to be refused. */
const LOCK_WAIT_MS = 5000

function toStored(value: unknown): unknown {
  if (typeof value === 'boolean') return value ? 1 : 0
  if (typeof value === 'string') return value.includes('\0') ? value.replaceAll('\0', '') : value
  if (value === undefined) return null
  return value
}

function fromStored(row: Record<string, unknown>): Record<string, unknown> {
  for (const column in row) {
    const value = row[column]
    if (value instanceof ArrayBuffer) row[column] = Buffer.from(value)
  }
  return row
}

export function openSqlite(file: string) {
  const database = new Sqlite(file, { timeout: LOCK_WAIT_MS })
  // Each commit waits for the disk, for a millisecond or so: a power cut must not take back what was confirmed.
  database.exec('pragma journal_mode = wal; pragma synchronous = full; pragma foreign_keys = on')

  const prepare = (sql: string) => {
    const statement = database.prepare(sql)
    return {
      reader: Boolean(statement.reader),
      all: (values: readonly unknown[]) =>
        (statement.all(values.map(toStored)) as Record<string, unknown>[]).map(fromStored),
      run(values: readonly unknown[]) {
        // With a full disk, SQLite has ended the transaction by itself. A second
        // rollback would fail, and hide the reason.
        if (sql === 'rollback' && !database.inTransaction) return { changes: 0, lastInsertRowid: 0 }
        return statement.run(values.map(toStored))
      },
      *iterate(values: readonly unknown[]) {
        for (const row of statement.iterate(values.map(toStored)) as Iterable<Record<string, unknown>>) {
          yield fromStored(row)
        }
      },
    }
  }

  const statements = new Map<string, ReturnType<typeof prepare>>()
  return {
    prepare(sql: string) {
      const earlier = statements.get(sql)
      if (earlier) return earlier
      const statement = prepare(sql)
      if (statements.size >= STATEMENTS_KEPT) statements.clear()
      statements.set(sql, statement)
      return statement
    },
    close() {
      statements.clear()
      database.close()
    },
  }
}
