// The workspace's secrets. They arrive sealed and leave sealed, and are only opened by the application, with a key that
// gateway-keys.ts gives to its user.

import type { Selectable } from 'kysely'
import { z } from 'zod'
import { MOST_SECRET_STAGES } from '../../common/limits'
import { may } from '../../common/roles'
import type { SecretRecord } from '../../main/session/account-records'
import { type House, newId } from '../house'
import { answer } from '../http/answers'
import { readBody, Time } from '../http/body'
import { type App, allowed, type Caller } from '../http/caller'
import { notFound, Refusal } from '../http/refusal'
import { isDuplicate, lockRow } from '../storage/database'
import type { Db } from '../storage/records'
import type { AccountTables } from './tables'

/** A sealed value, with all that its owner's key needs to open it. */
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
/** The numbers of the stages that get the secret. */
const Stages = z.array(z.int().min(1).max(MOST_SECRET_STAGES))
const NewSecret = z.object({
  name: z.string().trim().min(1).max(200),
  scope: z.enum(['workspace', 'project']),
  projectId: z.string().nullish(),
  stages: Stages.default([]),
  envelope: Envelope,
})
type NewSecret = z.infer<typeof NewSecret>
const NewValue = z.object({ envelope: Envelope, stages: Stages.optional() })
type NewValue = z.infer<typeof NewValue>

/** A secret that was sealed anew under another key. `rotatedAt` says which value of it was sealed. */
const RewrappedSecret = z.object({ id: z.string(), envelope: Envelope, rotatedAt: Time.optional() })
type RewrappedSecret = z.infer<typeof RewrappedSecret>
const Rewrapped = z.object({ items: z.array(RewrappedSecret) })

export function secretRoutes(app: App, house: House): void {
  app.get('/secrets', async c => {
    const caller = c.get('caller')
    const project = c.req.query('projectId')
    let query = selectSecrets(house.db, caller)
    // Secrets of the whole workspace have an empty project id.
    if (project) query = query.where('secrets.project_id', 'in', ['', project])
    const rows = await query.execute()
    return answer(
      c,
      rows.map(row => secretVisibleTo(caller, row)),
    )
  })

  app.post('/secrets', allowed('canManageSecrets'), async c => {
    const caller = c.get('caller')
    const id = await addSecret(house, caller, await readBody(c, NewSecret))
    return answer(c, secretRecord(await secretById(house.db, caller, id)), 201)
  })

  app.put('/secrets/:id/value', allowed('canManageSecrets'), async c => {
    const newValue = await readBody(c, NewValue)
    const secret = await replaceValue(house, c.get('caller'), c.req.param('id'), newValue)
    return answer(c, secretRecord(secret))
  })

  app.delete('/secrets/:id', allowed('canManageSecrets'), async c => {
    const removed = await house.db
      .deleteFrom('secrets')
      .where('id', '=', c.req.param('id'))
      .where('workspace_id', '=', c.get('caller').workspaceId)
      .executeTakeFirst()
    if (!removed.numDeletedRows) throw notFound('secret')
    return c.body(null, 204)
  })

  app.post('/secrets/rewrap', allowed('canManageSecrets'), async c => {
    const { items } = await readBody(c, Rewrapped)
    const secrets = await storeRewrapped(house, c.get('caller'), items)
    return answer(c, secrets.map(secretRecord))
  })
}

/** Stores a new secret, and answers its id. */
async function addSecret(house: House, caller: Caller, secret: NewSecret): Promise<string> {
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
  return id
}

async function replaceValue(
  house: House,
  caller: Caller,
  id: string,
  { envelope, stages }: NewValue,
): Promise<SecretRow> {
  const now = house.now().toISOString()
  return house.db.transaction().execute(async tx => {
    await lockRow(tx, 'secrets', id)
    await secretById(tx, caller, id)
    await tx
      .updateTable('secrets')
      .set({
        envelope: JSON.stringify(envelope),
        ...(stages && { stages: JSON.stringify(stages) }),
        updated_by: caller.id,
        updated_at: now,
        rotated_at: now,
        key_rotated_at: now,
      })
      .where('id', '=', id)
      .execute()
    return secretById(tx, caller, id)
  })
}

/** Stores all of them or none: a secret that stayed under the old key could never be opened again. */
function storeRewrapped(house: House, caller: Caller, items: RewrappedSecret[]): Promise<SecretRow[]> {
  const now = house.now().toISOString()
  return house.db.transaction().execute(async tx => {
    for (const item of items) {
      let update = tx
        .updateTable('secrets')
        .set({ envelope: JSON.stringify(item.envelope), key_rotated_at: now })
        .where('id', '=', item.id)
        .where('workspace_id', '=', caller.workspaceId)
      // When the secret has got a newer value since it was sealed anew, that value stays.
      if (item.rotatedAt) update = update.where('rotated_at', '=', item.rotatedAt)
      const updated = await update.executeTakeFirst()
      // Either there is a newer value, or no such secret. This refuses the latter.
      if (!updated.numUpdatedRows) await secretById(tx, caller, item.id)
    }
    return Promise.all(items.map(item => secretById(tx, caller, item.id)))
  })
}

interface SecretRow extends Selectable<AccountTables['secrets']> {
  updated_by_name: string | null
  project_name: string | null
}

const selectSecrets = (db: Db, caller: Caller) =>
  db
    .selectFrom('secrets')
    .leftJoin('users', 'users.id', 'secrets.updated_by')
    .leftJoin('projects', 'projects.id', 'secrets.project_id')
    .selectAll('secrets')
    .select(['users.display_name as updated_by_name', 'projects.name as project_name'])
    .where('secrets.workspace_id', '=', caller.workspaceId)
    .orderBy('secrets.name')
    .orderBy('secrets.project_id')

async function secretById(db: Db, caller: Caller, id: string): Promise<SecretRow> {
  const row = await selectSecrets(db, caller).where('secrets.id', '=', id).executeTakeFirst()
  if (!row) throw notFound('secret')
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

/**
 * The secret as the caller may see it. Whoever may run no stages gets only the values that they set themselves: they
 * may still have the team's key, from a time when they ran stages.
 */
function secretVisibleTo(caller: Caller, row: SecretRow): SecretRecord {
  const secret = secretRecord(row)
  if (may(caller.role, 'canApproveDocuments') || row.updated_by === caller.id) return secret
  return { ...secret, envelope: { ...secret.envelope, ciphertext: '' } }
}

function secretRecord(row: SecretRow): SecretRecord {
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
