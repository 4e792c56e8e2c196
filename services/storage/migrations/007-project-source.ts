// A project remembers whether its repository was there before it or was made for it. Earlier ones count as made.

import type { Migration } from '../records'

export const projectSource: Migration = {
  number: 7,
  name: 'whether a project’s repository was there before it',
  async up(tx) {
    await tx.schema
      .alterTable('projects')
      .addColumn('source', 'text', column => column.notNull().defaultTo('create'))
      .execute()
  },
}
