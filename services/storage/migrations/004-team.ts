import type { Migration } from '../migrate'

export const team: Migration = {
  number: 4,
  name: 'integrations',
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
  },
}
