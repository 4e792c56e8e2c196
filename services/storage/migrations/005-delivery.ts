// The first tables of what later stages do with the code: checks, validation and deployments.

import type { Migration } from '../records'

/**
 * Tables are made parents first: findings refers to checks, so checks has to exist before it, and
 * runs and projects must be there before this migration starts. Deletion follows the same
 * references. Removing a run removes its checks, scenarios and requirement checks, and the
 * findings go with their checks. Removing a project removes its deployments, environments and
 * release notes. The types for serial and bigint columns are passed in by the caller.
 */
export const delivery: Migration = {
  number: 5,
  name: 'checks, findings, validation, deployments, environments',
  async up(tx, { bigint, serial }) {
    const { schema } = tx
    await schema
      .createTable('checks')
      .addColumn('serial', serial, column => column.primaryKey())
      .addColumn('id', 'text', column => column.notNull().unique())
      .addColumn('run_id', 'text', column => column.notNull().references('runs.id').onDelete('cascade'))
      .addColumn('tool_id', 'text', column => column.notNull())
      .addColumn('name', 'text', column => column.notNull())
      .addColumn('status', 'text', column => column.notNull())
      .addColumn('summary', 'text')
      .addColumn('duration_ms', bigint)
      .execute()
    // With run_id first and serial second, the checks of one run lie together in serial order and
    // can be read without a separate sort.
    await schema.createIndex('checks_run').on('checks').columns(['run_id', 'serial']).execute()
    // A finding needs a resolution from the moment it is inserted, as the column has no default,
    // but the reason, the person and the time may stay null. File and line may be null too, so a
    // finding need not point to a place in the code.
    await schema
      .createTable('findings')
      .addColumn('serial', serial, column => column.primaryKey())
      .addColumn('id', 'text', column => column.notNull().unique())
      .addColumn('check_id', 'text', column => column.notNull().references('checks.id').onDelete('cascade'))
      .addColumn('severity', 'text', column => column.notNull())
      .addColumn('title', 'text', column => column.notNull())
      .addColumn('file', 'text')
      .addColumn('line', 'integer')
      .addColumn('rule', 'text')
      .addColumn('snippet', 'text')
      .addColumn('fix_hint', 'text')
      .addColumn('resolution', 'text', column => column.notNull())
      .addColumn('resolution_reason', 'text')
      .addColumn('resolved_by', 'text')
      .addColumn('resolved_at', 'text')
      .execute()
    // Besides reading the findings of a check in order, this lets the cascade from checks find
    // them without a scan of the table.
    await schema.createIndex('findings_check').on('findings').columns(['check_id', 'serial']).execute()

    // A key may occur once in a run: a second row with the same run_id and key is rejected, while
    // another run can use that key again. The constraint's index begins with run_id, so scenarios
    // can be looked up by run without an index like checks_run.
    await schema
      .createTable('scenarios')
      .addColumn('serial', serial, column => column.primaryKey())
      .addColumn('id', 'text', column => column.notNull().unique())
      .addColumn('run_id', 'text', column => column.notNull().references('runs.id').onDelete('cascade'))
      .addColumn('key', 'text', column => column.notNull())
      .addColumn('feature', 'text', column => column.notNull())
      .addColumn('name', 'text', column => column.notNull())
      .addColumn('status', 'text', column => column.notNull())
      .addColumn('passed_on_retry', 'integer', column => column.notNull())
      .addColumn('duration_ms', bigint)
      .addColumn('error', 'text')
      .addUniqueConstraint('scenarios_key', ['run_id', 'key'])
      .execute()
    // The requirement's text is stored beside its id, and the id has no foreign key, so a row
    // stays readable by itself and the database doesn't check that the requirement exists. A run
    // can hold one row for each requirement.
    await schema
      .createTable('requirement_checks')
      .addColumn('serial', serial, column => column.primaryKey())
      .addColumn('id', 'text', column => column.notNull().unique())
      .addColumn('run_id', 'text', column => column.notNull().references('runs.id').onDelete('cascade'))
      .addColumn('requirement_id', 'text', column => column.notNull())
      .addColumn('requirement_text', 'text', column => column.notNull())
      .addColumn('verified', 'integer', column => column.notNull())
      .addColumn('evidence', 'text', column => column.notNull())
      .addColumn('note', 'text')
      .addUniqueConstraint('requirement_checks_key', ['run_id', 'requirement_id'])
      .execute()

    // A deployment is tied to its project alone. The ids in run_ids are plain text without a
    // reference, so deleting a run leaves the deployment and the ids it lists in place.
    await schema
      .createTable('deployments')
      .addColumn('serial', serial, column => column.primaryKey())
      .addColumn('id', 'text', column => column.notNull().unique())
      .addColumn('project_id', 'text', column =>
        column.notNull().references('projects.id').onDelete('cascade'),
      )
      .addColumn('environment', 'text', column => column.notNull())
      .addColumn('route', 'text', column => column.notNull())
      .addColumn('image_tag', 'text')
      .addColumn('commit_sha', 'text')
      .addColumn('source', 'text')
      .addColumn('steps', 'text', column => column.notNull())
      .addColumn('result', 'text', column => column.notNull())
      .addColumn('run_ids', 'text', column => column.notNull())
      .addColumn('rollback_target', 'text')
      .addColumn('triggered_by', 'text')
      .addColumn('options', 'text')
      .addColumn('created_at', 'text', column => column.notNull())
      .addColumn('finished_at', 'text')
      .execute()
    // Project and environment select the place, and serial orders the deployments within it, so
    // the newest one is found at the end of that range.
    await schema
      .createIndex('deployments_place')
      .on('deployments')
      .columns(['project_id', 'environment', 'serial'])
      .execute()
    // The pair of project and environment is the key, so there is one row for each place. A second
    // insert for the same pair fails, and a change has to update the row that is there.
    await schema
      .createTable('environments')
      .addColumn('project_id', 'text', column =>
        column.notNull().references('projects.id').onDelete('cascade'),
      )
      .addColumn('environment', 'text', column => column.notNull())
      .addColumn('url', 'text')
      .addColumn('host', 'text')
      .addColumn('container', 'text')
      .addColumn('proxy', 'text')
      .addColumn('dns', 'text')
      .addColumn('health', 'text', column => column.notNull())
      .addPrimaryKeyConstraint('environments_key', ['project_id', 'environment'])
      .execute()
    // As project_id is the primary key, a project has at most one row of notes, and no earlier
    // notes are kept beside it.
    await schema
      .createTable('release_notes')
      .addColumn('project_id', 'text', column =>
        column.primaryKey().references('projects.id').onDelete('cascade'),
      )
      .addColumn('version', 'text')
      .addColumn('body', 'text', column => column.notNull())
      .addColumn('updated_at', 'text', column => column.notNull())
      .execute()
  },
}
