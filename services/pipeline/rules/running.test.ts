import { expect, test } from 'vitest'
import type { GateMode, RunStatus } from '../../../main/session/records'
import { afterEdit, complete, resume } from './completing'
import { AT, findings, LOOP, lettersOf, NO_EVIDENCE, projectAt, runOf, staleOf, withStage } from './for-tests'
import type { Evidence } from './gates'
import type { ProjectState, RunState, Todo } from './project-state'
import { afterRun, refusedStatus } from './running'
import { refusedStart } from './starting'

const doings = (todo: Todo[]) => todo.map(({ do: what }) => what)

// The last two rows change nothing: `run_older` isn't the run that stage 3 points to, and a stage
// that is done stays done even when its own run fails.
test.each<[before: string, stage: number, run: Partial<RunState>, after: string]>([
  ['ddq-------', 3, { status: 'running' }, 'ddr-------'],
  ['ddr-------', 3, { status: 'needs_review' }, 'ddv-------'],
  ['ddr-------', 3, { status: 'done' }, 'ddv-------'],
  ['ddr-------', 3, { status: 'failed' }, 'ddf-------'],
  ['ddr-------', 3, { status: 'canceled' }, 'dd--------'],
  ['ddr-------', 3, { status: 'failed', id: 'run_older' }, 'ddr-------'],
  ['dddddddddd', 10, { status: 'failed' }, 'dddddddddd'],
])('%s: stage %i with a run that becomes %o gives %s', (before, stage, run, after) => {
  expect(lettersOf(afterRun(projectAt(before), runOf(stage, run), NO_EVIDENCE, AT).project)).toBe(after)
})

// Stage 4 makes documents, so it gets the earlier result back whether that was done or in review.
// Stage 7 doesn't: a failure shows as failed, and a cancellation would bring back only a result
// that was still in review.
test.each<[stage: number, status: RunStatus, first: RunStatus, after: string]>([
  [4, 'failed', 'needs_review', 'dddv------'],
  [4, 'canceled', 'needs_review', 'dddv------'],
  [4, 'failed', 'done', 'dddv------'],
  [4, 'canceled', 'done', 'dddv------'],
  // The run's result is about code that has changed since.
  [7, 'failed', 'needs_review', 'ddddddf---'],
  [7, 'canceled', 'done', 'dddddd----'],
])('a rework of stage %i that is %s, after a run that is %s, leaves %s', (stage, status, first, after) => {
  // Stage 4 gives `dddr------`: three stages done, the fourth running, the rest filled up to ten.
  const before = `${'d'.repeat(stage - 1)}r`.padEnd(10, '-')
  const earlier = runOf(stage, { id: 'run_first', status: first, hold_reasons: ['A gap'] })
  const { project } = afterRun(projectAt(before), runOf(stage, { status }), NO_EVIDENCE, AT, earlier)
  expect(lettersOf(project)).toBe(after)
  if (stage === 4) {
    // The stage has to point to the earlier run again. Otherwise `afterRun` would ignore whatever
    // happens to that run later, as it isn't the stage's last one.
    expect(project.stages[3]).toMatchObject({ last_run_id: 'run_first', gate_reasons: ['A gap'] })
  }
})

test('a result that is back in review is as old as it was, and from where it was', () => {
  const project = projectAt('dddr------', { iteration: 2 })
  const after = (project: ProjectState, iteration: number) => {
    const earlier = runOf(4, { id: 'run_first', status: 'done', iteration })
    const failed = runOf(4, { status: 'failed', iteration: 2 })
    return afterRun(project, failed, NO_EVIDENCE, AT, earlier).project.stages[3]
  }
  // In the same iteration, staleness is worked out anew; with nothing approved since, it is 0. A
  // result from iteration 1 is marked as carried over instead, and its staleness is left as the
  // project has it.
  expect(after(project, 2)).toMatchObject({ status: 'needs_review', stale: 0, carried_from: null })
  expect(after(project, 1)).toMatchObject({ status: 'needs_review', stale: 0, carried_from: 1 })
  // Later than the creation of the earlier run, so stage 2 was approved again after the result of
  // stage 4 was made. The times are compared as strings, which works because they share one ISO
  // format.
  const since = { approved_at: '2030-01-07T09:30:00.000Z' }
  expect(after(withStage(project, 2, since), 2)).toMatchObject({ status: 'needs_review', stale: 1 })
  // Stage 2 has no newer approval here, but it is being changed, and that alone makes the result
  // of stage 4 outdated.
  expect(after(withStage(project, 2, { status: 'needs_review' }), 2)).toMatchObject({ stale: 1 })
})

// The rule would send both back to stage 2. For a person's rework `afterFailure` doesn't ask it,
// as stage 3 would lose its result. The automatic run is sent back, so stages 3 and 4 start over,
// while stage 2 keeps its d until the queued run is created.
test.each([
  ['user', 'dddv------'],
  ['auto', 'dd--------'],
] as const)('in a loop, a rework of screens by “%s” that fails leaves %s', (trigger, after) => {
  const [build, ...others] = LOOP.phases
  const onFailure = { action: 'return', returnToStage: 2, maxAttempts: 2 } as const
  const loop = { ...LOOP, phases: [{ ...build!, onFailure }, ...others] }
  const earlier = runOf(4, { id: 'run_first', status: 'needs_review' })
  const failed = runOf(4, { status: 'failed', trigger })
  const { project } = afterRun(projectAt('dddr------', { loop }), failed, NO_EVIDENCE, AT, earlier)
  expect(lettersOf(project)).toBe(after)
})

test('a stage that can do without its tools begins without them', () => {
  const asked = {
    trigger: 'user',
    isUnderWay: false,
    statuses: new Map(['chatgpt', 'pen_dev', 'plovin_platform'].map(tool => [tool, 'unreachable' as const])),
  } as const
  // Each stage has only finished ones before it; otherwise `refusedStart` would answer with
  // `invalid_state` before it looks at the tools.
  const codes = [3, 4, 5].map(number => {
    const project = projectAt(`${'d'.repeat(number - 1)}`.padEnd(10, '-'))
    return refusedStart(project, project.stages[number - 1]!, asked)?.code
  })
  // The same tools are unreachable for all three stages, but only stage 5 is held up by them.
  expect(codes).toEqual([undefined, undefined, 'integration_unreachable'])
})

/**
 * Stage 9 needs more than a good run to pass by itself: a requirement that was checked and no
 * failed scenario. The table below tries it with both, without any evidence, and with one failure.
 */
const verified: Evidence = { ...NO_EVIDENCE, requirements: 1 }
const failedScenario: Evidence = { ...verified, failedScenarios: 1 }
// The same status counts differently by stage: with an automatic gate, a run in review opens stage
// 2 but not stage 6, which needs a run that is done. Stage 7 stays closed over a finding even when
// it is fixed, and stage 10 isn't opened by its run at all.
test.each<
  [stage: number, gate: GateMode, status: RunStatus, opens: boolean, evidence?: Evidence, hold?: string]
>([
  [2, 'approval', 'needs_review', false],
  [2, 'auto', 'needs_review', true],
  [2, 'pause_on_failure', 'needs_review', false, NO_EVIDENCE, 'A question is open'],
  [6, 'auto', 'needs_review', false],
  [6, 'auto', 'done', true],
  [7, 'pause_on_failure', 'done', true],
  [7, 'pause_on_failure', 'done', false, findings(['low', 'fixed'])],
  [8, 'auto', 'done', true],
  [9, 'auto', 'needs_review', true, verified],
  [9, 'auto', 'needs_review', false],
  [9, 'auto', 'needs_review', false, failedScenario],
  [10, 'auto', 'done', false],
])('stage %i with gate %s, run %s: passes by itself %s', (stage, gate, status, opens, evidence, hold) => {
  const working = projectAt(`${'d'.repeat(stage - 1)}r`.padEnd(10, '-'))
  const project = withStage(working, stage, { gate_mode: gate })
  const run = runOf(stage, { status, hold_reasons: hold ? [hold] : [] })
  const { project: after, todo } = afterRun(project, run, evidence ?? NO_EVIDENCE, AT)
  // `approved_by` is null when the gate has opened by itself, which tells this from a person's
  // approval.
  expect(after.stages[stage - 1]).toMatchObject(
    opens
      ? { status: 'done', approved_at: AT, approved_by: null }
      : { status: 'needs_review', gate_reasons: hold ? [hold] : [] },
  )
  expect(doings(todo).includes('accept run')).toBe(opens)
})

// An automatic approval of stage 1 queues stage 2, a person's doesn't. From stage 6 on, a person's
// approval also starts the next stage here. Finishing the build comes with canceling the runs of
// stages 7 to 10, which are about the code before it.
test.each<[before: string, approved: number, by: string | null, todo: Todo[]]>([
  ['v---------', 1, null, [{ do: 'queue run', stage: 2 }]],
  ['v---------', 1, 'mbr_1', []],
  [
    'dddddv----',
    6,
    'mbr_1',
    [{ do: 'finish build' }, { do: 'cancel runs', stages: [7, 8, 9, 10] }, { do: 'queue run', stage: 7 }],
  ],
  [
    'ddddddv---',
    7,
    'mbr_1',
    [
      { do: 'offer test deployment', stage: 8 },
      { do: 'queue run', stage: 8 },
    ],
  ],
  ['dddddddddv', 10, 'mbr_1', [{ do: 'ship iteration' }]],
])('%s: completing stage %i, approved by %s', (before, number, by, todo) => {
  const project = projectAt(before)
  expect(complete(project, number, { by, at: AT }).todo).toEqual(todo)

  // A pause holds back the start of the next stage, not the approval itself. What is held back is
  // kept in the project, so that `resume` can hand it out.
  const paused = complete({ ...project, paused: 1 }, number, { by, at: AT })
  expect(doings(paused.todo)).not.toContain('queue run')
  const { project: resumed, todo: later } = resume(paused.project)
  // Only starting and offering work is made up for. For stage 6 that is the run of stage 7: the
  // build was finished and the old runs canceled at the approval, so neither may come a second
  // time.
  expect(later).toEqual(todo.filter(one => one.do === 'queue run' || one.do === 'offer test deployment'))
  expect(resumed).toMatchObject({ paused: 0, follow_up: null })
})

test('a change of what is done outdates what was made from it, and the stage waits for approval again', () => {
  const edited = afterEdit(projectAt('ddddr-----'), 2)
  // Stages 3 and 4 were done and become stale. Stage 5 is still running, so it isn't marked.
  expect([lettersOf(edited), staleOf(edited)]).toEqual(['dvddr-----', [3, 4]])
  // The old approval time stays when a stage is edited. It is 0 below because a stage that was
  // waiting for review anyway isn't outdated by its own edit.
  expect(edited.stages[1]?.approved_at).toBe(AT)
  expect(afterEdit(projectAt('dv--------'), 2).stages[1]?.stale).toBe(0)

  const asked = { trigger: 'user', statuses: new Map(), isUnderWay: false } as const
  const [, , , fourth] = edited.stages
  // Stage 2 is back in review in both projects, but here it had been approved before, so stage 4
  // may start again. In `unfinished` it waits for its first approval and blocks stage 3.
  expect(fourth && refusedStart(edited, fourth, asked)).toBeNull()
  const unfinished = projectAt('dv-d------')
  expect(unfinished.stages[2] && refusedStart(unfinished, unfinished.stages[2], asked)).toEqual({
    code: 'invalid_state',
    message: 'Approve stage 02 first.',
  })

  // New code needs its checks again; a first completion outdates nothing.
  const rebuilt = complete(projectAt('dddddvdddd'), 6, { by: 'mbr_1', at: AT })
  // Completing stage 6 takes the results of stages 7 to 10 away instead of marking them stale, so
  // no stale stage is left.
  expect([lettersOf(rebuilt.project), staleOf(rebuilt.project)]).toEqual(['dddddd----', []])
  // In a later iteration, the work goes on behind what was carried over.
  const carried = withStage(projectAt('dvd-------'), 3, { carried_from: 1 })
  // Stage 3 is already done with its carried result, so the next stage to run is 4.
  expect(complete(carried, 2, { by: null, at: AT }).todo).toEqual([{ do: 'queue run', stage: 4 }])
  // `completed_in` says that stage 3 has been completed before, which makes this a repeat that
  // outdates stages 4 and 5.
  const again = complete(withStage(projectAt('ddvdd-----'), 3, { completed_in: 1 }), 3, { by: null, at: AT })
  expect(staleOf(again.project)).toEqual([4, 5])
})

test('checks that run again outdate what is deployed and validated only if they have had the code mended', () => {
  const project = withStage(projectAt('ddddddrdd-'), 7, { completed_in: 1 })
  const { project: passed } = afterRun(project, runOf(7, { status: 'done' }), NO_EVIDENCE, AT)
  expect([lettersOf(passed), staleOf(passed)]).toEqual(['ddddddddd-', []])
  // The same project with mended code: what stages 8 and 9 deployed and validated was the code
  // before the repair.
  expect(staleOf(complete(project, 7, { by: 'mbr_1', at: AT, mended: true }).project)).toEqual([8, 9])
})

test('a failing stage of a loop sends the work back until the attempts are used up', () => {
  const back = (project: ProjectState, run: Partial<RunState> = {}, evidence = findings(['high', 'open'])) =>
    afterRun(project, runOf(7, { status: 'needs_review', ...run }), evidence, AT)
  const testing = projectAt('ddddddr---', { loop: LOOP })

  const { project, todo } = back(testing)
  expect(lettersOf(project)).toBe('dddddd----')
  const from = { stageNumber: 7, runId: 'run_7', reasons: ['1 finding is open.'], findingIds: ['finding_1'] }
  // Stage 7 hasn't returned anything yet, so this is return 1 of 2. The run it queues is attempt
  // 2, since the first attempt came before any return.
  expect(project.stages[5]?.loop_return).toEqual({ iteration: 1, from, attempts: 1, maxAttempts: 2 })
  expect(todo).toEqual([
    { do: 'send run back', run: 'run_7', to: 'stage 06 · Implementation' },
    { do: 'cancel runs', stages: [7] },
    { do: 'create fix tasks', run: 'run_7' },
    { do: 'queue run', stage: 6, returned: from, attempt: 2 },
  ])

  const mixed = back(testing, {}, findings(['high', 'open', 'plovin.setup.semgrep'], ['low', 'open']))
  // The finding about the setup can't be mended in the code, so only the second one goes back,
  // although its severity is low.
  expect(mixed.project.stages[5]?.loop_return?.from.findingIds).toEqual(['finding_2'])

  // Each case takes away one condition for a return. With 2 returns used, for example, this would
  // be the third, and only 2 are allowed. An empty list also shows that the gate hasn't opened by
  // itself.
  const stays: [why: string, ProjectState, Partial<RunState>?, Evidence?][] = [
    ['used up', withStage(testing, 7, { returns: 2 })],
    ['paused', { ...testing, paused: 1 }],
    ['interrupted', testing, { status: 'failed', error: { code: 'interrupted', message: 'Quit' } }],
    ['nothing open', testing, {}, findings(['high', 'dismissed'])],
    ['only the computer’s setup', testing, {}, findings(['high', 'open', 'plovin.setup.semgrep'])],
    [
      'broken by the setup',
      testing,
      { status: 'failed', error: { code: 'exit', message: 'No Semgrep' } },
      findings(['high', 'open', 'plovin.setup.semgrep']),
    ],
    ['no loop', projectAt('ddddddr---')],
  ]
  for (const [why, ...before] of stays) {
    expect(back(...before).todo, why).toEqual([])
  }

  const failed = (stage: number, code: string) =>
    doings(
      afterRun(
        projectAt(`${'d'.repeat(stage - 1)}r`.padEnd(10, '-'), { loop: LOOP }),
        runOf(stage, { status: 'failed', error: { code, message: 'It failed.' } }),
        NO_EVIDENCE,
        AT,
      ).todo,
    ).includes('queue run')
  // An ordinary failure of stage 8 goes back, but a blocked deployment doesn't, as new work on the
  // code wouldn't help there.
  expect([failed(8, 'exit'), failed(8, 'deploy_blocked')]).toEqual([true, false])
  expect([failed(9, 'exit'), failed(10, 'exit')]).toEqual([false, false])
})

test('a loop may go on over warnings, but over nothing worse', () => {
  const [build, , deploy] = LOOP.phases
  const goesOn = { id: 'test', name: 'Test', stages: [7] }
  const onFailure = { action: 'continue', returnToStage: null, maxAttempts: null } as const
  // Takes the place of the loop's testing phase. `sendBack` answers null for the action
  // `continue`, so the open findings reach the check for tolerated ones.
  const loop = { ...LOOP, phases: [build, { ...goesOn, onFailure }, deploy].flatMap(phase => phase ?? []) }
  const after = (...found: Parameters<typeof findings>) =>
    lettersOf(
      afterRun(
        projectAt('ddddddr---', { loop }),
        runOf(7, { status: 'needs_review' }),
        findings(...found),
        AT,
      ).project,
    )
  expect(after(['low', 'open'], ['info', 'open'])).toBe('ddddddd---')
  expect(after(['low', 'open'], ['medium', 'open'])).toBe('ddddddv---')
})

// A repeated status passes even for a run that has ended, so that a request can be sent twice.
// Only `running` may not repeat, because it claims the run. A run in review hasn't ended and may
// run again.
test.each<[from: RunStatus, to: RunStatus, refused: boolean]>([
  ['queued', 'running', false],
  ['needs_review', 'running', false],
  ['running', 'running', true],
  ['queued', 'failed', false],
  ['done', 'done', false],
  ['canceled', 'done', true],
  ['running', 'queued', true],
])('a run that is %s can become %s: refused %s', (from, to, refused) => {
  expect(refusedStatus(runOf(1, { status: from }), to)?.code).toBe(refused ? 'conflict' : undefined)
})
