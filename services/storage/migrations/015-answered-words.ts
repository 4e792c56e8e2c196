// Which words of a member an AI teammate's words answer. Old ones don't tell.

import type { Migration } from '../records'

export const answeredWords: Migration = {
  number: 15,
  name: 'what a teammate has answered',
  async up(tx) {
    await tx.schema.alterTable('talk_messages').addColumn('answers', 'text').execute()
  },
}
