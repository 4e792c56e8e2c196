/** A workspace for the tests of the team's screens: seven people and four projects. */
import { STAGE_KINDS, usualStage } from '../../../common/stage-kinds'
import type { StageStatus } from '../../../main/session/records'
import type { MemberWork, TeamMember, TeamOverview, TeamProject } from '../../../main/team/records'
import { HALDEN, me } from '../../for-tests/people'

export const MINUTE = 60_000
export const DAY = 24 * 60 * MINUTE
/**
 * Counts back from the moment of the call. The constants below call it once, when the module
 * loads, so their times age while the tests run.
 */
export const ago = (ms: number) => new Date(Date.now() - ms).toISOString()

/** The last status holds for all stages that follow. */
export const projectOf = (name: string, ...statuses: StageStatus[]): TeamProject => {
  // Each run of characters that aren't word characters becomes one hyphen: "Field Ops" gives
  // `field-ops`, and so the id `prj_field-ops`. Names that differ only in such characters would
  // share an id.
  const slug = name.toLowerCase().replaceAll(/\W+/g, '-')
  // Stages without a status of their own are 'not_started': `TIDEWATCH` has stage 1 done, stage 2
  // in review and nothing begun after that. `memberIds` stays empty until `overviewOf` fills it.
  return {
    id: `prj_${slug}`,
    name,
    repository: `halden/${slug}`,
    stages: STAGE_KINDS.map((kind, index) => ({
      number: index + 1,
      name: usualStage(kind).name,
      kind,
      status: statuses[index] ?? 'not_started',
      memberIds: [],
    })),
  }
}

/**
 * Slices of it place the status that matters: six done stages put 'running' on stage 7 of
 * `CLINIC`, seven put 'failed' on stage 8 of `WAREHOUSE`.
 */
const DONE = Array<StageStatus>(9).fill('done')
export const TIDEWATCH = projectOf('Tidewatch', 'done', 'needs_review')
export const CLINIC = projectOf('Clinic Intake', ...DONE.slice(0, 6), 'running')
export const WAREHOUSE = projectOf('Warehouse Returns and Label Printing', ...DONE.slice(0, 7), 'failed')
export const FIELD_OPS = projectOf('Field Ops', ...DONE, 'queued')

export const workOn = (project: TeamProject, stageNumber: number | null, activity: string): MemberWork => {
  // With null no stage is found, so its name and status become null too, while the project is
  // still set.
  const stage = project.stages.find(({ number }) => number === stageNumber)
  return {
    projectId: project.id,
    projectName: project.name,
    repository: project.repository,
    stageNumber,
    stageName: stage?.name ?? null,
    stageStatus: stage?.status ?? null,
    activity,
  }
}

export const memberOf = (displayName: string, more: Partial<TeamMember> = {}): TeamMember => {
  // The id and the address come from the first name alone, so two members with the same first name
  // would clash unless `more` sets them apart.
  const first = displayName.toLowerCase().split(' ')[0]
  return {
    id: `mbr_${first}`,
    displayName,
    email: `${first}@halden.example`,
    role: 'product_builder',
    isOwner: false,
    isYou: false,
    presence: { status: 'offline' },
    lastActivityAt: null,
    work: null,
    ...more,
  }
}

/**
 * Evaluated once, so members who spread it without a time of their own have exactly the same last
 * activity.
 */
const active = { presence: { status: 'active' }, lastActivityAt: ago(20_000) } as const

/**
 * The id is that of the membership in `me()`, so this member and the signed-in user match.
 */
export const YOU = memberOf('Ines Moreau', {
  ...active,
  id: me().membership!.id,
  role: 'admin',
  isOwner: true,
  isYou: true,
  work: workOn(TIDEWATCH, 2, 'Reviewing PRODUCT.md'),
})
export const JONAS = memberOf('Jonas Weber', {
  ...active,
  work: workOn(WAREHOUSE, 8, 'Looking into the failed run'),
})
/**
 * `lastActivityAt` has to follow the spread, or the shared time would replace it.
 */
export const AIKO = memberOf('Aiko Tanaka', {
  ...active,
  role: 'admin',
  lastActivityAt: ago(3 * MINUTE),
  work: workOn(TIDEWATCH, null, 'Browsing artifacts'),
})
export const SAMUEL = memberOf('Samuel Okafor', {
  presence: { status: 'idle' },
  lastActivityAt: ago(12 * MINUTE),
  work: workOn(CLINIC, 7, 'Following the agent run'),
})
export const MAXIMILIANE = memberOf('Maximiliane Featherstonehaugh-Cholmondeley von Hohenstein', {
  presence: { status: 'idle' },
  lastActivityAt: ago(4 * DAY),
  work: workOn(
    WAREHOUSE,
    8,
    'Reviewing warehouse-returns-and-label-printing-acceptance-criteria-for-the-second-quarter.md',
  ),
})
export const LENA = memberOf('Lena Berg', { role: 'reviewer', lastActivityAt: ago(9 * DAY) })
/** Has never been here. */
const TOMAS = memberOf('Tomas Albuquerque de Vasconcelos', { role: 'reviewer' })

/**
 * Already in the order that sorting by activity gives, from the latest to the one never seen.
 */
export const MEMBERS = [YOU, JONAS, AIKO, SAMUEL, MAXIMILIANE, LENA, TOMAS]

/**
 * Derives the stages' members and the summary from its arguments, so they agree with whatever a
 * test passes in. Projects and stages are copied, which leaves the shared constants unchanged.
 */
export function overviewOf(
  members: TeamMember[] = MEMBERS,
  projects: TeamProject[] = [TIDEWATCH, CLINIC, WAREHOUSE, FIELD_OPS],
): TeamOverview {
  // Somebody at work on a project but on no stage, like `AIKO`, is listed under none of its
  // stages.
  const onStage = (project: TeamProject, number: number) =>
    members.filter(({ work }) => work?.projectId === project.id && work.stageNumber === number)
  // Counts projects, not stages: one with several matching stages counts once. By default `CLINIC`
  // (running) and `FIELD_OPS` (queued) make 2 in motion, and `TIDEWATCH` is the 1 that waits.
  const having = (...statuses: StageStatus[]) =>
    projects.filter(({ stages }) => stages.some(({ status }) => statuses.includes(status))).length
  return {
    workspace: { name: HALDEN.name },
    members,
    projects: projects.map(project => ({
      ...project,
      stages: project.stages.map(stage => ({
        ...stage,
        memberIds: onStage(project, stage.number).map(({ id }) => id),
      })),
    })),
    summary: {
      members: members.length,
      activeNow: members.filter(({ presence }) => presence.status === 'active').length,
      projectsInMotion: having('queued', 'running'),
      waitingOnHuman: having('needs_review'),
    },
  }
}
