// Counts the passwords that somebody has had, so that a new one ends what an earlier one had opened.

import type { Migration } from '../records'

export const passwords: Migration = {
  number: 17,
  name: 'which password somebody has come in with',
  async up({ schema }) {
    await schema
      .alterTable('users')
      .addColumn('password_number', 'integer', column => column.notNull().defaultTo(0))
      .execute()
  },
}
