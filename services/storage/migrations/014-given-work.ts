// Who has given an AI teammate its work, and when: it runs on a computer of theirs. Only what is approved after a
// teammate was added gives it work by itself, so those that are there already count as added now. Also since when the
// work waits for a person, and behind which run it was given: what was stopped after that stays stopped.

import type { Migration } from '../records'

export const givenWork: Migration = {
  number: 14,
  name: 'who has given a teammate its work',
  async up(tx) {
    const { schema } = tx
    for (const column of ['member_id', 'waiting_since', 'after_run_id']) {
      await schema.alterTable('assignments').addColumn(column, 'text').execute()
    }
    for (const [table, column] of [
      ['assignments', 'assigned_at'],
      ['teammates', 'created_at'],
    ] as const) {
      await schema
        .alterTable(table)
        .addColumn(column, 'text', definition => definition.notNull().defaultTo(''))
        .execute()
    }
    const now = new Date().toISOString()
    await tx.updateTable('assignments').set({ assigned_at: now }).execute()
    await tx.updateTable('teammates').set({ created_at: now }).execute()
  },
}
