// Which computer works on a run, and when it was last heard of. Another one can take over when it falls silent.

import type { Migration } from '../records'

export const drives: Migration = {
  number: 6,
  name: 'who drives a run',
  async up(tx, { bigint }) {
    const { schema } = tx
    await schema
      .alterTable('runs')
      .addColumn('drive', 'integer', column => column.notNull().defaultTo(0))
      .execute()
    await schema.alterTable('runs').addColumn('drive_device', 'text').execute()
    await schema.alterTable('runs').addColumn('drive_member', 'text').execute()
    // Apart from the runs, whose rows are held while lines are added to their logs.
    await schema
      .createTable('drive_signs')
      .addColumn('run_id', 'text', column => column.primaryKey().references('runs.id').onDelete('cascade'))
      .addColumn('at', bigint, column => column.notNull())
      .execute()
  },
}
