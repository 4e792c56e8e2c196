/** AI teammates for the tests of their screen, with every kind of work that a card can show. */
import type {
  AgenticTeamOverview,
  Assignment,
  Teammate,
  TeammatePreset,
  TeamProject,
} from '../../main/team/records'
import { HALDEN } from '../for-tests/people'
import { CLINIC, FIELD_OPS, JONAS, TIDEWATCH, WAREHOUSE, YOU } from '../team/common/for-tests'

/**
 * The id comes from the name, as 'Atlas' gives `mate_atlas`, so two mates of one name would share
 * it. The preset is the role in lower case: 'Orchestrator' gives 'orchestrator', the value that
 * the screen compares with. `more` comes last and wins over each default.
 */
const mateOf = (name: string, roleTitle: string, more: Partial<Teammate> = {}): Teammate => ({
  id: `mate_${name.toLowerCase().replaceAll(/\W+/g, '_')}`,
  name,
  roleTitle,
  preset: roleTitle.toLowerCase(),
  status: 'idle',
  paused: false,
  owns: 'all',
  tools: [],
  prompt: '',
  skills: [],
  pairedMemberName: null,
  pairedMemberId: null,
  createdAt: '2026-03-01T08:00:00.000Z',
  primaryAction: 'assign',
  assignment: null,
  ...more,
})

/**
 * Shared by all calls in this module and never reset. Building the example crew twice therefore
 * gives its work different ids, and a test should read an id from the work instead of writing it
 * out.
 */
let jobs = 0

/**
 * The project must have a stage at `stageNumber`, counted from 1. The stage name is read from that
 * argument, so a `stageNumber` in `more` changes the number but not the name.
 */
export const workOf = (
  { id, name, pairedMemberName }: Teammate,
  project: TeamProject,
  stageNumber: number,
  title: string,
  more: Partial<Assignment> = {},
): Assignment => ({
  id: `job_${++jobs}`,
  teammateId: id,
  teammateName: name,
  projectId: project.id,
  projectName: project.name,
  stageNumber,
  stageName: project.stages[stageNumber - 1]!.name,
  title,
  status: 'queued',
  waitingReason: null,
  waitsFor: null,
  runId: null,
  lastNudgedAt: null,
  pairedMemberName,
  memberId: YOU.id,
  assignedAt: '2026-03-05T14:00:00.000Z',
  afterRunId: null,
  waitingSince: null,
  ...more,
})

/**
 * The two kinds of work that change a teammate's own status. Queued or done work isn't listed, and
 * `busy` falls back to 'idle' for it.
 */
const STATUS = { working: 'working', waiting_on_human: 'waiting' } as const

/** The teammate with what it is on. */
export const busy = (
  mate: Teammate,
  work: Assignment,
  primaryAction: Teammate['primaryAction'],
): Teammate => ({
  ...mate,
  primaryAction,
  status: STATUS[work.status as keyof typeof STATUS] ?? 'idle',
  assignment: {
    id: work.id,
    text: work.waitingReason ?? work.title,
    projectId: work.projectId,
    projectName: work.projectName,
    stageNumber: work.stageNumber,
    stageName: work.stageName,
    runId: work.runId,
    pairedWith: work.pairedMemberName,
  },
})

/**
 * The board and the summary are derived from the two lists, so they can't contradict them. It
 * doesn't link the lists: a teammate shows work on the card only if it went through `busy` first.
 * All done work lands in `doneToday`, whatever its date.
 */
export function crewOf(teammates: Teammate[], assignments: Assignment[] = []): AgenticTeamOverview {
  const having = (status: Assignment['status']) => assignments.filter(each => each.status === status)
  // Looks at the status alone. A paused teammate whose status is 'idle' counts as idle.
  const count = (status: Teammate['status']) => teammates.filter(each => each.status === status).length
  return {
    workspace: { name: HALDEN.name },
    teammates,
    assignments,
    board: {
      working: having('working'),
      waitingOnHuman: having('waiting_on_human'),
      queued: having('queued'),
      doneToday: having('done'),
    },
    summary: {
      teammates: teammates.length,
      workingNow: count('working'),
      waitingOnHuman: count('waiting'),
      idle: count('idle'),
    },
  }
}

/**
 * Sets the id and the name from one person, so that the two can't disagree.
 */
const pair = ({ id, displayName }: { id: string; displayName: string }) => ({
  pairedMemberId: id,
  pairedMemberName: displayName,
})

/**
 * The empty list replaces the default 'all', so this one owns no stage and can't be given any in
 * the dialog.
 */
export const ATLAS = mateOf('Atlas', 'Orchestrator', { ...pair(YOU), owns: [], primaryAction: 'pause' })
export const QUILL = mateOf('Quill', 'Product lead', { ...pair(YOU), owns: [1, 2], tools: ['vask'] })
const IRIS = mateOf('Iris', 'Product designer', { owns: [3, 4], tools: ['pen_dev'] })
export const COMPASS = mateOf('Compass', 'Delivery planner', { owns: [5], paused: true })
export const FORGE = mateOf('Forge', 'Software engineer', { ...pair(JONAS), owns: [6], tools: ['github'] })
const ARGUS = mateOf('Argus', 'Quality engineer', { owns: [7, 9], tools: ['playwright'] })
const BEACON = mateOf('Beacon', 'Release engineer', { ...pair(JONAS), owns: [8, 10] })

/** Seven, as the presets make them: two wait, two work, two are idle, one is paused. */
export function exampleCrew(): AgenticTeamOverview {
  const waiting = { status: 'waiting_on_human' } as const
  // `busy` puts the waiting reason on the card in place of the title, while the board still shows
  // the title.
  const list = workOf(QUILL, TIDEWATCH, 2, 'Write the feature list', {
    ...waiting,
    waitingReason: 'Waiting on a human to review and approve.',
  })
  const screens = workOf(IRIS, FIELD_OPS, 4, 'Draw the work order', { status: 'working', runId: 'run_1' })
  // In a longer pipeline than the standard one.
  const place = { stageNumber: 12, runId: 'run_2' }
  // `place` overrides the 7 with 12, but the name stays that of stage 7. The project itself
  // needn't have twelve stages.
  const test = workOf(ARGUS, CLINIC, 7, 'Test the third phase', { status: 'working', ...place })
  const release = workOf(BEACON, WAREHOUSE, 8, 'Deploy v0.9 to the test address', {
    ...waiting,
    waitingReason: 'The stage failed — a human needs to look.',
  })
  // The summary counts two working, two waiting and three idle, since the paused one is among the
  // idle. The board has two working, two waiting, one queued and two done. The last three pieces
  // of work are on no card, and the queued one belongs to another member, so it runs on that
  // person's computer.
  return crewOf(
    [
      ATLAS,
      busy(QUILL, list, 'open_spec'),
      busy(IRIS, screens, 'open_run'),
      COMPASS,
      FORGE,
      busy(ARGUS, test, 'open_run'),
      busy(BEACON, release, 'nudge'),
    ],
    [
      list,
      screens,
      test,
      release,
      workOf(QUILL, FIELD_OPS, 1, 'Write the spec', { memberId: JONAS.id }),
      workOf(FORGE, CLINIC, 6, 'Build the third phase', { status: 'done' }),
      workOf(QUILL, TIDEWATCH, 1, 'Write the spec', { status: 'done' }),
    ],
  )
}

/**
 * Made from the mates above, so that name, role, stages and tools match theirs. The skill is added
 * here, as the mates themselves have none.
 */
export const PRESETS: TeammatePreset[] = [ATLAS, QUILL, FORGE].map(mate => ({
  preset: mate.preset,
  label: mate.roleTitle,
  description: `What a ${mate.roleTitle.toLowerCase()} does.`,
  roleTitle: mate.roleTitle,
  name: mate.name,
  prompt: `You are ${mate.name}.`,
  skills: [{ name: 'Hand-over', body: 'Use this when a stage passes on.' }],
  owns: mate.owns,
  tools: mate.tools,
}))
