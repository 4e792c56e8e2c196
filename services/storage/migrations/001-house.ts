// Answers are kept by the idempotency key of their request, so that a request that is sent again gets the same one.

import type { Migration } from '../records'

export const house: Migration = {
  number: 1,
  name: 'answers by idempotency key',
  async up(tx) {
    await tx.schema
      .createTable('answers')
      .addColumn('workspace_id', 'text', column => column.notNull())
      .addColumn('key', 'text', column => column.notNull())
      // As "POST /projects": a key is good for one request only.
      .addColumn('request', 'text', column => column.notNull())
      .addColumn('status', 'integer', column => column.notNull())
      .addColumn('body', 'text', column => column.notNull())
      .addColumn('at', 'text', column => column.notNull())
      .addPrimaryKeyConstraint('answers_key', ['workspace_id', 'key'])
      .execute()
    await tx.schema.createIndex('answers_at').on('answers').column('at').execute()
  },
}
