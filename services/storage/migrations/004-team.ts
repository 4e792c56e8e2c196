import type { Migration } from '../migrate'

export const team: Migration = {
  number: 4,
  name: 'integrations, presence, conversations',
  async up(tx, types) {
    const { schema } = tx
    await schema
      .createTable('integrations')
      .addColumn('workspace_id', 'text', column =>
        column.notNull().references('workspaces.id').onDelete('cascade'),
      )
      .addColumn('tool_id', 'text', column => column.notNull())
      .addColumn('status', 'text', column => column.notNull())
      .addColumn('connection_type', 'text', column => column.notNull())
      .addColumn('token_expiry', 'text')
      .addColumn('config', 'text', column => column.notNull())
      .addColumn('last_used_at', 'text')
      .addPrimaryKeyConstraint('integrations_key', ['workspace_id', 'tool_id'])
      .execute()
    await schema
      .createTable('integration_calls')
      .addColumn('serial', types.serial, column => column.primaryKey())
      .addColumn('workspace_id', 'text', column =>
        column.notNull().references('workspaces.id').onDelete('cascade'),
      )
      .addColumn('tool_id', 'text', column => column.notNull())
      .addColumn('operation', 'text', column => column.notNull())
      .addColumn('ok', 'integer', column => column.notNull())
      .addColumn('latency_ms', 'integer')
      .addColumn('message', 'text')
      .addColumn('at', 'text', column => column.notNull())
      .execute()
    await schema
      .createIndex('integration_calls_tool')
      .on('integration_calls')
      .columns(['workspace_id', 'tool_id', 'serial'])
      .execute()

    await schema
      .createTable('presence')
      .addColumn('member_id', 'text', column =>
        column.primaryKey().references('members.id').onDelete('cascade'),
      )
      .addColumn('status', 'text', column => column.notNull())
      .addColumn('project_id', 'text')
      .addColumn('stage_number', 'integer')
      .addColumn('activity', 'text')
      .addColumn('reported_at', 'text', column => column.notNull())
      .addColumn('active_at', 'text')
      .execute()
    await schema
      .createTable('conversations')
      .addColumn('id', 'text', column => column.primaryKey())
      .addColumn('workspace_id', 'text', column =>
        column.notNull().references('workspaces.id').onDelete('cascade'),
      )
      .addColumn('kind', 'text', column => column.notNull())
      .addColumn('about', 'text', column => column.notNull())
      .addColumn('project_id', 'text', column => column.references('projects.id').onDelete('cascade'))
      .addColumn('last_message', types.bigint)
      .addColumn('updated_at', 'text', column => column.notNull())
      .addUniqueConstraint('conversations_about', ['workspace_id', 'about'])
      .execute()
    await schema
      .createTable('conversation_members')
      .addColumn('conversation_id', 'text', column =>
        column.notNull().references('conversations.id').onDelete('cascade'),
      )
      .addColumn('member_id', 'text', column => column.notNull())
      .addColumn('name', 'text', column => column.notNull())
      .addColumn('read_up_to', types.bigint, column => column.notNull())
      .addPrimaryKeyConstraint('conversation_members_key', ['conversation_id', 'member_id'])
      .execute()
    await schema
      .createTable('messages')
      .addColumn('serial', types.serial, column => column.primaryKey())
      .addColumn('id', 'text', column => column.notNull().unique())
      .addColumn('conversation_id', 'text', column =>
        column.notNull().references('conversations.id').onDelete('cascade'),
      )
      .addColumn('author_id', 'text', column => column.notNull())
      .addColumn('author_name', 'text', column => column.notNull())
      .addColumn('client_id', 'text', column => column.notNull())
      .addColumn('text', 'text', column => column.notNull())
      .addColumn('attachments', 'text', column => column.notNull())
      .addColumn('created_at', 'text', column => column.notNull())
      .addUniqueConstraint('messages_client', ['conversation_id', 'author_id', 'client_id'])
      .execute()
    await schema.createIndex('messages_order').on('messages').columns(['conversation_id', 'serial']).execute()
    await schema
      .createTable('conversation_files')
      .addColumn('conversation_id', 'text', column =>
        column.notNull().references('conversations.id').onDelete('cascade'),
      )
      .addColumn('content_id', 'text', column => column.notNull())
      .addPrimaryKeyConstraint('conversation_files_key', ['conversation_id', 'content_id'])
      .execute()
  },
}
