// Who is in the workspace, whether they are at their machine, and what they are on.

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
import { stagesWithRuns } from '../pipeline/project-answers'
import { acceptsZipped, answerPrepared, keptFor, oncePerChange, zip } from '../pipeline/project-lists'
import type { Db } from '../storage/records'

/** Clients report every minute: whoever misses two reports has gone. */
const GONE_AFTER_MS = 150_000
/** In a large company somebody reports all the time. This is how old the answer may be that members share. */
const SHARED_MS = 1000
/** Small enough to be compressed for a single member, who is marked in it. */
const GROUP = 100

export function overviewRoutes(app: App, house: House): void {
  const projectsOf = oncePerChange(house, id => readProjects(house.db, id))
  const overview = async (workspaceId: string) =>
    overviewOf(house, workspaceId, await projectsOf(workspaceId))
  const shared = keptFor(SHARED_MS, async id => zippedOverview(await overview(id)))

  app.get('/team', async c => {
    const { workspaceId, memberId } = c.get('caller')
    // Within one computer there is nobody to share with, and nothing to gain.
    const zipped = !house.embedded && acceptsZipped(c) && (await (await shared(workspaceId))(memberId))
    if (zipped) return answerPrepared(c, zipped, { isZipped: true })
    const { members, ...more } = await overview(workspaceId)
    return answer(c, { ...more, members: markedFor(memberId, members) })
  })

  app.get('/team/members/:id', async c => {
    const { workspaceId, memberId } = c.get('caller')
    const { members } = await overview(workspaceId)
    const member = markedFor(memberId, members).find(each => each.id === c.req.param('id'))
    if (!member) throw notFound('member')
    return answer(c, member)
  })
}

const markedFor = (memberId: string, members: TeamMember[]) =>
  members.map(member => (member.id === memberId ? { ...member, isYou: true } : member))

/**
 * Compressed texts one after the other are one compressed text. So all is compressed once, and for each member only the
 * group again in which they are marked. Null for somebody who wasn't there yet.
 */
export async function zippedOverview({ members, ...more }: TeamOverview) {
  const groups = Array.from({ length: Math.ceil(members.length / GROUP) }, (_, index) =>
    members.slice(index * GROUP, (index + 1) * GROUP),
  )
  const textOf = (group: TeamMember[], index: number) =>
    (index ? ',' : '') + JSON.stringify(group).slice(1, -1)
  const begin = await zip('{"data":{"members":[')
  const end = await zip(`],${JSON.stringify(more).slice(1)}}`)
  const zipped = await Promise.all(groups.map((group, index) => zip(textOf(group, index))))
  const groupOf = new Map(groups.flatMap((group, index) => group.map(({ id }) => [id, index] as const)))

  return async (memberId: string): Promise<Buffer<ArrayBuffer> | null> => {
    const index = groupOf.get(memberId)
    const group = index !== undefined && groups[index]
    if (!group) return null
    const own = await zip(textOf(markedFor(memberId, group), index))
    return Buffer.concat([begin, ...zipped.with(index, own), end])
  }
}

async function overviewOf(house: House, workspaceId: string, all: TeamProject[]): Promise<TeamOverview> {
  const { db } = house
  const workspace = await db
    .selectFrom('workspaces')
    .select('name')
    .where('id', '=', workspaceId)
    .executeTakeFirstOrThrow()
  const people = await peopleOf(db, workspaceId)
  const busy = new Set(people.map(person => person.project_id))
  // Others get the same list, so only copies say who is where.
  const projects = all.map(project => (busy.has(project.id) ? structuredClone(project) : project))
  const owner = people.find(person => person.role === 'admin')
  const gone = new Date(house.now().getTime() - GONE_AFTER_MS).toISOString()

  const members = people.map((person): TeamMember => {
    const project = person.project_id ? projects.find(each => each.id === person.project_id) : undefined
    const status = person.status && (person.reported_at ?? '') > gone ? person.status : 'offline'
    const work = project ? workOn(project, person, status) : null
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

function workOn(
  project: TeamProject,
  { stage_number, activity }: { stage_number: number | null; activity: string | null },
  presence: PresenceStatus,
): MemberWork {
  const known = project.stages.find(each => each.number === stage_number)
  // Who has gone can't say any more that the stage was approved since.
  const isOver = presence === 'offline' && known?.status === 'done'
  const stage = isOver ? undefined : known
  return {
    projectId: project.id,
    projectName: project.name,
    repository: project.repository,
    stageNumber: stage?.number ?? null,
    stageName: stage?.name ?? null,
    stageStatus: stage?.status ?? null,
    activity: isOver ? null : activity,
  }
}

/** The first to have joined comes first: the workspace is theirs. */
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
  // Without a join: there are ten stages to a project, and each would bring the project's texts along.
  const stages = await stagesWithRuns(db)
    .where('stages.project_id', 'in', query =>
      query.selectFrom('projects').select('id').where('workspace_id', '=', workspaceId),
    )
    .orderBy('stages.project_id')
    .orderBy('stages.number')
    .execute()
  for (const { project_id, waitsFor, device, ...stage } of stages) {
    const status = shownStatus({ ...stage, waitsFor, device })
    byId.get(project_id)?.stages.push({ ...stage, status, memberIds: [] })
  }
  return projects
}
