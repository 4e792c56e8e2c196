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
