// Everything that the AI teammates of a workspace are working on, in one answer.

import type { JoinBuilder, Selectable } from 'kysely'
import { haltOf } from '../../common/whose-turn'
import type { RunStatus, StageKind } from '../../main/session/records'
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
  const assignmentRows = await assignmentsOf(db, caller.workspaceId)
    .where(assignment =>
      assignment.or([
        assignment('assignments.done_at', 'is', null),
        assignment('assignments.done_at', '>=', midnight.toISOString()),
      ]),
    )
    .execute()

  const teammateRows = await db
    .selectFrom('teammates')
    .leftJoin('members', joinPairedMember)
    .leftJoin('users', 'users.id', 'members.user_id')
    .selectAll('teammates')
    .select(['members.id as paired_id', 'users.display_name as paired_with'])
    .where('teammates.workspace_id', '=', caller.workspaceId)
    .where('teammates.removed_at', 'is', null)
    // When two teammates own the same stage, the first in this list gets its work.
    .orderBy('teammates.serial')
    .execute()
  const teammates = teammateRows.map(teammate => {
    const ownAssignments = assignmentRows.filter(assignment => assignment.teammate_id === teammate.id)
    return teammateRecord(teammate, ownAssignments, caller)
  })

  const assignments = assignmentRows.map(assignmentRecord)
  const withStatus = (status: Assignment['status']) =>
    assignments.filter(assignment => assignment.status === status)
  const countOf = (status: Teammate['status']) =>
    teammates.filter(teammate => teammate.status === status).length
  // An assignment is also done when somebody else has done its stage.
  // The teammate has done it only if it has a run that went well.
  const doneByTeammate = new Set(
    assignmentRows.filter(row => row.run_status && !haltOf({ status: row.run_status })).map(row => row.id),
  )

  return {
    workspace,
    teammates,
    assignments,
    board: {
      working: withStatus('working'),
      waitingOnHuman: withStatus('waiting_on_human'),
      queued: withStatus('queued'),
      doneToday: withStatus('done').filter(({ id }) => doneByTeammate.has(id)),
    },
    summary: {
      teammates: teammates.length,
      workingNow: countOf('working'),
      waitingOnHuman: countOf('waiting'),
      idle: countOf('idle'),
    },
  }
}

interface TeammateRow extends Selectable<TeamTables['teammates']> {
  /** The member whom the teammate turns to, and their name. Null when there is none, or they have left. */
  paired_id: string | null
  paired_with: string | null
}

function teammateRecord(row: TeammateRow, assignmentRows: AssignmentRow[], { memberId }: Caller): Teammate {
  const owns = JSON.parse(row.owns)
  const current = currentAssignment(assignmentRows.map(assignmentRecord))
  const currentRow = assignmentRows.find(({ id }) => id === current?.id)
  const kind = currentRow?.stage_kind ?? null
  const helperId = row.paired_id ?? currentRow?.giver_id ?? memberId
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
    primaryAction: primaryAction(owns, current, { kind, isForOthers: helperId !== memberId }),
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

/** Joins the member whom a teammate turns to, unless they have left the workspace. */
const joinPairedMember = (join: JoinBuilder<Tables, 'members' | 'teammates'>) =>
  join.onRef('members.id', '=', 'teammates.paired_member_id').on('members.joined_at', 'is not', null)

/** An assignment's row, with names for people to read. */
interface AssignmentRow extends Selectable<TeamTables['assignments']> {
  teammate_name: string
  project_name: string
  stage_name: string | null
  stage_kind: StageKind | null
  run_status: RunStatus | null
  /** The member who gave the assignment. Null when they have left, and for old assignments. */
  giver_id: string | null
  /** The name of the member whom the teammate turns to. */
  paired_with: string | null
}

/** The query for assignments in the order in which they were given, without those of removed teammates and projects. */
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
    .leftJoin('members', joinPairedMember)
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
