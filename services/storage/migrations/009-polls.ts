// Applications ask often for news in conversations. Numbered messages and these indexes
// answer that without reading them all.

import { sql } from 'kysely'
import type { Migration } from '../records'

export const polls: Migration = {
  number: 9,
  name: 'conversations without a look at every message',
  async up(tx) {
    const { schema } = tx
    // Starts with the member, so that the conversations of one member are found directly.
    await schema
      .createIndex('conversation_members_member')
      .on('conversation_members')
      .columns(['member_id', 'conversation_id'])
      .execute()
    await schema.createIndex('conversations_project').on('conversations').column('project_id').execute()

    await schema
      .alterTable('messages')
      .addColumn('number', 'integer', column => column.notNull().defaultTo(0))
      .execute()
    // Counts from 1 within each conversation, in serial order: if serials 4 and 9 are in one
    // conversation and 7 in another, they get 1, 2 and 1. Until this has run, existing messages
    // have the default 0.
    await sql`
      update messages set number = counted.number
      from (
        select serial, row_number() over (partition by conversation_id order by serial) as number from messages
      ) as counted
      where counted.serial = messages.serial
    `.execute(tx)
    // Narrows to one author within a conversation, then keeps serial order.
    await schema
      .createIndex('messages_author')
      .on('messages')
      .columns(['conversation_id', 'author_id', 'serial'])
      .execute()
  },
}
