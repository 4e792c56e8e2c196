// Who has let an iteration begin, and when: an AI teammate's work in it runs on a
// computer of theirs. Old ones don't tell.

import type { Migration } from '../records'

export const begunIterations: Migration = {
  number: 16,
  name: 'who has begun an iteration',
  async up(tx) {
    for (const column of ['started_by', 'started_at']) {
      await tx.schema.alterTable('iterations').addColumn(column, 'text').execute()
    }
  },
}
