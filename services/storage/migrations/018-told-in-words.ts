// What was told in sentences alone gets a field of its own: what a teammate's work waits for, which checks were
// stopped, and which findings a newer run has closed.

import type { Migration } from '../records'
import { isCanceledInWords, isSupersededInWords, waitsForInWords } from './words-before-018'

/**
 * The columns are added first, then filled from the old sentences by the functions in
 * words-before-018. Rows whose sentences aren't recognised keep the value that the new column gave
 * them.
 */
export const toldInWords: Migration = {
  number: 18,
  name: 'what was told in words alone',
  async up(tx) {
    const { schema } = tx
    await schema.alterTable('assignments').addColumn('waits_for', 'text').execute()
    for (const [table, column] of [
      ['checks', 'canceled'],
      ['findings', 'superseded'],
    ] as const) {
      // Existing rows start with 0, so the loops below only have to write the ones that become 1.
      await schema
        .alterTable(table)
        .addColumn(column, 'integer', definition => definition.notNull().defaultTo(0))
        .execute()
    }

    // Assignments in another status aren't read and keep null in waits_for.
    const waiting = tx.selectFrom('assignments').select(['id', 'waiting_reason'])
    for (const { id, waiting_reason } of await waiting.where('status', '=', 'waiting_on_human').execute()) {
      await tx
        .updateTable('assignments')
        .set({ waits_for: waitsForInWords(waiting_reason) })
        .where('id', '=', id)
        .execute()
    }
    // The query narrows by status, and the wording is tested here in code, since the test is a
    // function and not SQL.
    const checks = tx.selectFrom('checks').select(['id', 'status', 'summary']).where('status', '=', 'failed')
    for (const check of (await checks.execute()).filter(isCanceledInWords)) {
      await tx.updateTable('checks').set({ canceled: 1 }).where('id', '=', check.id).execute()
    }
    // Only dismissed findings can become superseded, judged by their resolution_reason.
    const findings = tx.selectFrom('findings').select(['id', 'resolution_reason'])
    for (const { id, resolution_reason } of await findings.where('resolution', '=', 'dismissed').execute()) {
      if (isSupersededInWords(resolution_reason)) {
        await tx.updateTable('findings').set({ superseded: 1 }).where('id', '=', id).execute()
      }
    }
  },
}
