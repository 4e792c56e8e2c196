// The workspace's secrets. They arrive sealed and leave sealed: nothing here can open them.

import { z } from 'zod'
import { MOST_SECRET_STAGES } from '../../common/limits'
import { keyIdOf } from '../../common/node/vault-key-id'
import { may } from '../../common/roles'
import type { SecretEnvelope, SecretRecord } from '../../main/session/account-records'
import { type House, newId } from '../house'
import { answer } from '../http/answers'
import { readBody, Time } from '../http/body'
import { type App, allowed, type Caller } from '../http/caller'
import { notFound, Refusal } from '../http/refusal'
import { isDuplicate, lockRow } from '../storage/database'
import type { Db } from '../storage/records'
import { teamKeyOf } from './gateway-keys'

const Envelope = z.object({
  v: z.literal(1),
  alg: z.literal('AES-256-GCM'),
  kdf: z.literal('HKDF-SHA256'),
  keyId: z.string(),
  salt: z.string(),
  iv: z.string(),
  tag: z.string(),
  ciphertext: z.string(),
  wrapIv: z.string(),
  wrapTag: z.string(),
  wrappedKey: z.string(),
})
const Stages = z.array(z.int().min(1).max(MOST_SECRET_STAGES))
const NewSecret = z.object({
  name: z.string().trim().min(1).max(200),
  scope: z.enum(['workspace', 'project']),
  projectId: z.string().nullish(),
  stages: Stages.default([]),
  envelope: Envelope,
})
const NewValue = z.object({ envelope: Envelope, stages: Stages.optional() })
const Rewrapped = z.object({
  items: z.array(z.object({ id: z.string(), envelope: Envelope, rotatedAt: Time.optional() })),
})

const gone = () => notFound('secret')

export function secretRoutes(app: App, house: House): void {
  app.get('/secrets', async c => {
    const caller = c.get('caller')
    const project = c.req.query('projectId')
    let query = listed(house.db, caller)
    if (project) query = query.where('secrets.project_id', 'in', ['', project])
    const rows = await query.execute()
    return answer(
      c,
      rows.map(row => secretFor(caller, row)),
    )
  })

  app.post('/secrets', allowed('canManageSecrets'), async c => {
    const caller = c.get('caller')
    const secret = await readBody(c, NewSecret)
    const projectId = secret.scope === 'project' ? secret.projectId : ''
    if (projectId == null) throw new Refusal('validation_failed', 'Choose the project of this secret.')
    if (projectId !== '') await mustHaveProject(house.db, caller, projectId)
    const now = house.now().toISOString()
    const id = newId('sec')
    try {
      await house.db
        .insertInto('secrets')
        .values({
          id,
          workspace_id: caller.workspaceId,
          scope: secret.scope,
          project_id: projectId,
          name: secret.name,
          stages: JSON.stringify(secret.stages),
          envelope: JSON.stringify(secret.envelope),
          updated_by: caller.id,
          updated_at: now,
          rotated_at: now,
          key_rotated_at: now,
        })
        .execute()
    } catch (error) {
      if (isDuplicate(error)) throw new Refusal('conflict', `There is already a secret named ${secret.name}.`)
      throw error
    }
    return answer(c, secretRecord(await one(house.db, caller, id)), 201)
  })

  app.put('/secrets/:id/value', allowed('canManageSecrets'), async c => {
    const caller = c.get('caller')
    const value = await readBody(c, NewValue)
    const id = c.req.param('id')
    const now = house.now().toISOString()
    const teamKey = house.embedded ? null : await teamKeyOf(house, caller)
    const changed = await house.db.transaction().execute(async tx => {
      await lockRow(tx, 'secrets', id)
      const before = secretRecord(await one(tx, caller, id))
      if (teamKey) mustStayShared(before.envelope, value.envelope, keyIdOf(teamKey))
      await tx
        .updateTable('secrets')
        .set({
          envelope: JSON.stringify(value.envelope),
          ...(value.stages && { stages: JSON.stringify(value.stages) }),
          updated_by: caller.id,
          updated_at: now,
          rotated_at: now,
          key_rotated_at: now,
        })
        .where('id', '=', id)
        .execute()
      return one(tx, caller, id)
    })
    return answer(c, secretRecord(changed))
  })

  app.delete('/secrets/:id', allowed('canManageSecrets'), async c => {
    const removed = await house.db
      .deleteFrom('secrets')
      .where('id', '=', c.req.param('id'))
      .where('workspace_id', '=', c.get('caller').workspaceId)
      .executeTakeFirst()
    if (!removed.numDeletedRows) throw gone()
    return c.body(null, 204)
  })

  // All of them or none: a secret left under the old key could never be opened again.
  app.post('/secrets/rewrap', allowed('canManageSecrets'), async c => {
    const caller = c.get('caller')
    const { items } = await readBody(c, Rewrapped)
    const now = house.now().toISOString()
    const records = await house.db.transaction().execute(async tx => {
      for (const item of items) {
        let change = tx
          .updateTable('secrets')
          .set({ envelope: JSON.stringify(item.envelope), key_rotated_at: now })
          .where('id', '=', item.id)
          .where('workspace_id', '=', caller.workspaceId)
        // Sealed from what the secret held then: a value that it got since is newer, and stays.
        if (item.rotatedAt) change = change.where('rotated_at', '=', item.rotatedAt)
        const changed = await change.executeTakeFirst()
        if (!changed.numUpdatedRows) await one(tx, caller, item.id)
      }
      return Promise.all(items.map(item => one(tx, caller, item.id)))
    })
    return answer(c, records.map(secretRecord))
  })
}

const listed = (db: Db, caller: Caller) =>
  db
    .selectFrom('secrets')
    .leftJoin('users', 'users.id', 'secrets.updated_by')
    .leftJoin('projects', 'projects.id', 'secrets.project_id')
    .selectAll('secrets')
    .select(['users.display_name as updated_by_name', 'projects.name as project_name'])
    .where('secrets.workspace_id', '=', caller.workspaceId)
    .orderBy('secrets.name')
    .orderBy('secrets.project_id')

async function one(db: Db, caller: Caller, id: string) {
  const row = await listed(db, caller).where('secrets.id', '=', id).executeTakeFirst()
  if (!row) throw gone()
  return row
}

async function mustHaveProject(db: Db, caller: Caller, id: string): Promise<void> {
  const project = await db
    .selectFrom('projects')
    .select('id')
    .where('id', '=', id)
    .where('workspace_id', '=', caller.workspaceId)
    .executeTakeFirst()
  if (!project) throw notFound('project')
}

/** Earlier applications know only their user's own key: everybody else's stages would go without the secret. */
function mustStayShared(before: SecretEnvelope, after: SecretEnvelope, teamKeyId: string): void {
  if (before.keyId !== teamKeyId || after.keyId === teamKeyId) return
  throw new Refusal(
    'conflict',
    'Your colleagues’ stages read this secret, too, and your version of Plovin Arbenza would keep the new value from them. Update it, start it again, and rotate the secret then.',
  )
}

/**
 * Whoever runs no stages gets no values but their own: from a time when they did, they may still have the key that a
 * team's secrets are sealed under.
 */
function secretFor(caller: Caller, row: Awaited<ReturnType<typeof one>>): SecretRecord {
  const secret = secretRecord(row)
  if (may(caller.role, 'canApproveDocuments') || row.updated_by === caller.id) return secret
  return { ...secret, envelope: { ...secret.envelope, ciphertext: '' } }
}

function secretRecord(row: Awaited<ReturnType<typeof one>>): SecretRecord {
  return {
    id: row.id,
    name: row.name,
    scope: row.scope,
    projectId: row.project_id || null,
    projectName: row.project_name,
    stages: JSON.parse(row.stages),
    envelope: JSON.parse(row.envelope),
    updatedBy: row.updated_by_name ? { name: row.updated_by_name } : null,
    updatedAt: row.updated_at,
    rotatedAt: row.rotated_at,
    keyRotatedAt: row.key_rotated_at,
  }
}
