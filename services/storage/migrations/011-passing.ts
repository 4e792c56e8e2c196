// Small values that are kept for a short while, as who is typing: see passing.ts.

import type { Migration } from '../records'

export const passing: Migration = {
  number: 11,
  name: 'what is over soon',
  async up({ schema }, { bigint }) {
    await schema
      .createTable('passing')
      .addColumn('place', 'text', column => column.notNull())
      .addColumn('name', 'text', column => column.notNull())
      .addColumn('value', 'text', column => column.notNull())
      // In milliseconds since 1970.
      .addColumn('until', bigint, column => column.notNull())
      .addPrimaryKeyConstraint('passing_key', ['place', 'name'])
      .execute()
    await schema.createIndex('passing_until').on('passing').column('until').execute()
  },
}
