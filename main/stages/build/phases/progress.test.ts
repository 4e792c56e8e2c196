/*
 * Checks what is worked out from the record: how far the stage and its phases are, which task or
 * message is next, what the user has to do and what the screen shows. The records are made in
 * memory, without a store. Events are written as log lines, parsed and folded into them, and then
 * the functions under test read the result.
 */
import { expect, test } from 'vitest'
import type { Phase, Stage } from '../../../session/records'
import { line, parseLine } from '../../common/log'
import type { TaskFile } from '../tasks/records'
import { fold, rebuild } from './fold'
import { blank, type Stage06Memory } from './memory'
import { nextTask, phaseStatus, stagePhase, waitingOf } from './progress'
import type { MessageMode, Stage06Event, TaskOutcome } from './records'
import { nextTalk, phaseNotes, replyKind } from './threads'
import { view } from './view'

const stage = (number: number, kind: string, more: Partial<Stage> = {}) =>
  ({
    number,
    kind,
    status: 'not_started',
    gate: { approvedAt: null },
    carried: null,
    loopReturn: null,
    ...more,
  }) as Stage

const approved = { status: 'done' } as const
const plan = stage(5, 'phase_breakdown', approved)

/**
 * The id follows from the number: `phase(1)` is "p1", which is the phase that the events with `ON`
 * belong to.
 */
const phase = (number: number, status: Phase['status'] = 'pending') =>
  ({
    id: `p${number}`,
    number,
    name: `Part ${number}`,
    kind: null,
    status,
    features: [],
    exitCriteria: [],
    tasks: [],
  }) as unknown as Phase

function memory(
  phases: Phase[] = [phase(1), phase(2)],
  own: Partial<Stage> = {},
  upstream = plan,
): Stage06Memory {
  const stages = [upstream, stage(6, 'implementation', own), stage(7, 'testing')]
  const project = { id: 'p', name: 'Shop', iteration: 1, stages, facts: { branch: 'main' } }
  // Spread after `blank()`, whose `upstream` is null and would otherwise win.
  const base = { project, stage: stages[1], upstream, runs: [], working: null, sideWork: new Map() }
  const record = { ...blank(), ...base, upstream } as unknown as Stage06Memory
  // Makes the rows. They have to exist before events are added, since the fold drops an event
  // whose phase has no row.
  rebuild(record, phases, [])
  return record
}

type EventOf<Type> = Omit<Extract<Stage06Event, { type: Type }>, 'phase' | 'phaseId'>

const ON = { phase: 1, phaseId: 'p1' }
const spent = { costUsd: 1, tokens: 10 }

function add(record: Stage06Memory, ...events: Stage06Event[]): Stage06Memory {
  for (const event of events) {
    // Goes through the written form and back, so the fold gets what it would read from a log.
    const { text, ts } = line.event(event)
    fold(record, parseLine(text, ts, { run: 1 })!)
  }
  return record
}

/** "2: 1, 9" waits for the tasks 1 and 9. */
function planned(record: Stage06Memory, ...tasks: string[]): Stage06Memory {
  const files = tasks.map(text => {
    // The first number is the task, the others are what it depends on: "2: 1, 9" gives "2" and
    // ["1", "9"].
    const [id = '', ...others] = text.match(/\d+/g) ?? []
    return { vaskId: id, title: `Task ${id}`, dependsOn: others, file: '' } as unknown as TaskFile
  })
  return add(record, { type: 'plan', tasks: files, features: [], model: 'opus', ...spent, ...ON })
}

const ended = (task: string, outcome: TaskOutcome, reason: string | null = null): Stage06Event => ({
  ...ON,
  ...spent,
  type: 'task-end',
  task,
  outcome,
  reason,
  durationMs: 1,
  files: [],
  commit: null,
  model: null,
})
const started = { type: 'phase-start', branch: 'b', base: 'main', ...ON } as const
const say = (task: string, id: string, mode: MessageMode = 'ask'): Stage06Event => ({
  ...ON,
  type: 'message',
  task,
  id,
  mode,
  text: `Say ${id}`,
})
/**
 * By default it answers no message. The fold doesn't take that for a mere remark, so such a reply
 * closes the agent's open question.
 */
const reply = (task: string, more: Partial<EventOf<'reply'>> = {}): Stage06Event => ({
  ...ON,
  ...spent,
  type: 'reply',
  task,
  id: 'r',
  to: [],
  kind: 'answer',
  text: '',
  question: null,
  commit: null,
  sessionId: null,
  ...more,
})
const question = { kind: 'question', text: 'A or B?' } as const

const sent = { iteration: 1, attempts: 1, maxAttempts: 3, from: { stageNumber: 7, findingIds: [] } } as never

// Each row has a record, the expected state of the stage and that of its first phase. The two can
// differ: with phase 1 merged and phase 2 pending, the stage is still building.
test.each([
  ['nothing has begun', memory(), 'not_started', 'pending'],
  ['the plan isn’t approved', memory(undefined, {}, stage(5, 'phase_breakdown')), 'locked', 'pending'],
  [
    'the plan was edited after its approval',
    memory(undefined, {}, stage(5, 'phase_breakdown', { gate: { approvedAt: '2026' } as Stage['gate'] })),
    'not_started',
    'pending',
  ],
  ['the first phase is entered', add(memory(), started), 'building', 'planning'],
  ['it has its tasks', planned(memory(), '1'), 'building', 'building'],
  [
    'all are closed',
    add(planned(memory(), '1', '2'), ended('1', 'done'), ended('2', 'skipped')),
    'review',
    'review',
  ],
  ['one is blocked', add(planned(memory(), '1'), ended('1', 'blocked')), 'building', 'building'],
  ['the second phase is next', memory([phase(1, 'merged'), phase(2)]), 'building', 'merged'],
  ['all is merged', memory([phase(1, 'merged')]), 'review', 'merged'],
  ['the stage is approved', memory([phase(1, 'merged')], approved), 'approved', 'merged'],
  ['findings came back', memory([phase(1, 'merged')], { loopReturn: sent }), 'returned', 'merged'],
])('when %s, the stage is as it says', (_, record, ofStage, ofPhase) => {
  expect([stagePhase(record), phaseStatus(record, record.phases[0]!)]).toEqual([ofStage, ofPhase])
})

// A skipped task no longer holds up those behind it, a blocked one does. Tasks that wait for each
// other must not bring the work to a halt, so the first is taken.
test.each([
  ['the first one', planned(memory(), '1', '2'), '1'],
  ['the one that waits for nobody', planned(memory(), '1: 2', '2'), '2'],
  ['one that waits for a task that no phase has', planned(memory(), '1: 99'), '1'],
  ['the one behind a skipped task', add(planned(memory(), '1', '2: 1'), ended('1', 'skipped')), '2'],
  ['none behind a blocked one', add(planned(memory(), '1', '2: 1'), ended('1', 'blocked')), undefined],
  ['the first of those that wait for each other', planned(memory(), '1: 2', '2: 1'), '1'],
  ['the one that was stopped', add(planned(memory(), '1'), ended('1', 'stopped')), '1'],
])('next is %s', (_, record, task) => expect(nextTask(record, record.phases[0]!)?.vaskId).toBe(task))

const checkpoint = { type: 'checkpoint', task: '1', ...ON } as const
/**
 * Both events note the same wait, so the first alone is enough if the second never came.
 */
const asks = [ended('2', 'question', 'A or B?'), reply('2', question)]

// In the case with a question in between, the checkpoint sets the review of task 1, the question
// of task 2 moves it to `reviewAfterAnswer`, and the answer brings it back.
test.each([
  ['a review', [checkpoint], '1 review'],
  ['nothing once the work goes on', [checkpoint, started], undefined],
  [
    'an answer, also when the application died before the agent’s words were noted',
    asks.slice(0, 1),
    '2 question',
  ],
  ['nothing once it is answered', [...asks, reply('2')], undefined],
  [
    'the review again after a question in between',
    [checkpoint, reply('2', question), reply('2')],
    '1 review',
  ],
  ['nothing from a task that was skipped', [...asks, ended('2', 'skipped')], undefined],
])('the stage waits for %s', (_, events, waits) => {
  const waiting = waitingOf(add(planned(memory(), '1', '2'), ...events))
  expect(waiting && `${waiting.task} ${waiting.reason}`).toBe(waits ?? null)
})

test('a message reaches the task that can take it', () => {
  const record = planned(memory(), '1', '2', '3')
  const next = () => nextTalk(record)?.task.vaskId
  // Neither task has begun, so both messages stay queued.
  add(record, say('1', 'a'), say('2', 'b', 'comment'))
  expect(next()).toBe(undefined)
  // Now both could take theirs, and the task with the open question comes first.
  add(record, ended('1', 'blocked'), ended('2', 'question', 'A or B?'))
  expect(next()).toBe('2')
  // "b" is only a comment, so this reply leaves the question open, and the message for task 1 has
  // to wait.
  add(record, reply('2', { to: ['b'] }))
  // The agent's own question is still open.
  expect(next()).toBe(undefined)
  // "c" has the mode "answer", so the reply to it closes the question and task 1 gets its turn.
  add(record, say('2', 'c', 'answer'), reply('2', { to: ['c'] }))
  expect(next()).toBe('1')
  const [one, two] = record.phases[0]!.tasks
  // The comment on task 2 is passed on to task 1 as well, while the answer "c" appears just in the
  // notes of task 2.
  expect(phaseNotes(record.phases[0]!, one!)).toEqual(['VASK-2: Say b'])
  expect(phaseNotes(record.phases[0]!, two!)).toEqual(['VASK-2: Say b', 'VASK-2: Say c'])
  const [message] = record.phases[0]!.tasks[1]!.thread
  expect(message).toMatchObject({ status: 'answered' })
  expect(replyKind([message as never], true)).toBe('noted')
})

test('what happened to a phase that is gone counts no more', () => {
  const record = add(planned(memory(), '1'), ended('1', 'done'), checkpoint)
  // The new phase has the same number but another id. The old events stay in the record and name
  // "p1", so none of them is applied.
  rebuild(record, [{ ...phase(1), id: 'new' }], [])
  expect(record.phases[0]).toMatchObject({ planned: false, tasks: [], planCostUsd: 0 })
  expect([stagePhase(record), waitingOf(record), record.focus]).toEqual(['not_started', null, null])
})

test('what was cut off isn’t shown as going on', () => {
  const record = planned(memory(), '1')
  const [row] = record.phases
  // Set by hand, because the fold doesn't fill in a task's steps.
  row!.tasks[0]!.steps = [{ key: 'work', label: 'Work', status: 'active' }]
  // No `fix-end` follows and nobody works, so the view must show "stopped" although the row says
  // "running".
  add(record, { type: 'fix-start', fix: 1, conflicts: [], failing: ['lint'], ...ON })
  // The total of 1 is the cost of the plan, as starting a fix adds nothing. The empty object
  // stands for the second phase, because the arrays must be equally long.
  expect(view(record)).toMatchObject({
    phases: [{ tasks: [{ label: 'VASK-1', steps: [{ status: 'pending' }] }], agent: 'claude_code' }, {}],
    fix: { n: 1, status: 'stopped', phase: 1 },
    current: 1,
    totalCostUsd: 1,
  })
})
