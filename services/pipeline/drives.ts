// Who works on a run. Its application says so when it takes the run, shows now and then that it is still there, and
// lets go in the end. Somebody else may take the run over meanwhile: what the first one sends after that is refused.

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

/** The id of a computer. */
export const Device = z.string().min(1).max(100)
/** How many letters may say what a run waits for. */
export const LONGEST_WAITS_FOR = 300
const Claim = z.object({
  device: Device,
  /** Takes the run even from another computer. */
  takeOver: z.boolean().default(false),
  /** The run may have ended already, if it is its stage's newest: an agent mends what it has found. */
  mends: z.boolean().default(false),
})

// Each of these gives the columns of a run that say who works on it.

export const NOBODY_DRIVES = { drive: 0, drive_device: null, drive_member: null, waits_for: null } as const

/** `lastDrive` is the number by which somebody has worked on the run before. */
export const drivenBy = (lastDrive: number, device: string, memberId: string) => ({
  drive: lastDrive + 1,
  drive_device: device,
  drive_member: memberId,
  waits_for: null,
})

/** Takes the run away from the computer that works on it, which learns so with its next request. */
export const takenFromDriver = (run: ExpressionBuilder<Tables, 'runs'>) => ({
  drive: run('drive', '+', 1),
  drive_device: null,
  drive_member: null,
})

/** Ends a member's work on all runs, when they have left or may only look from now on. Others can go on with it. */
export async function endDrivesOf(house: House, caller: Caller, memberId: string): Promise<void> {
  const drivenRuns = await house.db
    .selectFrom('runs')
    .select(['id', 'project_id'])
    .where('drive_member', '=', memberId)
    .execute()
  for (const { id, project_id } of drivenRuns) {
    await inProject(house, caller, project_id, async (tx, project) => {
      await tx
        .updateTable('runs')
        .set(run => ({ ...takenFromDriver(run), waits_for: 'Somebody to go on with it' }))
        .where('id', '=', id)
        .where('drive_member', '=', memberId)
        .execute()
      // Only the run has changed. Saving the project brings that into the list of projects.
      await saveProject(tx, house, project, project)
    })
  }
}

// ── Mending what an ended run has found ──────────────────────────────────────────────────────────────────────────

/** With these, a run has ended, and may have left something to mend. */
const MENDABLE_STATUSES: readonly RunState['status'][] = ['needs_review', 'failed']
/** A computer that works on a run gives a sign every 15 seconds. After a minute without one, it counts as gone. */
const SILENT_MS = 60_000
/** How often the server looks for computers that have gone silent while they mended something. */
const LOOK_MS = 15_000

/**
 * Nobody takes over mending from another computer: when that falls silent, the work is
 * over, and anybody may begin it anew.
 */
export function endSilentMends(house: House, end: AbortSignal): void {
  let lookedUntil = 0
  const look = async () => {
    lookedUntil = await endSilent(house, lookedUntil)
  }
  const timer = setInterval(() => house.inBackground(look()), LOOK_MS).unref()
  end.addEventListener('abort', () => clearInterval(timer))
}

/**
 * Ends the mending by computers whose last sign came after `from`, and too long ago. Answers the `from` of the next
 * look: it needn't go through old signs again, which are many.
 */
export async function endSilent(house: House, from = 0): Promise<number> {
  const { db } = house
  const { rows } = await sql<{ now: number }>`select ${databaseTime(db)} as now`.execute(db)
  const until = rows[0]!.now - SILENT_MS
  const silentRuns = await db
    .selectFrom('drive_signs')
    .innerJoin('runs', 'runs.id', 'drive_signs.run_id')
    .innerJoin('projects', 'projects.id', 'runs.project_id')
    .select(['runs.id', 'runs.drive', 'runs.project_id', 'projects.workspace_id as workspaceId'])
    .where('drive_signs.at', '>=', from)
    .where('drive_signs.at', '<', until)
    .where('runs.drive_device', 'is not', null)
    // Any status of an ended run: its stage may have been approved meanwhile.
    .where('runs.status', 'not in', WAITING)
    .where('projects.deleted_at', 'is', null)
    .execute()

  for (const { id, drive, project_id, workspaceId } of silentRuns) {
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

/** Notes that the computer which works on a run is there. */
export async function noteSignOfLife(db: Db, runId: string): Promise<void> {
  const now = databaseTime(db)
  await db
    .insertInto('drive_signs')
    .values({ run_id: runId, at: now })
    .onConflict(conflict => conflict.column('run_id').doUpdateSet({ at: now }))
    .execute()
}

export const isDrivenElsewhere = (run: RunState, device: string | null | undefined) =>
  run.drive_device !== null && run.drive_device !== device

export const drivenElsewhereRefusal = (run: RunState) =>
  new Refusal('conflict', `Another computer is working on run #${run.number}.`, { drive: driveOf(run) })

type DriveChange = Partial<
  Pick<RunState, 'drive' | 'drive_device' | 'drive_member' | 'triggered_by' | 'waits_for'>
>

export function driveRoutes(app: App, house: House): void {
  app.post('/runs/:id/drive', allowed('canApproveDocuments'), async c => {
    const { device, takeOver, mends } = await readBody(c, Claim)
    const { memberId } = c.get('caller')
    return changeDrive(c, async (tx, run, { stages }) => {
      const isNewest = stages.some(({ last_run_id }) => last_run_id === run.id)
      const canBeMended = mends && MENDABLE_STATUSES.includes(run.status) && isNewest
      if (!WAITING.includes(run.status) && !canBeMended) {
        throw new Refusal('conflict', `Run #${run.number} isn’t under way.`)
      }
      if (!takeOver && isDrivenElsewhere(run, device)) throw drivenElsewhereRefusal(run)
      await noteSignOfLife(tx, run.id)
      return { ...drivenBy(run.drive, device, memberId), triggered_by: run.triggered_by ?? memberId }
    })
  })

  // The computer that works on a run sends this every 15 seconds. It changes nothing for which
  // others would load the project again.
  app.put('/runs/:id/drive', allowed('canApproveDocuments'), async c => {
    const { id } = await drivenRun(c)
    await noteSignOfLife(house.db, id)
    return c.body(null, 204)
  })

  app.delete('/runs/:id/drive', allowed('canApproveDocuments'), async c => {
    const run = await drivenRun(c)
    const waits_for = c.req.query('waitsFor')?.slice(0, LONGEST_WAITS_FOR) || null
    // When a run ends, its drive ends too. Nothing changes then, so nobody has to load the project again.
    if (run.drive_device === null) return answer(c, runRecord(run))
    return changeDrive(c, async () => ({ drive_device: null, drive_member: null, waits_for }))
  })

  /** The run of the path. Refuses callers that don't work on it. */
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
    change: (tx: Tx, run: RunState, project: ProjectState) => Promise<DriveChange>,
  ) {
    const caller: Caller = c.get('caller')
    const { id, project_id } = await runFor(house.db, caller, c.req.param('id') ?? '')
    const run = await inProject(house, caller, project_id, async (tx, project) => {
      const columns = await change(tx, await runFor(tx, caller, id), project)
      await tx.updateTable('runs').set(columns).where('id', '=', id).execute()
      await saveProject(tx, house, project, project)
      return runFor(tx, caller, id)
    })
    return answer(c, runRecord(run))
  }
}
