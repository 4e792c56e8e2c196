// Counts the changes of a project, so that lists of projects are only made anew when
// there was one: see project-lists.ts.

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
