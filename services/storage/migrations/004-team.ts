// The first tables of what a team shares: integrations, conversations, comments, AI teammates and metrics.

import type { Migration } from '../records'

/**
 * Builds the tables for what a team works with, on top of the workspaces, members, projects and
 * artifacts of the earlier migrations, which have to exist already for the references to hold.
 * Within it, conversations come before their members, messages and files, and teammates before
 * their assignments and talk. Lists that grow, such as messages, comments and turns, have a serial
 * as primary key to give them an order. Names and ids of authors are stored as plain text beside
 * what they wrote, so these rows do not depend on a member row.
 */
export const team: Migration = {
  number: 4,
  name: 'integrations, presence, conversations, comments, teammates, metrics',
  async up(tx, types) {
    const { schema } = tx
    // The key allows one connection of a tool in each workspace. Connecting the same tool again
    // has to update the row, as a second insert fails.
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
    // A call refers to the workspace but not to the integrations row, so the record of calls stays
    // when a tool is disconnected by deleting that row. The latency and the message may be null.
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
    // For one tool in one workspace the entries lie in serial order, so the last few calls can be
    // read from the end of that range without sorting.
    await schema
      .createIndex('integration_calls_tool')
      .on('integration_calls')
      .columns(['workspace_id', 'tool_id', 'serial'])
      .execute()

    // The member_id is both primary key and reference, so a member has one row at most, and a new
    // report replaces the old one instead of adding to it. The row goes when the member row is
    // deleted, but not when a member is only marked by removed_at. The project_id is not checked
    // and may name a project that is gone.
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
    // The text in about identifies a conversation within its workspace, so code that opens one
    // must build that text in the same way each time. Two callers that open the same conversation
    // at once cannot both insert it: the second is refused and has to read the first one's row.
    // The last_message cannot refer to messages at this point, because that table is created later
    // and itself refers to this one.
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
    // The member's name is stored here and member_id has no reference, so this row remains when
    // the member row is deleted. The read_up_to has no default and cannot be null, so joining
    // someone to a conversation needs a starting position.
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
    // The client_id makes sending repeatable. If an author sends a message with client_id "a1"
    // and, having got no answer, sends it again to the same conversation, the second insert breaks
    // the constraint and no double appears. Another author, or the same one in another
    // conversation, may use "a1" freely. The id is unique across the whole table.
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
    // Puts a conversation's messages in serial order, so a page before or after a known message is
    // one range of the index, even when several have the same created_at.
    await schema.createIndex('messages_order').on('messages').columns(['conversation_id', 'serial']).execute()
    // Records which contents belong to which conversation. The same content may be listed under
    // several conversations, but once in each. Deleting a conversation removes these links and
    // leaves the rows in contents alone.
    await schema
      .createTable('conversation_files')
      .addColumn('conversation_id', 'text', column =>
        column.notNull().references('conversations.id').onDelete('cascade'),
      )
      .addColumn('content_id', 'text', column => column.notNull())
      .addPrimaryKeyConstraint('conversation_files_key', ['conversation_id', 'content_id'])
      .execute()

    // Comments go with their artifact, which in turn goes with its project. The parent_id is not a
    // reference, so deleting a comment does not remove the replies to it; they keep an id that
    // leads nowhere unless the caller deletes them too. The version is a number that may be null
    // and is not checked against artifact_versions.
    await schema
      .createTable('comments')
      .addColumn('serial', types.serial, column => column.primaryKey())
      .addColumn('id', 'text', column => column.notNull().unique())
      .addColumn('artifact_id', 'text', column =>
        column.notNull().references('artifacts.id').onDelete('cascade'),
      )
      .addColumn('author_id', 'text', column => column.notNull())
      .addColumn('author_name', 'text', column => column.notNull())
      .addColumn('parent_id', 'text')
      .addColumn('version', 'integer')
      .addColumn('text', 'text', column => column.notNull())
      .addColumn('anchor', 'text')
      .addColumn('resolved', 'integer', column => column.notNull())
      .addColumn('sent_as_change_request', 'integer', column => column.notNull())
      .addColumn('run_id', 'text')
      .addColumn('created_at', 'text', column => column.notNull())
      .execute()
    await schema.createIndex('comments_artifact').on('comments').columns(['artifact_id', 'serial']).execute()

    // Setting removed_at keeps the row, and with it the assignments and talk that refer to it.
    // Deleting the row would take both away through their cascades. Queries for present teammates
    // therefore have to leave out rows with a removed_at.
    await schema
      .createTable('teammates')
      .addColumn('serial', types.serial, column => column.primaryKey())
      .addColumn('id', 'text', column => column.notNull().unique())
      .addColumn('workspace_id', 'text', column =>
        column.notNull().references('workspaces.id').onDelete('cascade'),
      )
      .addColumn('preset', 'text', column => column.notNull())
      .addColumn('name', 'text', column => column.notNull())
      .addColumn('role_title', 'text', column => column.notNull())
      .addColumn('prompt', 'text', column => column.notNull())
      .addColumn('skills', 'text', column => column.notNull())
      .addColumn('owns', 'text', column => column.notNull())
      .addColumn('tools', 'text', column => column.notNull())
      .addColumn('paused', 'integer', column => column.notNull())
      .addColumn('paired_member_id', 'text')
      .addColumn('removed_at', 'text')
      .execute()
    await schema
      .createIndex('teammates_workspace')
      .on('teammates')
      .columns(['workspace_id', 'serial'])
      .execute()
    // An assignment has two parents and goes when either the teammate or the project is deleted.
    // The run_id and stage_number are unchecked, so it may name a run that does not exist.
    await schema
      .createTable('assignments')
      .addColumn('serial', types.serial, column => column.primaryKey())
      .addColumn('id', 'text', column => column.notNull().unique())
      .addColumn('teammate_id', 'text', column =>
        column.notNull().references('teammates.id').onDelete('cascade'),
      )
      .addColumn('project_id', 'text', column =>
        column.notNull().references('projects.id').onDelete('cascade'),
      )
      .addColumn('stage_number', 'integer', column => column.notNull())
      .addColumn('title', 'text', column => column.notNull())
      .addColumn('status', 'text', column => column.notNull())
      .addColumn('waiting_reason', 'text')
      .addColumn('run_id', 'text')
      .addColumn('last_nudged_at', 'text')
      .addColumn('done_at', 'text')
      .execute()
    // Unfinished work has a null done_at, and those entries lie together within a teammate's part
    // of the index, so they can be found without reading through what is done.
    await schema
      .createIndex('assignments_teammate')
      .on('assignments')
      .columns(['teammate_id', 'done_at'])
      .execute()
    // Keeps talk with a teammate apart from the conversations between members. It hangs directly
    // on the teammate, with no row in conversations and no reading position.
    await schema
      .createTable('talk_messages')
      .addColumn('serial', types.serial, column => column.primaryKey())
      .addColumn('id', 'text', column => column.notNull().unique())
      .addColumn('teammate_id', 'text', column =>
        column.notNull().references('teammates.id').onDelete('cascade'),
      )
      .addColumn('author', 'text', column => column.notNull())
      .addColumn('author_id', 'text', column => column.notNull())
      .addColumn('text', 'text', column => column.notNull())
      .addColumn('created_at', 'text', column => column.notNull())
      .execute()
    await schema
      .createIndex('talk_messages_teammate')
      .on('talk_messages')
      .columns(['teammate_id', 'serial'])
      .execute()

    // The run_id has no reference, so a turn outlasts its run and goes only with the project;
    // figures over time do not shrink when a run is deleted. A null cost_usd differs from zero:
    // SQL sums and averages skip it. For turns costing 0.50, null and 0.25 the sum is 0.75 and the
    // average 0.375, not 0.25.
    await schema
      .createTable('agent_turns')
      .addColumn('serial', types.serial, column => column.primaryKey())
      .addColumn('run_id', 'text', column => column.notNull())
      .addColumn('project_id', 'text', column =>
        column.notNull().references('projects.id').onDelete('cascade'),
      )
      .addColumn('stage_number', 'integer', column => column.notNull())
      .addColumn('agent', 'text', column => column.notNull())
      .addColumn('model', 'text')
      .addColumn('task_id', 'text')
      .addColumn('finished_at', 'text', column => column.notNull())
      .addColumn('duration_ms', types.bigint, column => column.notNull())
      .addColumn('status', 'text', column => column.notNull())
      .addColumn('error', 'text')
      .addColumn('tokens', types.bigint, column => column.notNull())
      .addColumn('cost_usd', 'double precision')
      .execute()
    // Supports reading a project's turns within a span of time. The text in finished_at has to
    // sort by time for such a range to be right.
    await schema
      .createIndex('agent_turns_project')
      .on('agent_turns')
      .columns(['project_id', 'finished_at'])
      .execute()
    // The stage is required but the run may be null, so an intervention can be recorded for a
    // stage without naming a run.
    await schema
      .createTable('interventions')
      .addColumn('serial', types.serial, column => column.primaryKey())
      .addColumn('project_id', 'text', column =>
        column.notNull().references('projects.id').onDelete('cascade'),
      )
      .addColumn('stage_number', 'integer', column => column.notNull())
      .addColumn('run_id', 'text')
      .addColumn('kind', 'text', column => column.notNull())
      .addColumn('note', 'text')
      .addColumn('at', 'text', column => column.notNull())
      .execute()
    await schema
      .createIndex('interventions_project')
      .on('interventions')
      .columns(['project_id', 'at'])
      .execute()
    // The project is the primary key, so there is one estimate for a project, and a newer one has
    // to overwrite it. The source_stage says which stage number it came from.
    await schema
      .createTable('estimates')
      .addColumn('project_id', 'text', column =>
        column.primaryKey().references('projects.id').onDelete('cascade'),
      )
      .addColumn('source_stage', 'integer', column => column.notNull())
      .addColumn('stages', 'text', column => column.notNull())
      .execute()
    // Holds one figure for each stage of a project. The iteration is not part of the key, so the
    // time of later iterations shares the row with that of the first. Writers have to add to an
    // existing row, since a second insert for the same stage fails.
    await schema
      .createTable('stage_activity')
      .addColumn('project_id', 'text', column =>
        column.notNull().references('projects.id').onDelete('cascade'),
      )
      .addColumn('stage_number', 'integer', column => column.notNull())
      .addColumn('active_seconds', types.bigint, column => column.notNull())
      .addPrimaryKeyConstraint('stage_activity_key', ['project_id', 'stage_number'])
      .execute()
    // A report's content is stored in the row itself, not through contents as for artifact
    // versions, so it is deleted together with the project. Both ends of its period are required.
    // Queries that only list reports do well to leave out the content column, which may be large.
    await schema
      .createTable('reports')
      .addColumn('serial', types.serial, column => column.primaryKey())
      .addColumn('id', 'text', column => column.notNull().unique())
      .addColumn('project_id', 'text', column =>
        column.notNull().references('projects.id').onDelete('cascade'),
      )
      .addColumn('kind', 'text', column => column.notNull())
      .addColumn('format', 'text', column => column.notNull())
      .addColumn('title', 'text', column => column.notNull())
      .addColumn('from_at', 'text', column => column.notNull())
      .addColumn('to_at', 'text', column => column.notNull())
      .addColumn('file_name', 'text', column => column.notNull())
      .addColumn('content', 'text', column => column.notNull())
      .addColumn('created_at', 'text', column => column.notNull())
      .execute()
    // Lists a project's reports in the order they were added, whatever periods they cover.
    await schema.createIndex('reports_project').on('reports').columns(['project_id', 'serial']).execute()
  },
}
