// The AI teammates of a workspace: adding and changing them, pausing them, and removing them.

import type { Selectable } from 'kysely'
import { z } from 'zod'
import { LONGEST } from '../../common/limits'
import type { Teammate } from '../../main/team/records'
import { type House, newId } from '../house'
import { answer } from '../http/answers'
import { readBody } from '../http/body'
import { type App, allowed, type Caller } from '../http/caller'
import { notFound, Refusal } from '../http/refusal'
import type { Db } from '../storage/records'
import { agenticTeam } from './agentic-team'
import { PRESETS } from './presets'
import type { TeamTables } from './tables'

/**
 * Trimmed before it is measured, so spaces alone are no name. Role titles have the same limit.
 */
const Name = z.string().trim().min(1).max(LONGEST.teammateName)
/**
 * A field that is left out stays as it is. Null for `pairedMemberId` is different: it ends the
 * pairing. An empty `owns` is valid and means that the teammate can't be given a stage.
 */
const TeammateChange = z
  .object({
    name: Name,
    roleTitle: Name,
    prompt: z.string().trim().max(LONGEST.teammatePrompt),
    skills: z
      .array(z.object({ name: z.string().trim().min(1).max(200), body: z.string().trim().max(8000) }))
      .max(50),
    owns: z.union([z.literal('all'), z.array(z.int().min(1).max(50))]),
    tools: z.array(z.string().max(80)).max(50),
    pairedMemberId: z.string().nullable(),
  })
  .partial()
/**
 * Name and role title become required again. The other fields may be missing, and the insert fills
 * them with empty values.
 */
const NewTeammate = TeammateChange.required({ name: true, roleTitle: true }).extend({
  preset: z.string().max(80).default('orchestrator'),
})

export function teammateRoutes(app: App, house: House): void {
  const { db } = house

  app.get('/agentic-team', async c => answer(c, await agenticTeam(house, c.get('caller'))))

  app.get('/agentic-team/presets', c => answer(c, PRESETS))

  app.post('/agentic-team/teammates', allowed('canManageMembers'), async c => {
    const caller = c.get('caller')
    const input = await readBody(c, NewTeammate)
    // Checked before the insert, so that a refused pairing leaves no teammate behind.
    await mustBeMember(db, caller, input.pairedMemberId)
    const id = newId('mate')
    await db
      .insertInto('teammates')
      .values({
        id,
        workspace_id: caller.workspaceId,
        preset: input.preset,
        name: input.name,
        role_title: input.roleTitle,
        prompt: input.prompt ?? '',
        skills: JSON.stringify(input.skills ?? []),
        owns: JSON.stringify(input.owns ?? []),
        tools: JSON.stringify(input.tools ?? []),
        paused: 0,
        paired_member_id: input.pairedMemberId ?? null,
        created_at: house.now().toISOString(),
        removed_at: null,
      })
      .execute()
    return answer(c, await readTeammate(house, caller, id), 201)
  })

  app.patch('/agentic-team/teammates/:id', allowed('canManageMembers'), async c => {
    const caller = c.get('caller')
    const { id } = await teammateFor(db, caller, c.req.param('id'))
    const change = await readBody(c, TeammateChange)
    await mustBeMember(db, caller, change.pairedMemberId)
    // Kysely leaves out columns whose value is undefined, and `&&` passes undefined on for lists
    // that weren't sent. An empty list is truthy and is stored as '[]', so { tools: [] } clears
    // the tools and {} changes nothing.
    await db
      .updateTable('teammates')
      .set({
        // Stays the same. Without any column to set, an empty change would be no valid SQL.
        id,
        name: change.name,
        role_title: change.roleTitle,
        prompt: change.prompt,
        skills: change.skills && JSON.stringify(change.skills),
        owns: change.owns && JSON.stringify(change.owns),
        tools: change.tools && JSON.stringify(change.tools),
        paired_member_id: change.pairedMemberId,
      })
      .where('id', '=', id)
      .execute()
    return answer(c, await readTeammate(house, caller, id))
  })

  app.delete('/agentic-team/teammates/:id', allowed('canManageMembers'), async c => {
    const { id } = await teammateFor(db, c.get('caller'), c.req.param('id'))
    // The row is only marked. From then on `teammateFor` doesn't find it, so removing it a second
    // time is refused as not found.
    await db
      .updateTable('teammates')
      .set({ removed_at: house.now().toISOString() })
      .where('id', '=', id)
      .execute()
    return c.body(null, 204)
  })

  // Both routes set a fixed value instead of switching it, so pausing twice leaves the teammate
  // paused. They ask for a different permission than changing or removing one.
  for (const [action, paused] of [
    ['pause', 1],
    ['resume', 0],
  ] as const) {
    app.post(`/agentic-team/teammates/:id/${action}`, allowed('canApproveDocuments'), async c => {
      const caller = c.get('caller')
      const { id } = await teammateFor(db, caller, c.req.param('id'))
      await db.updateTable('teammates').set({ paused }).where('id', '=', id).execute()
      return answer(c, await readTeammate(house, caller, id))
    })
  }
}

/** The teammate's row. Refuses the request when the caller's workspace has no such teammate. */
export async function teammateFor(
  db: Db,
  caller: Caller,
  id: string,
): Promise<Selectable<TeamTables['teammates']>> {
  // An unknown id, another workspace's teammate and a removed one get the same refusal, so the
  // caller can't tell them apart.
  const row = await db
    .selectFrom('teammates')
    .selectAll()
    .where('id', '=', id)
    .where('workspace_id', '=', caller.workspaceId)
    .where('removed_at', 'is', null)
    .executeTakeFirst()
  if (!row) throw notFound('teammate')
  return row
}

async function mustBeMember(db: Db, caller: Caller, memberId: string | null | undefined): Promise<void> {
  // Nothing to check: the pairing is left out or taken away.
  if (!memberId) return
  // Being listed in the workspace isn't enough: a member without a `joined_at` can't be paired.
  const member = await db
    .selectFrom('members')
    .select('id')
    .where('id', '=', memberId)
    .where('workspace_id', '=', caller.workspaceId)
    .where('joined_at', 'is not', null)
    .executeTakeFirst()
  if (!member) throw new Refusal('validation_failed', 'Pair the teammate with a member of this workspace.')
}

/**
 * Picks the teammate out of the overview that the caller would get, so a single one looks just as
 * it does in the list. It has to run after the write, or it would return the old values.
 */
async function readTeammate(house: House, caller: Caller, id: string): Promise<Teammate> {
  const { teammates } = await agenticTeam(house, caller)
  const teammate = teammates.find(each => each.id === id)
  if (!teammate) throw notFound('teammate')
  return teammate
}
