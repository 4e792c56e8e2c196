// Who is in the workspace, whether they are at their machine, and what they are on.

import { z } from 'zod'
import type { MemberWork, TeamMember, TeamOverview, TeamProject } from '../../main/team/records'
import type { House } from '../house'
import { answer } from '../http/answers'
import { readBody } from '../http/body'
import type { App, Caller } from '../http/caller'
import { notFound } from '../http/refusal'
import { onceAChange } from '../pipeline/project-lists'
import type { Db } from '../storage/database'

/** Clients report every minute: whoever misses two reports has gone. */
const GONE_AFTER_MS = 150_000

const Report = z.object({
  state: z.enum(['active', 'idle', 'offline']),
  projectId: z.string().max(80).nullish(),
  stageNumber: z.int().min(1).max(50).nullish(),
  activity: z.string().max(160).nullish(),
})

export function presenceRoutes(app: App, house: House): void {
  app.put('/team/presence', async c => {
    const { state, projectId, stageNumber, activity } = await readBody(c, Report)
    const now = house.now().toISOString()
    const seen = { status: state, reported_at: now }
    const doing = {
      project_id: projectId ?? null,
      stage_number: projectId ? (stageNumber ?? null) : null,
      activity: activity || null,
    }
    await house.db
      .insertInto('presence')
      .values({
        member_id: c.get('caller').memberId,
        ...seen,
        ...doing,
        active_at: state === 'active' ? now : null,
      })
      .onConflict(known =>
        known.column('member_id').doUpdateSet({
          ...seen,
          ...(state !== 'offline' && doing),
          ...(state === 'active' && { active_at: now }),
        }),
      )
      .execute()
    return c.body(null, 204)
  })

  const projectsOf = onceAChange(house, id => readProjects(house.db, id))
  const overview = async (caller: Caller) => overviewOf(house, caller, await projectsOf(caller.workspaceId))

  app.get('/team', async c => answer(c, await overview(c.get('caller'))))

  app.get('/team/members/:id', async c => {
    const { members } = await overview(c.get('caller'))
    const member = members.find(each => each.id === c.req.param('id'))
    if (!member) throw notFound('member')
    return answer(c, member)
  })
}

async function overviewOf(house: House, caller: Caller, all: TeamProject[]): Promise<TeamOverview> {
  const { db } = house
  const workspace = await db
    .selectFrom('workspaces')
    .select('name')
    .where('id', '=', caller.workspaceId)
    .executeTakeFirstOrThrow()
  const people = await peopleOf(db, caller.workspaceId)
  const busy = new Set(people.map(person => person.project_id))
  // Others get the same list, so only copies say who is where.
  const projects = all.map(project => (busy.has(project.id) ? structuredClone(project) : project))
  const owner = people.find(person => person.role === 'admin')
  const gone = new Date(house.now().getTime() - GONE_AFTER_MS).toISOString()

  const members = people.map((person): TeamMember => {
    const project = person.project_id ? projects.find(each => each.id === person.project_id) : undefined
    const work = project ? workOn(project, person.stage_number, person.activity) : null
    if (work?.stageNumber) {
      project?.stages.find(stage => stage.number === work.stageNumber)?.memberIds.push(person.id)
    }
    return {
      id: person.id,
      displayName: person.display_name,
      email: person.email,
      role: person.role,
      isOwner: person === owner,
      isYou: person.id === caller.memberId,
      presence: { status: person.status && (person.reported_at ?? '') > gone ? person.status : 'offline' },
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

function workOn(project: TeamProject, number: number | null, activity: string | null): MemberWork {
  const stage = project.stages.find(each => each.number === number)
  return {
    projectId: project.id,
    projectName: project.name,
    repository: project.repository,
    stageNumber: stage?.number ?? null,
    stageName: stage?.name ?? null,
    stageStatus: stage?.status ?? null,
    activity,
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
  const stages = await db
    .selectFrom('stages')
    .select(['project_id', 'number', 'name', 'kind', 'status'])
    .where('project_id', 'in', query =>
      query.selectFrom('projects').select('id').where('workspace_id', '=', workspaceId),
    )
    .orderBy('project_id')
    .orderBy('number')
    .execute()
  for (const { project_id, ...stage } of stages) {
    byId.get(project_id)?.stages.push({ ...stage, memberIds: [] })
  }
  return projects
}
