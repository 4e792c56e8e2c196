// With several servers, a request that is sent again may reach another one, which has to know
// whether the first still works on it.

import type { Migration } from '../records'

export const requests: Migration = {
  number: 10,
  name: 'which server works on a request',
  async up({ schema }, { bigint }) {
    await schema
      .alterTable('answers')
      .addColumn('server', 'text', column => column.notNull().defaultTo(''))
      .execute()
    // Until when the server counts as alive, in milliseconds. It moves this on while it works.
    await schema
      .alterTable('answers')
      .addColumn('until', bigint, column => column.notNull().defaultTo(0))
      .execute()
  },
}
