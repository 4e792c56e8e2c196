// Who works on a run. Its application says so when it takes the run, shows now and then that it is still there, and lets
// go in the end. Somebody else may take the run over meanwhile: what the first one sends after that is refused.

import { type ExpressionBuilder, sql } from 'kysely'
import { z } from 'zod'
import type { House } from '../house'
import { answer } from '../http/answers'
import { readBody } from '../http/body'
import { type App, allowed, type Caller, type Request } from '../http/caller'
import { Refusal } from '../http/refusal'
import { databaseTime } from '../storage/database'
import type { Db, Tx } from '../storage/records'
import type { Tables } from '../storage/tables'
import { driveOf, runRecord } from './rows'
import { WAITING } from './rules/progress'
import type { ProjectState, RunState } from './rules/project-state'
import { inProject, mustStillDrive, runFor, saveProject } from './store'

export const Device = z.string().min(1).max(100)
export const LONGEST_WAITS_FOR = 300
const Claim = z.object({
  device: Device,
  takeOver: z.boolean().default(false),
  /** Also the stage's newest run when it has ended: an agent mends what it has found. */
  mends: z.boolean().default(false),
})

export const NOBODY_DRIVES = { drive: 0, drive_device: null, drive_member: null, waits_for: null } as const

export const drivenBy = (before: number, device: string, memberId: string) => ({
  drive: before + 1,
  drive_device: device,
  drive_member: memberId,
  waits_for: null,
})

/** The computer that works on the run has lost it, and learns so with its next request. */
export const takenFromDriver = (run: ExpressionBuilder<Tables, 'runs'>) => ({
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
  for (const { id, project_id } of driven) {
    await inProject(house, caller, project_id, async (tx, project) => {
      const mine = tx.updateTable('runs').where('id', '=', id).where('drive_member', '=', memberId)
      await mine.set(run => ({ ...takenFromDriver(run), waits_for: 'Somebody to go on with it' })).execute()
      await saveProject(tx, house, project, project)
    })
  }
}

// ── What is mended after its run ─────────────────────────────────────────────────────────────────────────────────

/** Something may be left to mend. */
const MENDABLE_STATUSES: readonly RunState['status'][] = ['needs_review', 'failed']
/** Who works gives a sign every 15 seconds. */
const SILENT_MS = 60_000
const LOOK_MS = 15_000

/** Nobody takes such work over: where its computer falls silent, it is over, and everybody may begin with it. */
export function endSilentMends(house: House, end: AbortSignal): void {
  let looked = 0
  const look = async () => {
    looked = await endSilent(house, looked)
  }
  const timer = setInterval(() => house.inBackground(look()), LOOK_MS).unref()
  end.addEventListener('abort', () => clearInterval(timer))
}

/** Those whose last sign came since `from`. Gives where the next look begins: there are many more signs than such work. */
export async function endSilent(house: House, from = 0): Promise<number> {
  const { db } = house
  const { rows } = await sql<{ now: number }>`select ${databaseTime(db)} as now`.execute(db)
  const until = rows[0]!.now - SILENT_MS
  const silent = await db
    .selectFrom('drive_signs')
    .innerJoin('runs', 'runs.id', 'drive_signs.run_id')
    .innerJoin('projects', 'projects.id', 'runs.project_id')
    .select(['runs.id', 'runs.drive', 'runs.project_id', 'projects.workspace_id as workspaceId'])
    .where('drive_signs.at', '>=', from)
    .where('drive_signs.at', '<', until)
    .where('runs.drive_device', 'is not', null)
    // Its stage may have been approved meanwhile.
    .where('runs.status', 'not in', WAITING)
    .where('projects.deleted_at', 'is', null)
    .execute()
  for (const { id, drive, project_id, workspaceId } of silent) {
    await inProject(house, { workspaceId, drive: null }, project_id, async (tx, project) => {
      await tx
        .updateTable('runs')
        .set(takenFromDriver)
        .where('id', '=', id)
        .where('drive', '=', drive)
        .execute()
      await saveProject(tx, house, project, project)
    })
  }
  return until
}

export async function noteSignOfLife(db: Db, runId: string): Promise<void> {
  const at = databaseTime(db)
  await db
    .insertInto('drive_signs')
    .values({ run_id: runId, at })
    .onConflict(known => known.column('run_id').doUpdateSet({ at }))
    .execute()
}

export const isDrivenElsewhere = (run: RunState, device: string | null | undefined) =>
  run.drive_device !== null && run.drive_device !== device

export const drivenElsewhereRefusal = (run: RunState) =>
  new Refusal('conflict', `Another computer is working on run #${run.number}.`, { drive: driveOf(run) })

export function driveRoutes(app: App, house: House): void {
  app.post('/runs/:id/drive', allowed('canApproveDocuments'), async c => {
    const { device, takeOver, mends } = await readBody(c, Claim)
    const { memberId } = c.get('caller')
    return changeDrive(c, async (tx, run, { stages }) => {
      const isMended =
        mends &&
        MENDABLE_STATUSES.includes(run.status) &&
        stages.some(({ last_run_id }) => last_run_id === run.id)
      if (!WAITING.includes(run.status) && !isMended) {
        throw new Refusal('conflict', `Run #${run.number} isn’t under way.`)
      }
      if (!takeOver && isDrivenElsewhere(run, device)) throw drivenElsewhereRefusal(run)
      await noteSignOfLife(tx, run.id)
      return { ...drivenBy(run.drive, device, memberId), triggered_by: run.triggered_by ?? memberId }
    })
  })

  // Says that the work goes on. It never takes a run, and changes nothing that others would load again for.
  app.put('/runs/:id/drive', allowed('canApproveDocuments'), async c => {
    const { id } = await drivenRun(c)
    await noteSignOfLife(house.db, id)
    return c.body(null, 204)
  })

  app.delete('/runs/:id/drive', allowed('canApproveDocuments'), async c => {
    const run = await drivenRun(c)
    const waits_for = c.req.query('waitsFor')?.slice(0, LONGEST_WAITS_FOR) || null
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
      project: ProjectState,
    ) => Promise<
      Partial<Pick<RunState, 'drive' | 'drive_device' | 'drive_member' | 'triggered_by' | 'waits_for'>>
    >,
  ) {
    const caller: Caller = c.get('caller')
    const known = await runFor(house.db, caller, c.req.param('id') ?? '')
    const run = await inProject(house, caller, known.project_id, async (tx, project) => {
      const changed = await change(tx, await runFor(tx, caller, known.id), project)
      await tx.updateTable('runs').set(changed).where('id', '=', known.id).execute()
      await saveProject(tx, house, project, project)
      return runFor(tx, caller, known.id)
    })
    return answer(c, runRecord(run))
  }
}
