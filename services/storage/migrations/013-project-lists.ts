import type { Migration } from '../records'

export const projectLists: Migration = {
  number: 13,
  name: 'whether the list of projects has changed',
  async up({ schema }, { bigint }) {
    await schema
      .alterTable('projects')
      .addColumn('changes', bigint, column => column.notNull().defaultTo(0))
      .execute()
  },
}
