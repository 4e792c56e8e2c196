// The data remembers the fingerprints of its keys, so that a server with other keys refuses to start with it.

import type { Migration } from '../records'

export const installationKeys: Migration = {
  number: 8,
  name: 'which keys the data belongs to',
  async up(tx) {
    await tx.schema
      .createTable('installation_keys')
      .addColumn('file', 'text', column => column.primaryKey())
      .addColumn('fingerprint', 'text', column => column.notNull())
      .execute()
  },
}
