// The first tables of people: their accounts, sessions and workspaces, and the secrets that a workspace keeps. What the columns hold is
// explained in services/accounts/tables.ts.

import type { Migration } from '../records'

/**
 * Builds the tables of people in an order set by their foreign keys: users come before sessions
 * and passkeys, and both users and workspaces before members. The statements run one after another
 * on the transaction handed in, and a later one counts on the tables made by those before it.
 * Times are kept as text, so comparing or sorting them follows the clock only while writers keep
 * to one format that sorts by time.
 */
export const accounts: Migration = {
  number: 2,
  name: 'people, sessions, workspace, members, secrets',
  async up(tx, { bigint }) {
    const { schema } = tx
    await schema
      .createTable('users')
      .addColumn('id', 'text', column => column.primaryKey())
      .addColumn('email', 'text', column => column.notNull().unique())
      .addColumn('display_name', 'text', column => column.notNull())
      .addColumn('password', 'text')
      .addColumn('is_active', 'integer', column => column.notNull())
      .addColumn('two_factor', 'integer', column => column.notNull())
      .addColumn('created_at', 'text', column => column.notNull())
      .addColumn('last_login_at', 'text')
      .execute()

    // A session goes when its user row is deleted, through the cascade. The unique refresh_hash
    // means that a lookup by hash finds one session at most, and that storing the same hash twice
    // fails.
    await schema
      .createTable('sessions')
      .addColumn('id', 'text', column => column.primaryKey())
      .addColumn('user_id', 'text', column => column.notNull().references('users.id').onDelete('cascade'))
      .addColumn('kind', 'text', column => column.notNull())
      .addColumn('refresh_hash', 'text', column => column.notNull().unique())
      .addColumn('expires_at', 'text')
      .addColumn('two_factor_at', 'text')
      .addColumn('code_hash', 'text')
      .addColumn('code_sent_at', 'text')
      .addColumn('created_at', 'text', column => column.notNull())
      .execute()
    // A reference does not by itself bring an index in databases such as PostgreSQL and SQLite.
    // Without this one, deleting a user would scan the whole table to find the sessions to cascade
    // to.
    await schema.createIndex('sessions_user').on('sessions').column('user_id').execute()
    // Serves searches by a range of expiry times. A session with a null expires_at does not match
    // a comparison such as "earlier than now", so such a search passes over it.
    await schema.createIndex('sessions_expiry').on('sessions').column('expires_at').execute()

    // One-time links that let a person choose a password.
    await schema
      .createTable('links')
      .addColumn('hash', 'text', column => column.primaryKey())
      .addColumn('email', 'text')
      .addColumn('created_at', 'text', column => column.notNull())
      .addColumn('expires_at', 'text', column => column.notNull())
      .execute()

    // The counter uses the bigint type that the caller supplies. It has no default, so an insert
    // must give its starting value.
    await schema
      .createTable('passkeys')
      .addColumn('id', 'text', column => column.primaryKey())
      .addColumn('user_id', 'text', column => column.notNull().references('users.id').onDelete('cascade'))
      .addColumn('public_key', 'text', column => column.notNull())
      .addColumn('uses', bigint, column => column.notNull())
      .addColumn('created_at', 'text', column => column.notNull())
      .addColumn('last_used_at', 'text')
      .execute()
    await schema.createIndex('passkeys_user').on('passkeys').column('user_id').execute()

    await schema
      .createTable('workspaces')
      .addColumn('id', 'text', column => column.primaryKey())
      .addColumn('name', 'text', column => column.notNull())
      .addColumn('created_at', 'text', column => column.notNull())
      .addColumn('updated_at', 'text', column => column.notNull())
      .addColumn('updated_by', 'text')
      .execute()

    // Here user_id may be null, and its reference has no cascade: a user row cannot be deleted
    // while a member row still points to it. The email is unique within a workspace whatever
    // removed_at says. If a row for one email is marked as removed in workspace A, a second row
    // for it in A still fails, while one in workspace B is accepted.
    await schema
      .createTable('members')
      .addColumn('id', 'text', column => column.primaryKey())
      .addColumn('workspace_id', 'text', column =>
        column.notNull().references('workspaces.id').onDelete('cascade'),
      )
      .addColumn('user_id', 'text', column => column.references('users.id'))
      .addColumn('email', 'text', column => column.notNull())
      .addColumn('role', 'text', column => column.notNull())
      .addColumn('invited_at', 'text')
      .addColumn('invite_expires_at', 'text')
      .addColumn('invite_mailed_at', 'text')
      .addColumn('joined_at', 'text')
      .addColumn('removed_at', 'text')
      .addUniqueConstraint('members_email', ['workspace_id', 'email'])
      .execute()
    await schema.createIndex('members_user').on('members').column('user_id').execute()

    // SQL treats nulls as distinct in a unique constraint, so a null project_id would let one name
    // be stored twice. That is why the column is required. It has no reference, as projects are
    // created by a later migration, so deleting a project row leaves its secrets in place.
    await schema
      .createTable('secrets')
      .addColumn('id', 'text', column => column.primaryKey())
      .addColumn('workspace_id', 'text', column =>
        column.notNull().references('workspaces.id').onDelete('cascade'),
      )
      .addColumn('scope', 'text', column => column.notNull())
      .addColumn('project_id', 'text', column => column.notNull())
      .addColumn('name', 'text', column => column.notNull())
      .addColumn('stages', 'text', column => column.notNull())
      .addColumn('envelope', 'text', column => column.notNull())
      .addColumn('updated_by', 'text', column => column.notNull())
      .addColumn('updated_at', 'text', column => column.notNull())
      .addColumn('rotated_at', 'text', column => column.notNull())
      .addColumn('key_rotated_at', 'text', column => column.notNull())
      .addUniqueConstraint('secrets_name', ['workspace_id', 'project_id', 'name'])
      .execute()
  },
}
