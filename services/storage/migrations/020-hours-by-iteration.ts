// What a plan expects, and how long people had a stage before them, belong to an
// iteration: the next one begins with neither.

import { sql } from 'kysely'
import type { Migration } from '../records'

export const hoursByIteration: Migration = {
  number: 20,
  name: 'hours of an iteration',
  async up(tx) {
    for (const table of ['estimates', 'stage_activity'] as const) {
      await tx.schema
        .alterTable(table)
        .addColumn('iteration', 'integer', column => column.notNull().defaultTo(1))
        .execute()
      const currentIteration = sql`(select projects.iteration from projects where projects.id = project_id)`
      await sql`update ${sql.table(table)} set iteration = ${currentIteration}`.execute(tx)
    }
  },
}
