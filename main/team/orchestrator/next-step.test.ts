/*
 * Runs the decisions about a teammate's work as plain function calls on hand-made records, with no
 * service and no computer behind them. The large table lays its rows over one permissive
 * situation, passes the result to nextStepOf and compares the answer in the short words of told.
 * Where the answer is a note, it is written into the assignment and the same situation is decided
 * again, which must not give a second note. The smaller tests after it cover which assignment
 * counts, which stage is next, who owns a stage and who gets it unasked.
 */
import { expect, test } from 'vitest'
import type { WaitsFor } from '../../../common/waits-for'
import type { Run, Stage } from '../../session/records'
import type { Assignment, Teammate } from '../records'
import {
  assignmentThatCounts,
  heirOf,
  isLeftToPeople,
  nextStage,
  nextStepOf,
  ownerOf,
  type Situation,
  type Step,
} from './next-step'

/**
 * Has no drive, so by itself it is a run that nobody works on, although its status is running.
 * Rows that need a computer at work use DRIVEN.
 */
const RUN = { id: 'run_1', status: 'running', trigger: 'auto', teammateId: 'forge', drive: null } as Run
const DRIVEN = { ...RUN, drive: { number: 1, device: 'laptop', memberId: 'ana', quietMs: 0 } }
const CANCELED = { ...RUN, status: 'canceled' } as Run
const NO_IMAGES = 'Nobody here draws pictures.'
/**
 * Canceled like a run that was stopped, but its error makes the difference: the message itself
 * becomes the reason that is shown. With the code of REPLACED the same status holds nothing up,
 * and the stage starts again.
 */
const NOT_BEGUN = { ...CANCELED, error: { code: 'no_images', message: NO_IMAGES } } as Run
const REPLACED = { ...CANCELED, error: { code: 'replaced', message: 'Replaced.' } } as Run

/**
 * Both runId and afterRunId are null, which equals lastRunId for a stage without a run. So the
 * assignment counts as up to date there, not as left over from an earlier run.
 */
const QUEUED = {
  id: 'job_1',
  teammateId: 'forge',
  status: 'queued',
  runId: null,
  waitingReason: null,
  waitsFor: null,
  afterRunId: null,
  assignedAt: '2026-12-01',
} as Assignment
const WORKING: Assignment = { ...QUEUED, status: 'working', runId: RUN.id }
/**
 * Without a runId it fits a stage that has no run. Rows about a run must pass 'run_1', else the
 * wait belongs to an older run and is decided anew.
 */
const waiting = (
  waitingReason: string,
  runId: string | null = null,
  waitsFor: WaitsFor = 'stage',
): Assignment => ({ ...QUEUED, status: 'waiting_on_human', waitingReason, waitsFor, runId })

/**
 * These sentences are written out again instead of imported, so a changed wording in next-step.ts
 * fails here.
 */
const REVIEW = 'Waiting on a human to review and approve.'
const FAILED = 'The stage failed — a human needs to look.'
const STOPPED = 'Somebody stopped this stage. Assign it again to go on.'
const STILL = 'The work stands still — a human needs to look.'
const OPEN = 'Open the stage to start it.'
const FIGMA = 'Connect Figma in Integrations.'
/**
 * Waiting for connections is the one wait that nextStepOf looks at again before a stage has begun.
 * The other waits stay until the assignment is outdated.
 */
const FOR_FIGMA = waiting(FIGMA, null, 'connections')
const FIGMA_AWAY = { toolId: 'figma', why: 'not_connected' } as const

/** "working", "queued in run_1", "waits: …", "start". */
function told(step: Step | null): string {
  // Steps other than notes are told by their name alone, and null becomes "nothing".
  if (step?.do !== 'note') return step?.do ?? 'nothing'
  const { status, waitingReason, runId } = step.change
  // A reason hides the status and the run, so a row that expects "waits: …" doesn't check runId. A
  // change to working with runId run_1 reads "working in run_1".
  const what = waitingReason ? `waits: ${waitingReason}` : `${status}${runId ? ` in ${runId}` : ''}`
  return step.later ? `${what} (later)` : what
}

/**
 * Nobody works on it here and it asks for nothing, as when the application was closed in the
 * middle of the work.
 */
const still: Situation['onThisComputer'] = {
  isWorking: false,
  turn: { who: 'person', does: null, halt: 'interrupted' },
}
const asks = (does: string): Situation['onThisComputer'] => ({
  isWorking: false,
  turn: { who: 'person', does, halt: null },
})

// A row holds the stage's status, a title, what differs from the usual situation, and the expected
// words. In the row with the endless name the full sentence has 29 + 300 × 5 = 1529 characters.
// What is expected has 29 + 93 × 5 + 4 + 1 = 499, which stays within the 500 of LONGEST_REASON.
// "(later)" marks notes that are written only if the next look finds the same.
test.each<[Stage['status'], string, Partial<Situation>, string]>([
  ['done', 'is over', { assignment: WORKING }, 'done'],

  ['running', 'is worked on', { run: DRIVEN }, 'working in run_1'],
  [
    'running',
    'was worked on by a computer that is gone',
    { run: { ...DRIVEN, drive: { ...DRIVEN.drive, quietMs: 600_000 } }, assignment: WORKING },
    'waits: The computer that works on it isn’t heard of any more. Assign it again to go on with it here.',
  ],
  [
    'running',
    'asks on another computer, which has told the service',
    { run: { ...RUN, waitsFor: 'Your answers' }, assignment: WORKING },
    'waits: Waiting for your answers.',
  ],
  [
    'running',
    'was paused on another computer',
    { run: { ...RUN, waitsFor: 'Your help' }, assignment: WORKING, isPaused: true },
    'nothing',
  ],
  ['running', 'is worked on, as is known', { run: DRIVEN, assignment: WORKING }, 'nothing'],
  [
    'running',
    'was answered',
    { run: DRIVEN, assignment: waiting('Waiting for your answers.', 'run_1') },
    'working in run_1',
  ],
  [
    'running',
    'asks',
    { assignment: WORKING, onThisComputer: asks('Your answer to T2') },
    'waits: Waiting for your answer to T2.',
  ],
  [
    'running',
    'waits for something with an endless name',
    { assignment: WORKING, onThisComputer: asks(`Your approval of ${'Cart '.repeat(300)}`) },
    `waits: Waiting for your approval of ${'Cart '.repeat(93)}Cart…`,
  ],
  ['running', 'may ask on another computer', { assignment: WORKING }, 'nothing'],
  ['running', 'stands still', { assignment: WORKING, onThisComputer: still }, `waits: ${STILL} (later)`],
  [
    'running',
    'stands still here, and asks on another computer',
    { assignment: waiting('Waiting for your answers.', 'run_1'), onThisComputer: still },
    'nothing',
  ],
  [
    'running',
    'was paused with its teammate',
    { assignment: WORKING, onThisComputer: still, isPaused: true },
    'queued in run_1',
  ],
  [
    'running',
    'goes on with its teammate',
    { assignment: { ...QUEUED, runId: RUN.id }, onThisComputer: still },
    'take up',
  ],
  ['running', 'is given to somebody else', { isOurs: false, onThisComputer: still }, 'nothing'],

  ['queued', 'is taken by somebody', { run: DRIVEN }, 'working in run_1'],
  ['queued', 'has nobody', { assignment: WORKING }, 'take up'],
  ['queued', 'has nobody, and is another’s', { assignment: WORKING, isOurs: false }, 'queued in run_1'],
  ['queued', 'was asked in vain', { assignment: WORKING, wasTriedEnough: true }, `waits: ${OPEN}`],
  ['queued', 'needs a person', { assignment: WORKING, hasStarter: false }, `waits: ${OPEN} (later)`],
  ['queued', 'has told so', { assignment: waiting(OPEN, 'run_1') }, 'nothing'],

  ['needs_review', 'is ready', { assignment: WORKING }, `waits: ${REVIEW}`],
  ['needs_review', 'is talked about', { assignment: waiting('Red or blue?', 'run_1', 'person') }, 'nothing'],
  [
    'needs_review',
    'had a tool in its way',
    { assignment: waiting('GitHub is unreachable.', 'run_1', 'repair') },
    `waits: ${REVIEW}`,
  ],
  ['failed', 'failed', { assignment: WORKING }, `waits: ${FAILED}`],
  ['failed', 'was given again since', { assignment: { ...QUEUED, afterRunId: RUN.id } }, 'start'],
  [
    'failed',
    'failed after a question',
    { assignment: waiting('Waiting for your answers.', 'run_1') },
    `waits: ${FAILED}`,
  ],

  ['not_started', 'can begin', {}, 'start'],
  ['not_started', 'was stopped', { run: CANCELED, assignment: WORKING }, `waits: ${STOPPED}`],
  ['not_started', 'couldn’t begin', { run: NOT_BEGUN, assignment: WORKING }, `waits: ${NO_IMAGES}`],
  ['not_started', 'the pipeline has begun anew', { run: REPLACED, assignment: WORKING }, 'start'],
  ['not_started', 'was stopped before anybody looked', { run: CANCELED }, `waits: ${STOPPED}`],
  [
    'not_started',
    'was given again',
    { run: CANCELED, assignment: { ...QUEUED, afterRunId: RUN.id } },
    'start',
  ],
  [
    'not_started',
    'was put back by the pipeline',
    { run: null, assignment: WORKING, isNext: false },
    'queued',
  ],
  ['not_started', 'was in review before', { run: null, assignment: waiting(REVIEW, 'run_0') }, 'start'],
  ['not_started', 'isn’t next', { isNext: false }, 'nothing'],
  ['not_started', 'is paused', { isPaused: true }, 'nothing'],
  ['not_started', 'is another’s', { isOurs: false }, 'nothing'],
  ['not_started', 'needs a person', { hasStarter: false }, `waits: ${OPEN}`],
  ['not_started', 'lacks a tool', { lack: FIGMA_AWAY }, `waits: ${FIGMA}`],
  ['not_started', 'still lacks it', { lack: FIGMA_AWAY, assignment: FOR_FIGMA }, 'nothing'],
  ['not_started', 'has its tool now', { assignment: FOR_FIGMA }, 'start'],
  [
    'not_started',
    'was refused by the service',
    { assignment: waiting('GitHub is unreachable.', null, 'repair') },
    'nothing',
  ],
  ['not_started', 'has a busy teammate', { isBusy: true }, 'nothing'],
  ['not_started', 'has its tool, and a busy teammate', { isBusy: true, assignment: FOR_FIGMA }, 'queued'],
])('%s: a stage that %s', (status, _, more, expected) => {
  const run = status === 'not_started' ? null : RUN
  // Everything here allows the work to begin, so a row names only what stands in its way. The
  // stage comes last because its lastRunId follows the row's run: left out, the usual run counts;
  // an explicit null gives null. So WORKING with run: null still names run_1 while the stage has
  // no run, and is outdated.
  const situation: Situation = {
    assignment: QUEUED,
    run,
    onThisComputer: null,
    lack: null,
    isNext: true,
    isOurs: true,
    hasStarter: true,
    isPaused: false,
    isBusy: false,
    wasTriedEnough: false,
    ...more,
    stage: { status, lastRunId: (more.run === undefined ? run : more.run)?.id ?? null } as Stage,
  }
  const step = nextStepOf(situation)
  expect(told(step)).toBe(expected)
  // Once it is written down, there is nothing more to write.
  if (step?.do !== 'note' || status === 'done') return
  // Only the assignment changes, as it would between two looks when nothing else has happened. A
  // decision that noted something new each time would write to the service without end. Done is
  // left out, since that case gives its note whatever the assignment says.
  const assignment = { ...situation.assignment, ...step.change }
  const then = nextStepOf({ ...situation, assignment })
  // A start or a take-up would be settled too; only a second note fails, and is then shown in
  // words.
  expect(then?.do === 'note' ? told(then) : 'settled').toBe('settled')
})

test('of several on one stage, the one whose run it is counts, else the one who came last', () => {
  const forge = { ...QUEUED, id: 'forge', assignedAt: '2026-12-01' }
  const quill = { ...QUEUED, id: 'quill', teammateId: 'quill', assignedAt: '2026-12-02' }
  // Quill came a day later, yet the running run carries forge's teammateId.
  expect(assignmentThatCounts([forge, quill], RUN)).toBe(forge)
  // Quill stands first in the list here, so taking the last element without sorting by time would
  // wrongly give forge.
  expect(assignmentThatCounts([quill, forge], null)).toBe(quill)
  // A canceled run no longer speaks for its teammate, so time decides again.
  expect(assignmentThatCounts([quill, forge], CANCELED)).toBe(quill)
})

const stage = (number: number, status: Stage['status'], approvedAt: string | null = null) =>
  ({ number, status, gate: { approvedAt, approvedBy: 'ana' } }) as Stage
const mate = (id: string, more: Partial<Teammate> = {}) =>
  ({
    id,
    preset: 'engineer',
    owns: 'all',
    paused: false,
    createdAt: '2026-12-10T00:00:00Z',
    ...more,
  }) as Teammate

test('the next stage is the first that isn’t done, also behind one that was only edited', () => {
  // Out of order on purpose: the answer must come from the numbers, not from the places in the
  // list.
  const stages = [
    stage(3, 'not_started'),
    stage(2, 'needs_review', '2026-12-11'),
    stage(1, 'done', '2026-12-10'),
  ]
  // Stage 2 is in review but has an approval, so it was only edited since and doesn't hold up
  // stage 3. Without that approval, in the next line, it is the next stage itself.
  expect(nextStage({ stages })?.number).toBe(3)
  expect(nextStage({ stages: stages.with(1, stage(2, 'needs_review')) })?.number).toBe(2)
})

test('a teammate owns the kinds that have their numbers in the standard pipeline, whatever their place in another', () => {
  const team = [mate('iris', { owns: [3, 4] }), mate('compass', { owns: [5] })]
  const ownerAt = (number: number, kind?: Stage['kind']) =>
    ownerOf(team, { ...stage(number, 'not_started'), kind } as Stage)?.id
  // The kind wins over the place: a phase_breakdown at place 3 goes to compass, who owns 5, and
  // not to iris, who owns 3. An implementation at place 5 belongs to neither. Only a stage without
  // a kind goes by its number.
  expect(ownerAt(3, 'phase_breakdown')).toBe('compass')
  expect(ownerAt(7, 'screen_flow')).toBe('iris')
  expect(ownerAt(5, 'implementation')).toBeUndefined()
  expect(ownerAt(4)).toBe('iris')
})

test('a stage has one owner, who gets what was approved since they came and nobody has begun', () => {
  // For stage 2 the search passes over atlas as orchestrator, argus as paused and iris for owning
  // only 3. Forge and quill both own all, and forge comes first.
  const team = [
    mate('atlas', { preset: 'orchestrator' }),
    mate('argus', { paused: true }),
    mate('iris', { owns: [3] }),
    mate('forge'),
    mate('quill'),
  ]
  const next = stage(2, 'not_started')
  expect(ownerOf(team, next)?.id).toBe('forge')
  const heir = (approvedAt: string | null, paused = false, mates = team) =>
    heirOf({ paused }, next, mates, approvedAt)?.id ?? null
  // The teammates were made at midnight on 10 December. An approval one second later hands the
  // stage on, one a second earlier doesn't.
  expect(heir('2026-12-10T00:00:01Z')).toBe('forge')
  expect(heir('2026-12-09T23:59:59Z')).toBeNull()
  expect(heir(null)).toBeNull()
  expect(heir('2026-12-11', true)).toBeNull()
  // The later of the two creation dates decides. With an orchestrator made on the 20th, an
  // approval on the 19th gives nobody the stage, although forge was there already.
  const late = team.with(0, mate('atlas', { preset: 'orchestrator', createdAt: '2026-12-20' }))
  expect(['2026-12-19', '2026-12-21'].map(at => heir(at, false, late))).toEqual([null, 'forge'])
  expect([null, RUN, CANCELED, { ...RUN, trigger: 'user' } as Run].map(isLeftToPeople)).toEqual([
    false,
    false,
    true,
    true,
  ])
})
