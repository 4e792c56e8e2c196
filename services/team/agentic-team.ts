// Everything that the AI teammates of a workspace are on, at one look.

import type { JoinBuilder, Selectable } from 'kysely'
import { haltOf } from '../../common/whose-turn'
import type { AgenticTeamOverview, Assignment, Teammate } from '../../main/team/records'
import type { House } from '../house'
import type { Caller } from '../http/caller'
import type { Db } from '../storage/records'
import type { Tables } from '../storage/tables'
import type { TeamTables } from './tables'
import { currentAssignment, primaryAction, statusOf } from './teammate-status'

export async function agenticTeam(house: House, caller: Caller): Promise<AgenticTeamOverview> {
  const { db } = house
  const workspace = await db
    .selectFrom('workspaces')
    .select('name')
    .where('id', '=', caller.workspaceId)
    .executeTakeFirstOrThrow()
  const midnight = house.now()
  midnight.setHours(0, 0, 0, 0)
  const rows = await assignmentsOf(db, caller.workspaceId)
    .where(when =>
      when.or([
        when('assignments.done_at', 'is', null),
        when('assignments.done_at', '>=', midnight.toISOString()),
      ]),
    )
    .execute()
  const assignments = rows.map(assignmentRecord)
  // Two teammates may own the same stage: the order in which they came decides who takes it.
  const mates = await db
    .selectFrom('teammates')
    .leftJoin('members', pairedMember)
    .leftJoin('users', 'users.id', 'members.user_id')
    .selectAll('teammates')
    .select(['members.id as paired_id', 'users.display_name as paired_with'])
    .where('teammates.workspace_id', '=', caller.workspaceId)
    .where('teammates.removed_at', 'is', null)
    .orderBy('teammates.serial')
    .execute()
  const teammates = mates.map(mate =>
    teammateRecord(
      mate,
      rows.filter(each => each.teammate_id === mate.id),
      caller,
    ),
  )
  const withStatus = (status: Assignment['status']) => assignments.filter(each => each.status === status)
  // The stage may have been done by somebody else.
  const haveWorked = new Set(
    rows.flatMap(({ id, run_status }) => (run_status && !haltOf({ status: run_status }) ? id : [])),
  )
  const countOf = (status: Teammate['status']) => teammates.filter(each => each.status === status).length
  return {
    workspace,
    teammates,
    assignments,
    board: {
      working: withStatus('working'),
      waitingOnHuman: withStatus('waiting_on_human'),
      queued: withStatus('queued'),
      doneToday: withStatus('done').filter(({ id }) => haveWorked.has(id)),
    },
    summary: {
      teammates: teammates.length,
      workingNow: countOf('working'),
      waitingOnHuman: countOf('waiting'),
      idle: countOf('idle'),
    },
  }
}

function teammateRecord(
  row: Selectable<TeamTables['teammates']> & { paired_id: string | null; paired_with: string | null },
  rows: AssignmentRow[],
  { memberId }: Caller,
): Teammate {
  const owns = JSON.parse(row.owns)
  const current = currentAssignment(rows.map(assignmentRecord))
  const job = rows.find(({ id }) => id === current?.id)
  const kind = job?.stage_kind ?? null
  const waitsFor = row.paired_id ?? job?.giver_id ?? memberId
  return {
    id: row.id,
    name: row.name,
    roleTitle: row.role_title,
    preset: row.preset,
    status: statusOf(current),
    paused: row.paused === 1,
    owns,
    tools: JSON.parse(row.tools),
    prompt: row.prompt,
    skills: JSON.parse(row.skills),
    pairedMemberName: row.paired_with,
    pairedMemberId: row.paired_id,
    createdAt: row.created_at,
    primaryAction: primaryAction(owns, current, { kind, isForOthers: waitsFor !== memberId }),
    assignment: current && {
      id: current.id,
      text: (current.status === 'waiting_on_human' && current.waitingReason) || current.title,
      projectId: current.projectId,
      projectName: current.projectName,
      stageNumber: current.stageNumber,
      stageName: current.stageName,
      runId: current.runId,
      pairedWith: current.pairedMemberName,
    },
  }
}

/** Nobody waits for who has left. */
const pairedMember = (join: JoinBuilder<Tables, 'members' | 'teammates'>) =>
  join.onRef('members.id', '=', 'teammates.paired_member_id').on('members.joined_at', 'is not', null)

/** Those of teammates and projects that still exist, in the order in which they were given. */
export const assignmentsOf = (db: Db, workspaceId: string) =>
  db
    .selectFrom('assignments')
    .innerJoin('teammates', 'teammates.id', 'assignments.teammate_id')
    .innerJoin('projects', 'projects.id', 'assignments.project_id')
    .leftJoin('stages', join =>
      join
        .onRef('stages.project_id', '=', 'assignments.project_id')
        .onRef('stages.number', '=', 'assignments.stage_number'),
    )
    .leftJoin('runs', 'runs.id', 'assignments.run_id')
    .leftJoin('members', pairedMember)
    .leftJoin('users', 'users.id', 'members.user_id')
    .leftJoin('members as giver', join =>
      join.onRef('giver.id', '=', 'assignments.member_id').on('giver.joined_at', 'is not', null),
    )
    .selectAll('assignments')
    .select(['giver.id as giver_id', 'runs.status as run_status'])
    .select(['teammates.name as teammate_name', 'projects.name as project_name'])
    .select(['stages.name as stage_name', 'stages.kind as stage_kind', 'users.display_name as paired_with'])
    .where('teammates.workspace_id', '=', workspaceId)
    .where('teammates.removed_at', 'is', null)
    .where('projects.deleted_at', 'is', null)
    .orderBy('assignments.serial')

type AssignmentRow = Awaited<ReturnType<ReturnType<typeof assignmentsOf>['executeTakeFirstOrThrow']>>

export const assignmentRecord = (row: AssignmentRow): Assignment => ({
  id: row.id,
  teammateId: row.teammate_id,
  teammateName: row.teammate_name,
  projectId: row.project_id,
  projectName: row.project_name,
  stageNumber: row.stage_number,
  stageName: row.stage_name ?? '',
  title: row.title,
  status: row.status,
  waitingReason: row.waiting_reason,
  waitsFor: row.waits_for,
  runId: row.run_id,
  lastNudgedAt: row.last_nudged_at,
  pairedMemberName: row.paired_with,
  memberId: row.member_id,
  assignedAt: row.assigned_at,
  afterRunId: row.after_run_id,
  waitingSince: row.waiting_since,
})
