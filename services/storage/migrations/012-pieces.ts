// Several servers share nothing but the database, so uploaded files are kept there, in pieces: see files.ts in the folder above.

import type { Migration } from '../records'

export const pieces: Migration = {
  number: 12,
  name: 'uploaded files for several servers',
  async up({ schema }, { bytes }) {
    await schema
      .createTable('pieces')
      .addColumn('content_id', 'text', column =>
        column.notNull().references('contents.id').onDelete('cascade'),
      )
      .addColumn('number', 'integer', column => column.notNull())
      .addColumn('bytes', bytes, column => column.notNull())
      .addPrimaryKeyConstraint('pieces_key', ['content_id', 'number'])
      .execute()
  },
}
