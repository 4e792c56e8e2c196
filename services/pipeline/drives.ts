// Who works on a run. Its application says so when it takes the run, shows now and then that it is still there, and lets
// go in the end. Somebody else may take the run over meanwhile: what the first one sends after that is refused.

import type { ExpressionBuilder } from 'kysely'
import { z } from 'zod'
import type { House } from '../house'
import { answer } from '../http/answers'
import { readBody } from '../http/body'
import { type App, allowed, type Caller, type Request } from '../http/caller'
import { Refusal } from '../http/refusal'
import { clock } from '../storage/database'
import type { Db, Tx } from '../storage/records'
import type { Tables } from '../storage/tables'
import { driveOf, runRecord } from './rows'
import type { RunState } from './rules/project-state'
import { inProject, mustStillDrive, runFor, saveProject } from './store'

export const Device = z.string().min(1).max(100)
export const LONGEST_WAIT = 300
const Claim = z.object({ device: Device, takeOver: z.boolean().default(false) })

export const NOBODY_DRIVES = { drive: 0, drive_device: null, drive_member: null, waits_for: null } as const

export const drivenBy = (before: number, device: string, memberId: string) => ({
  drive: before + 1,
  drive_device: device,
  drive_member: memberId,
  waits_for: null,
})

/** The computer that works on the run has lost it, and learns so with its next request. */
export const takenAway = (run: ExpressionBuilder<Tables, 'runs'>) => ({
  drive: run('drive', '+', 1),
  drive_device: null,
  drive_member: null,
})

/** Who has left, or may only look by now, works on nothing: others can go on with it. */
export async function endDrivesOf(house: House, caller: Caller, memberId: string): Promise<void> {
  const driven = await house.db
    .selectFrom('runs')
    .select(['id', 'project_id'])
    .where('drive_member', '=', memberId)
    .execute()
  for (const { id, project_id } of driven)
    await inProject(house, caller, project_id, async (tx, project) => {
      const mine = tx.updateTable('runs').where('id', '=', id).where('drive_member', '=', memberId)
      await mine.set(run => ({ ...takenAway(run), waits_for: 'Somebody to go on with it' })).execute()
      await saveProject(tx, house, project, project)
    })
}

export async function noteSign(db: Db, runId: string): Promise<void> {
  const at = clock(db)
  await db
    .insertInto('drive_signs')
    .values({ run_id: runId, at })
    .onConflict(known => known.column('run_id').doUpdateSet({ at }))
    .execute()
}

export const isDrivenElsewhere = (run: RunState, device: string | null | undefined) =>
  run.drive_device !== null && run.drive_device !== device

export const drivenElsewhere = (run: RunState) =>
  new Refusal('conflict', `Another computer is working on run #${run.number}.`, { drive: driveOf(run) })

export function driveRoutes(app: App, house: House): void {
  app.post('/runs/:id/drive', allowed('canApproveDocuments'), async c => {
    const { device, takeOver } = await readBody(c, Claim)
    const { memberId } = c.get('caller')
    return changeDrive(c, async (tx, run) => {
      if (run.status !== 'queued' && run.status !== 'running') {
        throw new Refusal('conflict', `Run #${run.number} isn’t under way.`)
      }
      if (!takeOver && isDrivenElsewhere(run, device)) throw drivenElsewhere(run)
      await noteSign(tx, run.id)
      return { ...drivenBy(run.drive, device, memberId), triggered_by: run.triggered_by ?? memberId }
    })
  })

  // Says that the work goes on. It never takes a run, and changes nothing that others would load again for.
  app.put('/runs/:id/drive', allowed('canApproveDocuments'), async c => {
    const { id } = await drivenRun(c)
    await noteSign(house.db, id)
    return c.body(null, 204)
  })

  app.delete('/runs/:id/drive', allowed('canApproveDocuments'), async c => {
    const run = await drivenRun(c)
    const waits_for = c.req.query('waitsFor')?.slice(0, LONGEST_WAIT) || null
    // Closed, it had no drive any more: nobody needs to look at the project again.
    if (run.drive_device === null) return answer(c, runRecord(run))
    return changeDrive(c, async () => ({ drive_device: null, drive_member: null, waits_for }))
  })

  async function drivenRun(c: Request): Promise<RunState> {
    const caller = c.get('caller')
    const id = c.req.param('id') ?? ''
    if (caller.drive?.run !== id) {
      throw new Refusal('validation_failed', 'The header x-drive must name this run.')
    }
    await mustStillDrive(house.db, caller)
    return runFor(house.db, caller, id)
  }

  async function changeDrive(
    c: Request,
    change: (
      tx: Tx,
      run: RunState,
    ) => Promise<
      Partial<Pick<RunState, 'drive' | 'drive_device' | 'drive_member' | 'triggered_by' | 'waits_for'>>
    >,
  ) {
    const caller: Caller = c.get('caller')
    const known = await runFor(house.db, caller, c.req.param('id') ?? '')
    const run = await inProject(house, caller, known.project_id, async (tx, project) => {
      const changed = await change(tx, await runFor(tx, caller, known.id))
      await tx.updateTable('runs').set(changed).where('id', '=', known.id).execute()
      await saveProject(tx, house, project, project)
      return runFor(tx, caller, known.id)
    })
    return answer(c, runRecord(run))
  }
}
