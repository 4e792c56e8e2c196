import type { Migration } from '../records'

export const requests: Migration = {
  number: 10,
  name: 'which server works on a request',
  async up({ schema }, { bigint }) {
    await schema
      .alterTable('answers')
      .addColumn('server', 'text', column => column.notNull().defaultTo(''))
      .execute()
    await schema
      .alterTable('answers')
      .addColumn('until', bigint, column => column.notNull().defaultTo(0))
      .execute()
  },
}
