// Who is in the workspace, whether they are at their computer, and what they are working on.

import { shownStatus } from '../../common/whose-turn'
import type {
  MemberWork,
  PresenceStatus,
  TeamMember,
  TeamOverview,
  TeamProject,
} from '../../main/team/records'
import type { House } from '../house'
import { answer } from '../http/answers'
import type { App } from '../http/caller'
import { notFound } from '../http/refusal'
import { haltInRow, stagesWithRuns } from '../pipeline/project-answers'
import { acceptsZipped, answerPrepared, keptFor, oncePerChange, zip } from '../pipeline/project-lists'
import type { Db } from '../storage/records'

/** Clients report every minute: whoever misses two reports has gone. */
const GONE_AFTER_MS = 150_000
/** In a large company somebody reports all the time, so all members get the same answer for so long. */
const SHARED_ANSWER_MS = 1000
/** How many members are compressed together. The group with the member who asks is compressed again for them alone. */
const GROUP_SIZE = 100

export function overviewRoutes(app: App, house: House): void {
  const projectsOf = oncePerChange(house, workspaceId => readProjects(house.db, workspaceId))
  const overview = async (workspaceId: string) =>
    overviewOf(house, workspaceId, await projectsOf(workspaceId))
  const sharedOverview = keptFor(SHARED_ANSWER_MS, async workspaceId =>
    zippedOverview(await overview(workspaceId)),
  )

  app.get('/team', async c => {
    const { workspaceId, memberId } = c.get('caller')
    // Embedded in the application, there is nobody to share an answer with, and no network to send it over.
    if (!house.embedded && acceptsZipped(c)) {
      const zippedFor = await sharedOverview(workspaceId)
      const zipped = await zippedFor(memberId)
      if (zipped) return answerPrepared(c, zipped, { isZipped: true })
    }
    const { members, ...otherFields } = await overview(workspaceId)
    return answer(c, { ...otherFields, members: markedFor(memberId, members) })
  })

  app.get('/team/members/:id', async c => {
    const { workspaceId, memberId } = c.get('caller')
    const { members } = await overview(workspaceId)
    const member = markedFor(memberId, members).find(each => each.id === c.req.param('id'))
    if (!member) throw notFound('member')
    return answer(c, member)
  })
}

/** The members, with `isYou` for the one who asks. */
const markedFor = (memberId: string, members: TeamMember[]) =>
  members.map(member => (member.id === memberId ? { ...member, isYou: true } : member))

/**
 * Compresses an overview for everybody, and answers a function that marks one member in it. Compressed texts that
 * follow each other are one compressed text, so all parts are compressed once, and only the group with the marked
 * member again. The function answers null for somebody who isn't in the overview yet.
 */
export async function zippedOverview({ members, ...otherFields }: TeamOverview) {
  const groups = Array.from({ length: Math.ceil(members.length / GROUP_SIZE) }, (_, index) =>
    members.slice(index * GROUP_SIZE, (index + 1) * GROUP_SIZE),
  )
  // The JSON of a group without its brackets: all groups together are one list.
  const textOf = (group: TeamMember[], index: number) =>
    (index ? ',' : '') + JSON.stringify(group).slice(1, -1)
  const zippedStart = await zip('{"data":{"members":[')
  const zippedEnd = await zip(`],${JSON.stringify(otherFields).slice(1)}}`)
  const zippedGroups = await Promise.all(groups.map((group, index) => zip(textOf(group, index))))
  const groupIndexes = new Map(groups.flatMap((group, index) => group.map(({ id }) => [id, index] as const)))

  return async (memberId: string): Promise<Buffer<ArrayBuffer> | null> => {
    const index = groupIndexes.get(memberId)
    const group = index !== undefined && groups[index]
    if (!group) return null
    const markedGroup = await zip(textOf(markedFor(memberId, group), index))
    return Buffer.concat([zippedStart, ...zippedGroups.with(index, markedGroup), zippedEnd])
  }
}

async function overviewOf(
  house: House,
  workspaceId: string,
  sharedProjects: TeamProject[],
): Promise<TeamOverview> {
  const { db } = house
  const workspace = await db
    .selectFrom('workspaces')
    .select('name')
    .where('id', '=', workspaceId)
    .executeTakeFirstOrThrow()
  const people = await peopleOf(db, workspaceId)
  const busyProjectIds = new Set(people.map(person => person.project_id))
  // The list of projects is kept for further answers. Who works on a project is noted in a copy.
  const projects = sharedProjects.map(project =>
    busyProjectIds.has(project.id) ? structuredClone(project) : project,
  )
  const owner = people.find(person => person.role === 'admin')
  const oldestReport = new Date(house.now().getTime() - GONE_AFTER_MS).toISOString()

  const members = people.map((person): TeamMember => {
    const project = person.project_id ? projects.find(({ id }) => id === person.project_id) : undefined
    const isReporting = (person.reported_at ?? '') > oldestReport
    const status = person.status && isReporting ? person.status : 'offline'
    const work = project ? workOf(project, person, status) : null
    if (work?.stageNumber) {
      project?.stages.find(stage => stage.number === work.stageNumber)?.memberIds.push(person.id)
    }
    return {
      id: person.id,
      displayName: person.display_name,
      email: person.email,
      role: person.role,
      isOwner: person === owner,
      isYou: false,
      presence: { status },
      lastActivityAt: person.active_at,
      work,
    }
  })

  const stages = projects.flatMap(project => project.stages)
  return {
    workspace,
    members,
    projects,
    summary: {
      members: members.length,
      activeNow: members.filter(member => member.presence.status === 'active').length,
      projectsInMotion: projects.filter(project =>
        project.stages.some(stage => stage.status === 'queued' || stage.status === 'running'),
      ).length,
      waitingOnHuman: stages.filter(stage => stage.status === 'needs_review').length,
    },
  }
}

function workOf(
  project: TeamProject,
  { stage_number, activity }: { stage_number: number | null; activity: string | null },
  presence: PresenceStatus,
): MemberWork {
  const reportedStage = project.stages.find(({ number }) => number === stage_number)
  // Somebody who is offline still stands at the stage of their
  // last report. Once that is approved, they are done with it.
  const isOver = presence === 'offline' && reportedStage?.status === 'done'
  const stage = isOver ? undefined : reportedStage
  return {
    projectId: project.id,
    projectName: project.name,
    repository: project.repository,
    stageNumber: stage?.number ?? null,
    stageName: stage?.name ?? null,
    stageStatus: stage?.status ?? null,
    ...(stage?.halt && { halt: stage.halt }),
    activity: isOver ? null : activity,
  }
}

/** The members in the order in which they joined: the first admin is the workspace's owner. */
const peopleOf = (db: Db, workspaceId: string) =>
  db
    .selectFrom('members')
    .innerJoin('users', 'users.id', 'members.user_id')
    .leftJoin('presence', 'presence.member_id', 'members.id')
    .select(['members.id', 'members.role', 'users.display_name', 'users.email'])
    .select(['presence.status', 'presence.reported_at', 'presence.active_at'])
    .select(['presence.project_id', 'presence.stage_number', 'presence.activity'])
    .where('members.workspace_id', '=', workspaceId)
    .where('members.joined_at', 'is not', null)
    .where('users.is_active', '=', 1)
    .orderBy('members.joined_at')
    .orderBy('members.id')
    .execute()

/** The workspace's projects with their stages, and nobody at them yet. */
async function readProjects(db: Db, workspaceId: string): Promise<TeamProject[]> {
  const rows = await db
    .selectFrom('projects')
    .select(['id', 'name', 'repository'])
    .where('workspace_id', '=', workspaceId)
    .where('deleted_at', 'is', null)
    .orderBy('last_activity', 'desc')
    .execute()
  const projects = rows.map(row => ({ ...row, repository: row.repository ?? '', stages: [] }) as TeamProject)
  const byId = new Map(projects.map(project => [project.id, project]))
  // Stages are read by themselves: joined, each of a project's ten stages would bring all texts of the project along.
  const stages = await stagesWithRuns(db)
    .where('stages.project_id', 'in', query =>
      query.selectFrom('projects').select('id').where('workspace_id', '=', workspaceId),
    )
    .orderBy('stages.project_id')
    .orderBy('stages.number')
    .execute()
  for (const { project_id, waitsFor, device, runStatus, runError, ...stage } of stages) {
    const status = shownStatus({ ...stage, waitsFor, device })
    const halt = haltInRow(runStatus, runError)
    byId.get(project_id)?.stages.push({ ...stage, status, memberIds: [], ...(halt && { halt }) })
  }
  return projects
}
