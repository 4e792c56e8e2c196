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
