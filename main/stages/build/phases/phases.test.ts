/*
 * Folds random events while they are logged, then has the record made anew from the log: both ways
 * must give the same state. Shorter tests check how often changes reach the screen, and which
 * terminal lines still count once a phase is replaced. Writes are awaited before the log is read
 * back.
 */
import { randomInt, randomUUID } from 'node:crypto'
import { setTimeout } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { createPhases, startRun } from '../../../session'
import { must } from '../../../session/for-tests'
import { line } from '../../common/log'
import { testStages } from '../../for-tests'
import { taskFile } from '../for-tests'
import type { OfPhase, Stage06Event } from './records'
import { log, ofPhase, store } from './store'
import { readTermKey, termKey } from './terminal'

const plannedPhase = (number: number, name: string) => ({
  number,
  name,
  weeks: 1,
  features: [name],
  exitCriteria: [],
  risks: [],
})

/**
 * The position of a name gives its phase number: "Cart" and "Checkout" become 1 and 2. The phases
 * are created before the record is read, so their rows are there for the first event.
 */
async function building(...names: string[]) {
  const t = await testStages({ upTo: 'implementation' })
  const phases = names.map((name, at) => plannedPhase(at + 1, name))
  must(await createPhases(t.id, { phases }))
  const run = must(await startRun(t.id, 6, { trigger: 'user' }))
  const record = must(await store.recordOf(t.id))
  return { ...t, record, run }
}

/**
 * A phase has these tasks once a plan event was folded. Before that, an event that names one finds
 * no row: the task handlers are skipped, but `focus` or `waiting` may still change.
 */
const TASKS = ['001', '002', '003']
const pick = <T>(...items: T[]): T => items[randomInt(items.length)]!

/** Anything that a turn may write, in any order. */
function anyEvent(of: OfPhase, messages: string[]): Stage06Event {
  const task = pick(...TASKS)
  const spent = { costUsd: randomInt(9), tokens: randomInt(999) }
  const commit = pick(null, randomUUID())
  const id = randomUUID()
  // Two numbers make repeats likely. The fold gives a `fix-end` to the latest attempt with its
  // number, and ignores it when there is none.
  const fix = pick(1, 2)
  // The choices are functions so that just the picked one runs. Otherwise each call would note a
  // message id, even when it returns another event.
  return pick<() => Stage06Event>(
    () => ({ type: 'phase-start', branch: `b${randomInt(3)}`, base: pick('main', 'next'), ...of }),
    () => ({
      type: 'plan',
      tasks: TASKS.map(id => taskFile(id)),
      features: [],
      model: 'opus',
      ...spent,
      ...of,
    }),
    () => ({ type: 'plan-failed', error: 'no tasks', ...spent, ...of }),
    () => ({ type: 'task-start', task, ...of }),
    () => ({ type: 'retry', task, ...of }),
    () => ({
      type: 'task-end',
      task,
      outcome: pick('done', 'question', 'blocked', 'failed', 'stopped', 'skipped'),
      reason: pick(null, 'Why?'),
      durationMs: 1,
      files: pick([], ['a.ts']),
      commit,
      model: pick(null, 'sonnet'),
      sessionId: pick(null, 's1'),
      ...spent,
      ...of,
    }),
    () => {
      // Noted at once, so that a reply later in the same batch can name it.
      messages.push(id)
      return { type: 'message', task, id, mode: pick('ask', 'change'), text: 'Do it', ...of }
    },
    () => ({
      type: 'reply',
      task,
      id,
      to: messages.filter(() => pick(true, false)),
      kind: pick('question', 'answer', 'changed'),
      text: 'Well',
      question: pick(null, 'Which?'),
      commit: null,
      files: pick(undefined, ['b.ts']),
      sessionId: null,
      ...spent,
      ...of,
    }),
    () => ({
      type: 'commit',
      sha: id,
      subject: 'feat: x',
      at: '2026-01-01T00:00:00.000Z',
      additions: 1,
      deletions: 0,
      files: 1,
      pushed: pick(true, false),
      task,
      ...of,
    }),
    () => ({ type: 'pr', number: 7, url: 'https://example.com/7', draft: true, nodeId: 'n', ...of }),
    () => ({ type: 'pr-ready', ...of }),
    () => ({ type: 'review', ...of }),
    () => ({ type: 'checkpoint', task, ...of }),
    () => ({ type: 'checkpoint-end' }),
    () => ({ type: 'merged', how: 'local', note: null, sha: commit, ...of }),
    () => ({ type: 'fix-start', fix, conflicts: ['a.ts'], failing: [], ...of }),
    () => ({ type: 'fix-end', fix, outcome: pick('done', 'failed'), reason: null, commit, ...spent, ...of }),
    () => ({ type: 'fix-task-start', taskId: 't', findingId: null, name: 'x' }),
    () => ({
      type: 'fix-task-end',
      taskId: 't',
      outcome: 'done',
      reason: null,
      commit,
      model: null,
      ...spent,
    }),
  )()
}

test('what is shown while it happens is shown the same after a restart', async () => {
  const { id, record, run } = await building('Cart', 'Checkout')
  const messages: string[] = []
  const shown = () => {
    const { phases, waiting, reviewAfterAnswer, focus, model, returnCostUsd, base } = record
    // A rebuild writes into the old rows, so without a copy the earlier state would change along
    // with the later one.
    return structuredClone({ phases, waiting, reviewAfterAnswer, focus, model, returnCostUsd, base })
  }
  for (let round = 0; round < 15; round++) {
    const events = Array.from({ length: 20 }, () => anyEvent(ofPhase(pick(...record.phases)), messages))
    log(record, run, ...events)
    await store.delivered(record)
    const live = shown()
    const { phases } = record
    must(await store.recordOf(id, { reload: true }))
    // A rebuild makes a new array. Were it still the old one, the comparison below would prove
    // nothing.
    expect(record.phases).not.toBe(phases)
    expect(record.events).toHaveLength(20 * (round + 1))
    // A failure prints the events, as random ones can't be had again by running the test once
    // more.
    expect(shown(), JSON.stringify(record.events)).toEqual(live)
  }
})

test('the screen hears of many changes a few times, and of the last one', async () => {
  const { record } = await building('Cart')
  const shown: string[] = []
  store.driver.onState(({ working }) => shown.push(working?.activity ?? ''))
  const from = performance.now()
  for (let at = 0; at < 60; at++) {
    record.working = { since: '', activity: `Line ${at}`, phase: 1, task: null, planning: false }
    store.emit(record, at % 2 ? 100 : 0)
    await setTimeout(10)
  }
  await expect.poll(() => shown.at(-1)).toBe('Line 59')
  // Sixty changes about 10 ms apart take some 600 ms, which allows 2 + 2.4, so 4 states. The limit
  // grows with the measured time, so a slow machine may show more.
  expect(shown.length).toBeLessThanOrEqual(2 + (performance.now() - from) / 250)
  record.working = null
})

test('a phase doesn’t show what was done for one that it has replaced', async () => {
  const { record, run } = await building('Cart')
  const write = (text: string) => store.log(record, run, line.terminal(termKey(1, '001'), [{ text }]))
  const shown = async () => {
    await store.delivered(record)
    return (await readTermKey(record, termKey(1, '001'), 1)).map(({ text }) => text)
  }
  // The key is made from the phase's number, not its id, so a replaced phase and its successor
  // share it. What was written before the successor's `phase-start` must stay hidden.
  write('Of the old one')
  expect(await shown()).toEqual([])
  log(record, run, { type: 'phase-start', branch: 'b', base: 'main', ...ofPhase(record.phases[0]!) })
  write('Of this one')
  expect(await shown()).toEqual(['Of this one'])
})
