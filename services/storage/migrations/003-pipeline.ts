// The first tables of projects: stages and runs with their logs, artifacts, build phases, iterations and templates.

import type { Migration } from '../records'

/**
 * Builds the tables around a project, on top of the workspaces that migration 2 creates. Deletion
 * runs down chains of cascades: a project row takes its runs and their logs, its artifacts and
 * their versions, and its phases and their tasks with it, while contents and templates hang on the
 * workspace. Parents are therefore created before their children. Links such as last_run_id,
 * content_id and template_id are plain text without a reference, so the database neither checks
 * them nor clears them. Where a table has a serial, it is the primary key and gives rows an order
 * that does not depend on their times.
 */
export const pipeline: Migration = {
  number: 3,
  name: 'projects, stages, runs, artifacts, phases, iterations, backlog, templates, audit',
  async up(tx, { bigint, serial }) {
    const { schema } = tx
    // Setting deleted_at only marks the row. The cascades of the tables below run when the row
    // itself is deleted, so a marked project keeps its stages, runs and artifacts. The template's
    // id, name and version are stored here without a reference, so they stay as they are when the
    // template row changes or goes.
    await schema
      .createTable('projects')
      .addColumn('id', 'text', column => column.primaryKey())
      .addColumn('workspace_id', 'text', column =>
        column.notNull().references('workspaces.id').onDelete('cascade'),
      )
      .addColumn('name', 'text', column => column.notNull())
      .addColumn('premise', 'text', column => column.notNull())
      .addColumn('description', 'text')
      .addColumn('repository', 'text')
      .addColumn('repository_url', 'text')
      .addColumn('branch', 'text', column => column.notNull())
      .addColumn('owner', 'text', column => column.notNull())
      .addColumn('created_at', 'text', column => column.notNull())
      .addColumn('paused', 'integer', column => column.notNull())
      .addColumn('follow_up', 'integer')
      .addColumn('iteration', 'integer', column => column.notNull())
      .addColumn('kind', 'text', column => column.notNull())
      .addColumn('loop', 'text')
      .addColumn('template_id', 'text')
      .addColumn('template_name', 'text')
      .addColumn('template_version', 'integer')
      .addColumn('pipeline_file', 'text')
      .addColumn('last_activity', 'text', column => column.notNull())
      .addColumn('card', 'text', column => column.notNull())
      .addColumn('deleted_at', 'text')
      .execute()
    // With the workspace first, one range of the index holds a workspace's projects already sorted
    // by last_activity, and the latest can be read from its end without a sort.
    await schema
      .createIndex('projects_recent')
      .on('projects')
      .columns(['workspace_id', 'last_activity'])
      .execute()
    // Finds the projects that name a template. As template_id is no foreign key, code that needs
    // to know whether a template is in use has to ask with such a query.
    await schema.createIndex('projects_template').on('projects').column('template_id').execute()

    // The key is the project and the stage number, without the iteration. Stage 3 of a project
    // thus has one row, which is updated when a later iteration reaches it, and a second row for
    // stage 3 fails. Since the key starts with project_id, it also serves to list a project's
    // stages in order.
    await schema
      .createTable('stages')
      .addColumn('project_id', 'text', column =>
        column.notNull().references('projects.id').onDelete('cascade'),
      )
      .addColumn('number', 'integer', column => column.notNull())
      .addColumn('template_stage_id', 'text', column => column.notNull())
      .addColumn('name', 'text', column => column.notNull())
      .addColumn('kind', 'text', column => column.notNull())
      .addColumn('mode', 'text')
      .addColumn('status', 'text', column => column.notNull())
      .addColumn('tools', 'text', column => column.notNull())
      .addColumn('gate_mode', 'text', column => column.notNull())
      .addColumn('max_attempts', 'integer', column => column.notNull())
      .addColumn('artifact_name', 'text', column => column.notNull())
      .addColumn('approved_at', 'text')
      .addColumn('approved_by', 'text')
      .addColumn('gate_reasons', 'text', column => column.notNull())
      .addColumn('last_run_id', 'text')
      .addColumn('last_run_at', 'text')
      .addColumn('carried_from', 'integer')
      .addColumn('stale', 'integer', column => column.notNull())
      .addColumn('iteration', 'integer')
      .addColumn('loop_return', 'text')
      .addColumn('completed_in', 'integer')
      .addColumn('returns', 'integer', column => column.notNull())
      .addPrimaryKeyConstraint('stages_key', ['project_id', 'number'])
      .execute()

    // Keeps approvals as rows of their own, while a stage row has room for just one approved_at
    // and approved_by. Nothing here is unique but the id, so the same stage can be approved again,
    // in the same iteration or a later one, without overwriting the earlier row.
    await schema
      .createTable('approvals')
      .addColumn('id', 'text', column => column.primaryKey())
      .addColumn('project_id', 'text', column =>
        column.notNull().references('projects.id').onDelete('cascade'),
      )
      .addColumn('stage_number', 'integer', column => column.notNull())
      .addColumn('iteration', 'integer', column => column.notNull())
      .addColumn('approved_by', 'text', column => column.notNull())
      .addColumn('approved_at', 'text', column => column.notNull())
      .addColumn('body', 'text', column => column.notNull())
      .execute()
    // Within one stage the rows lie in order of approved_at, so the latest approval is the last
    // entry for that project and stage.
    await schema
      .createIndex('approvals_stage')
      .on('approvals')
      .columns(['project_id', 'stage_number', 'approved_at'])
      .execute()

    // The serial is the primary key, yet id has to be unique as well, because run_logs refers to
    // it and a foreign key needs a unique target. Run numbers count within a stage and not within
    // an iteration: if stage 2 has runs 1 to 4 from iteration 1, its first run in iteration 2
    // cannot be number 1 again. When two writers pick the same next number, the constraint refuses
    // the second.
    await schema
      .createTable('runs')
      .addColumn('id', 'text', column => column.notNull().unique())
      .addColumn('serial', serial, column => column.primaryKey())
      .addColumn('workspace_id', 'text', column => column.references('workspaces.id').onDelete('cascade'))
      .addColumn('project_id', 'text', column =>
        column.notNull().references('projects.id').onDelete('cascade'),
      )
      .addColumn('stage_number', 'integer', column => column.notNull())
      .addColumn('number', 'integer', column => column.notNull())
      .addColumn('iteration', 'integer', column => column.notNull())
      .addColumn('status', 'text', column => column.notNull())
      .addColumn('trigger', 'text', column => column.notNull())
      .addColumn('triggered_by', 'text')
      .addColumn('teammate_id', 'text')
      .addColumn('attempt', 'integer', column => column.notNull())
      .addColumn('inputs', 'text', column => column.notNull())
      .addColumn('created_at', 'text', column => column.notNull())
      .addColumn('started_at', 'text')
      .addColumn('finished_at', 'text')
      .addColumn('duration_ms', bigint)
      .addColumn('pause_mode', 'text')
      .addColumn('error', 'text')
      .addColumn('cost', 'text')
      .addColumn('outputs', 'text', column => column.notNull())
      .addColumn('hold_reasons', 'text', column => column.notNull())
      .addColumn('log_lines', 'integer', column => column.notNull())
      .addUniqueConstraint('runs_number', ['project_id', 'stage_number', 'number'])
      .execute()
    // Sorting by serial gives runs a strict order even when two have the same created_at. A run
    // whose workspace_id is null is not found by a search for a workspace, though the index below
    // still finds it by its project.
    await schema.createIndex('runs_recent').on('runs').columns(['workspace_id', 'serial']).execute()
    await schema.createIndex('runs_project').on('runs').columns(['project_id', 'serial']).execute()

    // Lines are numbered within their run, so a repeated seq for one run fails instead of storing
    // the line twice. The key also serves reading on from a known place: the lines of a run with a
    // seq above 120 are one unbroken range of it.
    await schema
      .createTable('run_logs')
      .addColumn('run_id', 'text', column => column.notNull().references('runs.id').onDelete('cascade'))
      .addColumn('seq', 'integer', column => column.notNull())
      .addColumn('stream', 'text', column => column.notNull())
      .addColumn('tool_invocation_id', 'text')
      .addColumn('ts', 'text', column => column.notNull())
      .addColumn('text', 'text', column => column.notNull())
      .addPrimaryKeyConstraint('run_logs_key', ['run_id', 'seq'])
      .execute()
    // Without this index, reading one stream of a run would go through the lines of its other
    // streams too. With seq last, the lines found come out in order.
    await schema.createIndex('run_logs_stream').on('run_logs').columns(['run_id', 'stream', 'seq']).execute()
    // Holds only the lines that belong to a tool invocation, which keeps the index smaller and
    // spares the other lines the cost of being added to it. A search for a given
    // tool_invocation_id can use it, since equality with a value rules out null; a search for
    // lines without one cannot.
    await schema
      .createIndex('run_logs_tool')
      .on('run_logs')
      .columns(['run_id', 'tool_invocation_id', 'seq'])
      .where('tool_invocation_id', 'is not', null)
      .execute()

    // Describes a piece of content by type, size and checksum; the table has no column for the
    // bytes themselves. The token_hash is unique but may be null, and nulls do not clash, so many
    // rows can be without a token while two cannot share one.
    await schema
      .createTable('contents')
      .addColumn('id', 'text', column => column.primaryKey())
      .addColumn('workspace_id', 'text', column =>
        column.notNull().references('workspaces.id').onDelete('cascade'),
      )
      .addColumn('content_type', 'text', column => column.notNull())
      .addColumn('size_bytes', bigint, column => column.notNull())
      .addColumn('checksum', 'text')
      .addColumn('token_hash', 'text', column => column.unique())
      .addColumn('expires_at', 'text')
      .execute()
    // Lets expired rows be found without reading the whole table. Rows with a null expires_at fall
    // outside a comparison with a time.
    await schema.createIndex('contents_expiry').on('contents').column('expires_at').execute()

    // The current_version is a plain number that the database does not check against
    // artifact_versions, so adding a version and moving this number belong in one transaction. An
    // approval is stored both here and on the version, and the two columns are not tied to each
    // other either.
    await schema
      .createTable('artifacts')
      .addColumn('id', 'text', column => column.primaryKey())
      .addColumn('workspace_id', 'text', column =>
        column.notNull().references('workspaces.id').onDelete('cascade'),
      )
      .addColumn('project_id', 'text', column =>
        column.notNull().references('projects.id').onDelete('cascade'),
      )
      .addColumn('stage_number', 'integer', column => column.notNull())
      .addColumn('file_name', 'text', column => column.notNull())
      .addColumn('content_type', 'text', column => column.notNull())
      .addColumn('current_version', 'integer', column => column.notNull())
      .addColumn('approval', 'text', column => column.notNull())
      .addColumn('approved_at', 'text')
      .addColumn('created_at', 'text', column => column.notNull())
      .addColumn('updated_at', 'text', column => column.notNull())
      .execute()
    // The index is not unique, so the table itself accepts two artifacts with the same file name
    // in one stage.
    await schema
      .createIndex('artifacts_project')
      .on('artifacts')
      .columns(['project_id', 'stage_number', 'file_name'])
      .execute()

    // Versions are numbered within their artifact: version 2 can exist once for each artifact, and
    // a second insert of it fails. The content_id has no reference to contents. Deleting a version
    // therefore leaves the content row behind, and deleting the content row is not stopped by a
    // version that still names it.
    await schema
      .createTable('artifact_versions')
      .addColumn('artifact_id', 'text', column =>
        column.notNull().references('artifacts.id').onDelete('cascade'),
      )
      .addColumn('version', 'integer', column => column.notNull())
      .addColumn('note', 'text')
      .addColumn('produced_by_run_id', 'text')
      .addColumn('approval', 'text', column => column.notNull())
      .addColumn('content_id', 'text', column => column.notNull())
      .addColumn('checksum', 'text', column => column.notNull())
      .addColumn('size_bytes', bigint, column => column.notNull())
      .addColumn('created_at', 'text', column => column.notNull())
      .addPrimaryKeyConstraint('artifact_versions_key', ['artifact_id', 'version'])
      .execute()

    // Phases belong to an iteration of a project through its number, not through the id of a row
    // in iterations. Features, exit criteria and risks are required text, so an insert has to pass
    // a value even when there is nothing to list. The weeks may hold a fraction such as 1.5, or
    // null.
    await schema
      .createTable('phases')
      .addColumn('id', 'text', column => column.primaryKey())
      .addColumn('project_id', 'text', column =>
        column.notNull().references('projects.id').onDelete('cascade'),
      )
      .addColumn('iteration', 'integer', column => column.notNull())
      .addColumn('number', 'integer', column => column.notNull())
      .addColumn('name', 'text', column => column.notNull())
      .addColumn('kind', 'text')
      .addColumn('status', 'text', column => column.notNull())
      .addColumn('features', 'text', column => column.notNull())
      .addColumn('weeks', 'real')
      .addColumn('exit_criteria', 'text', column => column.notNull())
      .addColumn('risks', 'text', column => column.notNull())
      .execute()
    await schema.createIndex('phases_project').on('phases').columns(['project_id', 'iteration']).execute()

    // Comes after phases because phase_id refers to them. A task goes when either its phase or its
    // project is deleted, so replacing a phase by deleting and inserting it would lose its tasks;
    // changing the row in place keeps them.
    await schema
      .createTable('tasks')
      .addColumn('id', 'text', column => column.notNull().unique())
      .addColumn('serial', serial, column => column.primaryKey())
      .addColumn('project_id', 'text', column =>
        column.notNull().references('projects.id').onDelete('cascade'),
      )
      .addColumn('phase_id', 'text', column => column.notNull().references('phases.id').onDelete('cascade'))
      .addColumn('external_id', 'text')
      .addColumn('name', 'text', column => column.notNull())
      .addColumn('status', 'text', column => column.notNull())
      .addColumn('steps', 'text', column => column.notNull())
      .addColumn('files_changed', 'text', column => column.notNull())
      .addColumn('pull_request', 'text')
      .addColumn('origin', 'text', column => column.notNull())
      .addColumn('finding_id', 'text')
      .addColumn('commit_sha', 'text')
      .addColumn('reason', 'text')
      .execute()
    await schema.createIndex('tasks_phase').on('tasks').column('phase_id').execute()
    // Leads from a finding back to the tasks that name it. It is not unique, so several tasks can
    // share one finding_id.
    await schema.createIndex('tasks_finding').on('tasks').column('finding_id').execute()

    // A project has one row for each iteration number. Other tables store that number without a
    // reference to this one, so renumbering an iteration here would not carry over to its runs,
    // phases or approvals. The unique constraint also serves lookups by project.
    await schema
      .createTable('iterations')
      .addColumn('id', 'text', column => column.primaryKey())
      .addColumn('project_id', 'text', column =>
        column.notNull().references('projects.id').onDelete('cascade'),
      )
      .addColumn('number', 'integer', column => column.notNull())
      .addColumn('status', 'text', column => column.notNull())
      .addColumn('features', 'text', column => column.notNull())
      .addColumn('shipped_at', 'text')
      .addColumn('target_date', 'text')
      .addColumn('current_stage', 'integer')
      .addColumn('stages_done', 'integer')
      .addColumn('stages_total', 'integer')
      .addUniqueConstraint('iterations_number', ['project_id', 'number'])
      .execute()

    // The iteration in which an item was created is required, while its target may stay null until
    // one is chosen. Neither is checked against the iterations table.
    await schema
      .createTable('backlog')
      .addColumn('id', 'text', column => column.notNull().unique())
      .addColumn('serial', serial, column => column.primaryKey())
      .addColumn('project_id', 'text', column =>
        column.notNull().references('projects.id').onDelete('cascade'),
      )
      .addColumn('kind', 'text', column => column.notNull())
      .addColumn('title', 'text', column => column.notNull())
      .addColumn('description', 'text')
      .addColumn('status', 'text', column => column.notNull())
      .addColumn('source_type', 'text', column => column.notNull())
      .addColumn('source_id', 'text')
      .addColumn('created_iteration', 'integer', column => column.notNull())
      .addColumn('target_iteration', 'integer')
      .execute()
    await schema.createIndex('backlog_project').on('backlog').columns(['project_id', 'serial']).execute()

    // The built_in_key may be null, and nulls do not clash in the unique constraint. A workspace
    // can thus have ten templates without a key, but a second one with the key of an existing
    // template is refused, which stops a built-in template from being added twice.
    await schema
      .createTable('templates')
      .addColumn('id', 'text', column => column.notNull().unique())
      .addColumn('serial', serial, column => column.primaryKey())
      .addColumn('workspace_id', 'text', column =>
        column.notNull().references('workspaces.id').onDelete('cascade'),
      )
      .addColumn('name', 'text', column => column.notNull())
      .addColumn('description', 'text', column => column.notNull())
      .addColumn('is_default', 'integer', column => column.notNull())
      .addColumn('kind', 'text', column => column.notNull())
      .addColumn('loop', 'text')
      .addColumn('stages', 'text', column => column.notNull())
      .addColumn('version', 'integer', column => column.notNull())
      .addColumn('status', 'text', column => column.notNull())
      .addColumn('built_in_key', 'text')
      .addColumn('created_at', 'text', column => column.notNull())
      .addColumn('updated_at', 'text', column => column.notNull())
      .addColumn('updated_by', 'text')
      // Also finds a workspace's templates.
      .addUniqueConstraint('templates_built_in', ['workspace_id', 'built_in_key'])
      .execute()

    // Events have no id of their own and are told apart by their serial. The target_id is not a
    // reference, so an event can go on naming something that has been deleted. The events
    // themselves go with the project row, but stay while the project is merely marked by
    // deleted_at.
    await schema
      .createTable('audit_events')
      .addColumn('serial', serial, column => column.primaryKey())
      .addColumn('project_id', 'text', column =>
        column.notNull().references('projects.id').onDelete('cascade'),
      )
      .addColumn('action', 'text', column => column.notNull())
      .addColumn('target_id', 'text', column => column.notNull())
      .addColumn('metadata', 'text', column => column.notNull())
      .addColumn('actor', 'text', column => column.notNull())
      .addColumn('at', 'text', column => column.notNull())
      .execute()
    await schema
      .createIndex('audit_events_project')
      .on('audit_events')
      .columns(['project_id', 'serial'])
      .execute()
  },
}
