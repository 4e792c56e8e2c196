// Ends the application over and over while a phase is built. After each start the user does what the screen offers them,
// and nothing else.

import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { createPhases, ownMemberId } from '../../session'
import { must } from '../../session/for-tests'
import { testStages } from '../for-tests'
import { type Clicks, type Death, Died, GIT_WRITES, startApplication, survives } from '../whole-applications'
import { taskFile, testPhases } from './for-tests'
import { log, ofPhase, store } from './phases/store'

/**
 * Kills the application at chosen moments, starts it again, and checks that no work is lost,
 * committed twice or paid twice. In the first test `survives` drives everything, and `clicks`
 * turns what the screen shows into the next click, or null once the stage is approved; on the way
 * it also fails the test when something waits or an error offers anything but a retry. The other
 * tests prepare a phase in their own process, halt that driver, and only then start applications
 * on the same project. What counts in the end is read from git, the task's thread and the number
 * of agent turns.
 */
const clicks: Clicks<'implementation'> = ({ phase, error, recovery, waiting, approves, current }) => {
  expect(waiting).toBeNull()
  if (phase === 'approved') return null
  // Comes before the look at `error`, so an offered approval is taken first. A review that offers
  // none falls through to retry or start.
  if (phase === 'review' && approves) return ['approvePhase', { phase: current }, approves.mark]
  if (!error) return ['start']
  expect(recovery).toEqual({ kind: 'retry' })
  return ['retry']
}

// The first entry only fills the title. The others go to `survives` as `diesBy` and `triesEvery`.
test.each([
  ['a request to the services', 'request', 9],
  ['a command of git that writes', GIT_WRITES, 5],
] as const)(
  'each task is built and merged once, however often the application dies around %s',
  async (_, by, every) => {
    const t = await testStages({ upTo: 'implementation' })
    const phase = { number: 1, name: 'Cart', features: ['Basket', 'Coupons'] }
    must(await createPhases(t.id, { phases: [{ ...phase, weeks: 1, exitCriteria: [], risks: [] }] }))
    expect(
      await survives(t, { stage: 'implementation', clicks, diesBy: by, triesEvery: every }),
    ).toBeGreaterThan(1)

    // An agent that has answered isn't asked again. A request may also come while it still works, and with every moment tried, one is
    // before the answer is written down.
    if (by === GIT_WRITES && !process.env.PLOVIN_EVERY_KILL) expect(t.turns()).toHaveLength(3)
    // Exact comparison and a length of one catch both failures: 0 is a lost merge, 2 a repeated
    // one. "Basket" has to appear once as "feat(book): basket".
    const subjects = t.remote.subjects('main')
    for (const task of ['Basket', 'Coupons']) {
      expect(subjects.filter(subject => subject === `feat(book): ${task.toLowerCase()}`)).toHaveLength(1)
    }
    // With --name-only, git names a matching file once, however many lines match. Two names are
    // thus two task files, and a third would show that the phase was planned again with other
    // files.
    expect(
      t.remote.git('grep', '--name-only', 'status: ', 'main', '--', '.vask/tasks').split('\n'),
    ).toHaveLength(2)
  },
)

/**
 * The space before the hyphen matters: "commit -m x" matches, also behind other arguments, but
 * "commit-tree" doesn't.
 */
const COMMIT: Death = { program: 'git', calls: /(^| )commit -/ }

// `turns` is both the number of answers scripted and the number of times the agent may have been
// asked by the end. Two rows die at the same commit; what differs is that the last one also loses
// a file.
test.each<[moment: string, by: Death, turns: number]>([
  ['before its agent has begun', GIT_WRITES, 1],
  ['before it is committed', COMMIT, 1],
  ['right behind its commit', { program: 'git', calls: /(^| )push( |$)/ }, 1],
  ['before it is committed, but twice where a file was lost', COMMIT, 2],
])(
  'a change that the user has asked for is made, and paid, once, though the application dies %s',
  async (_, by, turns) => {
    const t = await testPhases({ phases: ['Cart'], github: false })
    await t.build(t.record.phases[0]!)
    await store.delivered(t.record)
    await store.driver.halt(t.id)
    // The scripted turns are alike and each writes both files, so a second turn can restore what
    // was lost after the first.
    for (let turn = 0; turn < turns; turn++) {
      t.planTurn(/Paint it red/, [
        { write: 'red.css', content: 'red' },
        { write: 'blue.css', content: 'blue' },
        { say: 'It is red.\n\nCOMMIT: feat: red' },
      ])
    }
    const dying = await startApplication(t, { diesBy: by, diesAt: 1 })
    await dying.ask('implementation.send', t.id, {
      phase: 1,
      task: '1',
      mode: 'change',
      text: 'Paint it red',
    })
    // Proves that the kill took place. Without it, a pattern that matches no command would let the
    // test pass with no crash at all.
    await expect(dying.idle('implementation')).rejects.toThrow(Died)
    // Empties one of the two files between death and restart, as if its content had never reached
    // the disk. The other stays whole, so the loss shows only when each file is looked at.
    if (turns > 1) writeFileSync(join(t.checkout.path, 'red.css'), '')
    // Has no `diesBy`, so this one may run to its end.
    const app = await startApplication(t)
    await app.view('implementation')
    const { phases } = await app.idle('implementation')
    expect(phases[0]?.tasks[0]?.thread.at(-1)).toMatchObject({ kind: 'changed', text: 'It is red.' })
    // Reads the pushed content, not just the name: the emptied file would be there too, but would
    // not hold "red".
    expect(t.remote.at('plovin/stage-06-phase-1-cart', 'red.css')).toBe('red')
    expect(t.turns()).toHaveLength(turns)
  },
)

test('a message that waits behind a colleague’s change is heard after a restart, and half of that change stays out of its commit', async () => {
  const t = await testPhases({ phases: ['Cart'], github: false })
  const [row] = t.record.phases
  const of = ofPhase(row!)
  const spent = { costUsd: 0, tokens: 0, model: null }
  const { commit } = await t.commit(row!, 'cart.ts', 'cart')
  const tasks = [taskFile('001'), taskFile('002')]
  // From here the log is written by hand, in the order in which a real build would have written
  // it: the plan, the ends of both tasks, the messages, the begun rework.
  log(t.record, t.run, { type: 'plan', tasks, features: [], ...spent, ...of })
  const done = { outcome: 'done', reason: null, durationMs: 1, commit: commit!.sha } as const
  for (const { vaskId } of tasks) {
    log(t.record, t.run, { type: 'task-end', task: vaskId, files: [], ...done, ...spent, ...of })
  }
  const cutOff = { id: 'red', by: 'mem_ben', mode: 'change', text: 'Paint it red' } as const
  const own = { id: 'name', by: await ownMemberId(), mode: 'change', text: 'Rename it' } as const
  log(t.record, t.run, { type: 'message', task: '002', ...cutOff, ...of })
  log(t.record, t.run, { type: 'message', task: '001', ...own, ...of })
  // A start with no end after it is what a death in the middle leaves behind. Task 001's message
  // has no start, so it still waits.
  log(t.record, t.run, { type: 'rework-start', task: '002', others: [], head: commit!.sha, ...of })
  // The unfinished half, uncommitted in the working tree. Were the waiting message handled first,
  // this file could slip into its commit.
  t.checkout.make('red.css', 'half')
  await store.delivered(t.record)
  await store.driver.halt(t.id)
  // Scripted in the opposite order to the one expected below: each answer belongs to the text it
  // is asked with, not to its place here.
  for (const [asked, path] of [
    [/Rename it/, 'name.css'],
    [/Paint it red/, 'red.css'],
  ] as const) {
    t.planTurn(asked, [{ write: path, content: 'whole' }, { say: `Done.\n\nCOMMIT: feat: ${path}` }])
  }
  const app = await startApplication(t)
  await app.view('implementation')
  await app.idle('implementation')
  // Takes the two newest commits, older first, each as its subject and then its files. Git puts
  // blank lines between, which the filter removes.
  const changes = t.checkout.git('log', '-2', '--reverse', '--format=%s', '--name-only')
  expect(changes.split('\n').filter(Boolean)).toEqual([
    'feat: red.css',
    'red.css',
    'feat: name.css',
    'name.css',
  ])
})
