/*
 * Runs stage 06 from plan to review against scripted agents, a checkout and a remote, and checks
 * what becomes of the tasks, the commits and the user's own files. Each test gets its project from
 * `planned` and may queue agent turns with `planTurn`, which are picked by a pattern on the prompt
 * and so have to be queued before the work that is to use them. The work is begun without being
 * awaited, and idleness tells its end. Failures don't throw: they are read from `record.error` and
 * `record.gitError`, while the branch, the stash and the folder's status show what was really
 * kept.
 */
import { randomUUID } from 'node:crypto'
import { realpathSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { startModel } from '../../../../test/doubles/model/start'
import { PATIENCE_MS } from '../../../../test/patience.mjs'
import { config } from '../../../core/config'
import { wayOf } from '../../../core/result'
import { setSecretsLoader } from '../../../git'
import { appendRunLogs, createPhases, getProject } from '../../../session'
import { must } from '../../../session/for-tests'
import { create } from '../../../session/vault/vault'
import { line } from '../../common/log'
import { newestRun } from '../../common/record'
import { isIdle } from '../../common/work'
import { type StagesInput, testStages } from '../../for-tests'
import { secretsToGuard } from '../agent/leaks'
import { stage06 } from '../operations'
import { stagePhase } from '../phases/progress'
import type { MessageMode, TaskMessage } from '../phases/records'
import { log, ofPhase, store } from '../phases/store'
import { pushAll } from '../pull-request/open'
import { drive, talkDrive } from '.'

/** Each phase with its features: the scripted agent plans a task for each of them. */
async function planned(phases: Record<string, string[]>, input: StagesInput = {}) {
  // `input` is spread last, so a test can take back what is set here, as those do that pass
  // `github: false`.
  const t = await testStages({ upTo: 'implementation', github: true, ...input })
  // Phases are numbered from 1 in the order of the object's keys. `{ Cart: ['Basket', 'Coupons']
  // }` becomes phase 1 with two features, which the agent's plan turns into VASK-1 and VASK-2.
  must(
    await createPhases(t.id, {
      phases: Object.entries(phases).map(([name, features], at) => ({
        number: at + 1,
        name,
        features,
        weeks: 1,
        exitCriteria: [],
        risks: [],
      })),
    }),
  )
  const record = must(await store.recordOf(t.id))
  // Work that outlasts the patience makes `isIdle` resolve to something other than true, and the
  // test fails here and not at a later, less telling assertion.
  const idle = async () => expect(await isIdle(record, PATIENCE_MS)).toBe(true)
  return {
    ...t,
    record,
    idle,
    // What `drive` returns is ignored, so a build that fails ends here just as quietly as one that
    // succeeds. A test that counts on success has to look at `record.error` itself.
    async build() {
      drive(record)
      await idle()
    },
    /** The user writes about the only phase's first task. */
    write(mode: MessageMode, text: string) {
      // Needs a run and a planned task, so the build must have begun before. The message is only
      // logged: an agent gets it when the test then calls `talkDrive`, or hands the returned
      // message to `record.live.say`. Returning the thread's last entry relies on `log` having put
      // the message there by the time it returns.
      const row = record.phases[0]!
      const task = row.tasks[0]!
      log(record, newestRun(record)!, {
        type: 'message',
        ...ofPhase(row),
        task: task.vaskId,
        id: randomUUID(),
        mode,
        text,
      })
      return task.thread.at(-1) as TaskMessage
    },
    // A function, because the phase has no tasks until the agent has planned them, which is after
    // `planned` has returned.
    task: () => record.phases[0]!.tasks[0]!,
  }
}

/** As an agent does it that isn't to. */
const COMMIT = 'git -c user.name=A -c user.email=a@example.com commit --quiet --message'

/**
 * The prompt for an agent whose last message has no COMMIT, QUESTION or BLOCKED line. With the `m`
 * flag it may begin on any line of the prompt, and the apostrophe has to be the typographic one.
 */
const ASKED_HOW_IT_ENDED = /^Your last message doesn’t say how your work has ended/m

/** What the conversation says, and how each part of it stands. */
const threadOf = ({
  thread,
}: {
  thread: ReturnType<Awaited<ReturnType<typeof planned>>['task']>['thread']
}) => thread.map(entry => [entry.from === 'user' ? entry.status : entry.kind, entry.text])

test('builds a phase, task by task, up to its review', async () => {
  const t = await planned({ Cart: ['Basket', 'Coupons'] })
  const { record } = t
  await t.build()
  expect([record.error, record.gitError]).toEqual([null, null])
  const row = record.phases[0]!
  expect(row.tasks.map(({ title, status }) => [title, status])).toEqual([
    ['Basket', 'done'],
    ['Coupons', 'done'],
  ])
  expect(stagePhase(record)).toBe('review')
  // Subjects come newest first, so the plan's own commit lies below those of the two tasks. The
  // slice leaves out whatever the branch had before the phase.
  expect(t.remote.subjects(row.branch!).slice(0, 3)).toEqual([
    'feat(book): coupons',
    'feat(book): basket',
    'docs(stage-06): VASK tasks for phase 1 · Cart (2 tasks)',
  ])
  // The status in the task's file is read from the remote, which shows that it was committed and
  // pushed and doesn't just stand in the record.
  expect(t.remote.at(row.branch!, row.tasks[0]!.file)).toContain('status: concluída')
  expect(row.pr).toMatchObject({ draft: false, state: 'open' })
})

test('what the user saves stays theirs when OpenCode goes on behind a usage limit', async () => {
  const model = await startModel()
  const t = await planned(
    { Cart: ['Basket'] },
    { github: false, models: { address: model.address, key: '' } },
  )
  t.add('opencode')
  const task = /^Implement VASK task VASK-1 /m
  // Two turns wait for the same pattern and are used in the order they were queued: the first one
  // ends at the limit, the second is what OpenCode does with the same task. Its `othersRun` step
  // saves a file as the user would, in the middle of the agent's turn, and that file mustn't be
  // taken for the agent's.
  t.planTurn(task, [{ fail: 'You’ve hit your session limit · resets 3pm' }])
  t.planTurn(task, [
    { othersRun: 'echo 100 > salaries.txt' },
    { write: 'basket.js', content: 'done' },
    { say: 'COMMIT: feat: basket' },
  ])
  await t.build()
  expect(t.record.error).toBe(null)
  const files = t.remote.git('ls-tree', '--name-only', t.record.phases[0]!.branch!).split('\n')
  expect([files.includes('basket.js'), files.includes('salaries.txt')]).toEqual([true, false])
})

test('what somebody may have saved while a command ran is held back or named', async () => {
  const t = await planned({ Cart: ['Basket'] }, { github: false })
  const { record } = t
  const saves = ['echo half > README.md', 'echo 100 > salaries.txt', 'echo 1 > built.js', 'echo 2 > page.js']
  // The script's four saves have three pauses of 0.4 seconds between them, so they are spread over
  // at least 1.2 seconds of one command. The agent's tool calls name only `work.sh`, so nothing
  // but the time of the change links the other files to its work.
  t.planTurn(/^Implement VASK task VASK-1 /m, [
    { write: 'work.sh', content: saves.join('\nsleep 0.4\n') },
    { run: 'sh work.sh' },
    { say: 'COMMIT: feat: basket' },
  ])
  await t.build()
  expect(record.error).toBe(null)

  const branch = record.phases[0]!.branch!
  const files = (revision: string) => t.remote.git('ls-tree', '--name-only', revision).split('\n')
  expect(files(branch)).toEqual(expect.arrayContaining(['work.sh', 'built.js', 'page.js']))
  // README.md and salaries.txt are held back: they stay in the folder, are missing from the
  // commit, and are listed as the user's. built.js and page.js are committed, but named for
  // whoever approves.
  expect(t.remote.at(branch, 'README.md')).not.toBe('half')
  const users = must(await stage06.usersFiles(t.id)).map(({ path }) => path)
  expect(users.toSorted()).toEqual(['README.md', 'salaries.txt'])

  const named = () => store.approves(record)?.ownCommits?.flatMap(commit => commit.files ?? [])
  expect(named()).toEqual(['built.js', 'page.js'])
  // Whoever has no clone is told as well.
  const ownWork = [expect.stringContaining('built.js, page.js changed while the agent worked')]
  expect(record.events.find(({ type }) => type === 'review')).toMatchObject({ ownWork })
  // Of the two, only page.js had been committed. It leaves the branch but keeps its content in the
  // folder, and naming README.md, which was held back already, does no harm.
  must(await stage06.leaveOutFiles(t.id, ['page.js', 'README.md']))
  expect(named()).toEqual(['built.js'])
  expect(files(branch)).not.toContain('page.js')
  expect(t.checkout.read('page.js')).toBe('2\n')

  // The mark is read after page.js was left out, so the approval is for the phase as it stands now
  // and not as it stood before.
  must(await stage06.approvePhase(t.id, { phase: 1 }, store.approves(record)?.mark))
  expect(files('main')).toEqual(expect.arrayContaining(['built.js']))
  expect(t.checkout.status().split('\n').toSorted()).toEqual([
    ' M README.md',
    '?? page.js',
    '?? salaries.txt',
  ])
  // `--all` looks through every ref of the remote, so this also rules out an earlier commit that
  // had the file and a later one that removed it.
  expect(t.remote.git('log', '--all', '--format=%h', '--', 'salaries.txt')).toBe('')
})

test('a question waits for its answer, and the build goes on behind it', async () => {
  const t = await planned({ Cart: ['Basket', 'Coupons'] })
  const { record } = t
  t.planTurn(/^Implement VASK task VASK-1 /m, [
    { write: 'half.js', content: 'half\n' },
    { say: 'I need to know.\n\nQUESTION: Red or blue?' },
  ])
  await t.build()
  // A question puts the task in `waiting` and leaves `error` null: it isn't a failure, and the
  // build goes on once it is answered.
  expect(record.waiting).toEqual({ phase: 1, task: '001', reason: 'question' })
  expect([t.task().question, record.error]).toEqual(['Red or blue?', null])

  // As on another computer, where the agent doesn't know the conversation.
  t.set('claude', { sessions: [] })
  t.write('answer', 'Blue')
  talkDrive(record)
  // Idleness alone would only say that some work has ended. The review shows that the answered
  // task and the one behind it are both through, and idleness is waited for after that.
  await vi.waitFor(() => expect(stagePhase(record)).toBe('review'))
  await t.idle()
  expect(threadOf(t.task())).toEqual([
    ['question', 'Red or blue?'],
    ['answered', 'Blue'],
    ['changed', 'It is built.'],
  ])
  expect(t.remote.at(record.phases[0]!.branch!, 'half.js')).toBe('half')
  // With its sessions gone the agent can't resume, so it has to be given the whole task again
  // together with the answer. `[\s\S]*` lets “Blue” stand on a later line than the task's opening,
  // and exactly one such prompt may have been sent.
  const anew = t
    .turns()
    .filter(({ prompt }) => /^Implement VASK task VASK-1 [\s\S]*Blue/.test(String(prompt)))
  expect(anew).toHaveLength(1)
})

test('an agent hears the user in the middle of its work, and one that does nothing is blocked', async () => {
  const t = await planned({ Cart: ['Basket'] })
  const { record } = t
  t.planTurn(/^Implement VASK task VASK-1 /m, [
    { say: 'I begin.' },
    { awaitMessage: true },
    { say: 'Blue it is.' },
    { say: 'Shall I go on?' },
  ])
  drive(record)
  // `say` is there only while an agent is at work that can be spoken to. The turn stays open at
  // `awaitMessage` until the message arrives, so the test can't come too late with it.
  await vi.waitFor(() => expect(record.live?.say).toBeTruthy())
  expect(record.live!.say!(t.write('change', 'Make it blue'))).toBe(true)
  await t.idle()
  expect(record.error?.message).toBe('VASK-1 is blocked: Shall I go on?')
  expect(threadOf(t.task())).toEqual([
    ['answered', 'Make it blue'],
    ['blocked', 'Blue it is.\n\nShall I go on?'],
  ])
})

test('a done task is talked about, and changed once more', async () => {
  const t = await planned({ Cart: ['Basket'] })
  const { record } = t
  await t.build()
  // An agent that is merely asked something isn't to change anything. server.js therefore ends up
  // in the stash “plovin: talk”, and the user is told so through `gitError`.
  t.planTurn(/^You finished VASK-1 /m, [
    { write: 'server.js', content: 'oops' },
    { say: 'Because of the rain.' },
  ])
  t.write('ask', 'Why?')
  talkDrive(record)
  await t.idle()
  t.planTurn(/^You finished VASK-1 /m, [
    { write: 'blue.js', content: 'blue\n' },
    { say: 'It is blue now.\n\nCOMMIT: feat(cart): paint it blue' },
  ])
  expect(record.gitError).toBe(
    'Kept in git stash: what changed in the folder while the agent worked (“plovin: talk”).',
  )
  t.write('change', 'Make it blue')
  talkDrive(record)
  await t.idle()
  // The note about the stash goes once the next talk is over, but the stash itself stays, as the
  // last assertion of this test shows.
  expect(record.gitError).toBeNull()
  expect(threadOf(t.task())).toEqual([
    ['answered', 'Why?'],
    ['answer', 'Because of the rain.'],
    ['answered', 'Make it blue'],
    ['changed', 'It is blue now.'],
  ])
  const branch = record.phases[0]!.branch!
  expect(t.remote.subjects(branch)[0]).toBe('feat(cart): paint it blue')
  expect(t.remote.at(branch, 'server.js')).not.toBe('oops')
  expect(t.checkout.git('stash', 'list')).toContain('plovin: talk')
})

test('what an agent commits itself is the task’s, and one that leaves the branch has failed', async () => {
  const t = await planned({ Cart: ['Basket', 'Coupons'] })
  const { record } = t
  // The agent commits by itself and doesn't say how its work ended, so it is asked. Its own commit
  // then counts as the task's: “My own words” stays on the branch, and own.js is listed among the
  // task's files.
  t.planTurn(/^Implement VASK task VASK-1 /m, [
    { write: 'own.js', content: 'own' },
    { write: '.env', content: 'KEY=secret' },
    { run: `git add --all && ${COMMIT} "My own words"` },
    { say: 'All is well.' },
  ])
  t.planTurn(ASKED_HOW_IT_ENDED, [{ say: 'COMMIT: feat: my own' }])
  // The work is committed on another branch, so the closing COMMIT line doesn't help: the task
  // fails, though lost.js is still noted as its file. The retry returns to the phase's branch,
  // where the agent's usual turn builds the task.
  t.planTurn(/^Implement VASK task VASK-2 /m, [
    { run: 'git switch --quiet --create elsewhere' },
    { write: 'lost.js', content: 'lost' },
    { run: `git add --all && ${COMMIT} "Far away"` },
    { say: 'COMMIT: feat: all of it' },
  ])
  await t.build()
  const row = record.phases[0]!
  expect(record.error?.message).toBe(
    `VASK-2 failed: ~/Plovin/shop was switched to elsewhere while the work on ${row.branch} went on. Try again: it goes back by itself.`,
  )
  expect(row.tasks.map(({ status, files }) => [status, files])).toEqual([
    ['done', ['own.js']],
    ['failed', ['lost.js']],
  ])
  must(await stage06.retry(t.id))
  await t.idle()
  expect([record.error, stagePhase(record)]).toEqual([null, 'review'])
  expect(t.remote.subjects(row.branch!)).toEqual(
    expect.arrayContaining(['My own words', 'feat(book): coupons']),
  )
  expect(t.remote.git('log', '--format=%h', row.branch!, '--', '.env')).toBe('')
})

test('a service that is away doesn’t hold up the build, and hears of it later', async () => {
  const t = await planned({ Cart: ['Basket', 'Coupons'] })
  const { record } = t
  // Taken before the spy is set, so that the mock can pass requests on to the real `fetch` without
  // calling itself.
  const { fetch } = globalThis
  const isAway = vi.spyOn(globalThis, 'fetch')
  let away = false
  isAway.mockImplementation((...request) => {
    // The service is reachable until an agent is first seen at work, so that the work can begin at
    // all. `||=` then keeps it away, also between two tasks, when `live` may be null again.
    away ||= record.live !== null
    const isOurs = String(request[0]).startsWith(config().pipelineApiUrl)
    return isOurs && away ? Promise.reject(new TypeError('fetch failed')) : fetch(...request)
  })
  await t.build()
  const stands = () => [
    record.error,
    stagePhase(record),
    ...record.phases[0]!.tasks.map(({ status }) => status),
  ]
  expect(stands()).toEqual([null, 'review', 'done', 'done'])
  isAway.mockRestore()
  // Waits for what was held up to be sent. Only then does the reload prove anything, since the
  // same state now has to come back from the service and not from memory.
  await store.delivered(record)
  must(await store.recordOf(t.id, { reload: true }))
  expect(stands()).toEqual([null, 'review', 'done', 'done'])
  const stage = must(await getProject(t.id)).stages.find(({ kind }) => kind === 'implementation')
  expect(stage).toMatchObject({ status: 'running', waitsFor: 'Your approval of Phase 1 · Cart' })
})

test('a message that a colleague writes while the work comes to its end is answered', async () => {
  const t = await planned({ Cart: ['Basket'] })
  const { record } = t
  const { fetch } = globalThis
  const heard = vi.spyOn(globalThis, 'fetch')
  heard.mockImplementation(async (...request) => {
    // The DELETE on the drive is sent as the work comes to its end, and the message is slipped in
    // just before it goes out. The mock is restored first, so this happens once and the request
    // that appends the message goes through untouched. It is written straight to the run's log and
    // not to the record, as it would come from another computer.
    if (request[1]?.method === 'DELETE' && String(request[0]).includes('/drive')) {
      heard.mockRestore()
      const message = { id: 'why', by: 'mem_ben', mode: 'ask', text: 'Why?', task: t.task().vaskId }
      must(
        await appendRunLogs(newestRun(record)!.id, [
          line.event({ type: 'message', ...message, ...ofPhase(record.phases[0]!) }),
        ]),
      )
    }
    return fetch(...request)
  })
  await t.build()
  // Nothing calls `talkDrive` here: the message has to be noticed and answered by itself.
  await vi.waitFor(() => expect(threadOf(t.task())[0]).toEqual(['answered', 'Why?']))
  await t.idle()
})

test('a plan that can’t be built is made again, and what others push to the branch stays', async () => {
  const t = await planned({ Cart: ['Basket'] })
  const { record } = t
  // `slice(4)` cuts off the number and its hyphen: “001-first” gets the title “first”.
  const file = (name: string, id: string) => ({
    write: `.vask/tasks/feature-basket/${name}.md`,
    content: `---\nid: ${id}\ntitle: ${name.slice(4)}\nstatus: para implementar\n---\n`,
  })
  t.planTurn(/^Prepare phase 1 /m, [{ fail: 'Not logged in · Please run /login' }])
  await t.build()
  expect(wayOf(record.error)).toEqual({ open: 'integrations', toolId: 'claude_code' })

  // Both files have the id 1, which is reported as 001, and such a plan can't be built. early.js
  // is code written while planning: it goes to the stash “plovin: plan” and never reaches the
  // branch.
  t.planTurn(/^Prepare phase 1 /m, [
    file('001-first', '1'),
    file('002-second', '1'),
    { write: 'early.js', content: 'Not yet' },
    { say: 'Two tasks.' },
  ])
  await t.build()
  const twice =
    'Several task files have the same id: 001 (.vask/tasks/feature-basket/001-first.md, .vask/tasks/feature-basket/002-second.md). Each task needs its own.'
  expect([record.error?.message, record.recovery]).toEqual([twice, { kind: 'retry' }])
  expect(t.checkout.git('stash', 'list')).toContain('plovin: plan')

  // Only the second file is written anew. The first one has to be there still from the attempt
  // before, or there would be no VASK-1 to implement: a plan is mended, not begun from nothing.
  t.planTurn(/^Prepare phase 1 /m, [file('002-second', '2'), { say: 'Mended.' }])
  // The pause of three seconds keeps the agent at work while somebody else pushes to the branch.
  // The test waits until first.js has been noticed, so that the push surely falls into the middle
  // of the task.
  t.planTurn(/^Implement VASK task VASK-1 /m, [
    { write: 'first.js', content: '1\n' },
    { wait: 3000 },
    { say: 'COMMIT: feat(cart): first' },
  ])
  must(await stage06.retry(t.id))
  await vi.waitFor(() => expect(record.tracker?.files).toContain('first.js'))
  const row = record.phases[0]!
  await t.github!.repository.commit({ 'theirs.js': 'theirs\n' }, { branch: row.branch! })
  await t.idle()
  expect([record.error, record.gitError, stagePhase(record)]).toEqual([null, null, 'review'])
  // The third planning prompt, after the failed login and the double id, has to tell the agent
  // what was wrong with its plan.
  expect(t.turns().filter(({ prompt }) => String(prompt).startsWith('Prepare phase'))[2]?.prompt).toContain(
    twice,
  )
  const files = t.remote.git('ls-tree', '--name-only', row.branch!).split('\n')
  expect(files).toEqual(expect.arrayContaining(['first.js', 'theirs.js', 'notes']))
  expect(files).not.toContain('early.js')
})

test('a task that is stuck holds up the rest after a restart too, and what the user has changed isn’t its work', async () => {
  const t = await planned({ Cart: ['Basket', 'Coupons', 'Wishes'] })
  // The first build ends after Basket, which leaves a moment without work in which the user can
  // save mine.txt before Coupons begins.
  must(await stage06.setOptions(t.id, { stopAfterTask: true }))
  await t.build()
  t.checkout.write('mine.txt', 'mine\n')
  t.planTurn(/^Implement VASK task VASK-2 /m, [{ say: 'Shall I go on?' }])
  await t.build()
  // Stands for a restart: the record is fetched again after the halt. The first pass looks at what
  // was read, the second at what `drive` has left. Both must show VASK-2 blocked and VASK-3
  // untouched, as a stuck task isn't passed over.
  await store.driver.halt(t.id)
  const record = must(await store.recordOf(t.id))
  for (const _ of ['as it is read', 'as it stands after “Resume”']) {
    const { phases, error, recovery } = must(await stage06.state(t.id))
    expect(phases[0]!.tasks.map(({ status }) => status)).toEqual(['done', 'blocked', 'pending'])
    expect(error).toBe('VASK-2 is blocked: Shall I go on?')
    expect(recovery).toEqual({ kind: 'task', phase: 1, task: '002' })
    drive(record)
    expect(await isIdle(record, PATIENCE_MS)).toBe(true)
  }
  expect(t.checkout.status()).toBe('?? mine.txt')

  // What the agent has changed of it is, and stays so while it asks.
  t.planTurn(/^Implement VASK task VASK-2 /m, [
    { write: 'mine.txt', content: 'ours\n' },
    { say: 'QUESTION: Red or blue?' },
  ])
  t.planTurn(/Blue/, [{ say: 'COMMIT: feat: blue' }])
  must(await stage06.retry(t.id))
  expect(await isIdle(record, PATIENCE_MS)).toBe(true)
  // The task is 002 in the record and is found by “2” as well, so leading zeros don't matter here.
  must(await stage06.send(t.id, { phase: 1, task: '2', mode: 'answer', text: 'Blue' }))
  expect(await isIdle(record, PATIENCE_MS)).toBe(true)
  expect([record.error, record.phases[0]!.tasks[1]!.status]).toEqual([null, 'done'])
})

test('a task is done when its agent says so, and has something to show for it', async () => {
  const t = await planned({ Cart: ['Basket'] })
  const { record } = t
  // Queues one turn for the task, tries again and returns the error it ended with, or null when
  // the task got through. Steps given here are for the task's own prompt; a turn for the question
  // how it ended is queued apart.
  const work = async (...steps: Parameters<typeof t.planTurn>[1]) => {
    t.planTurn(/^Implement VASK task VASK-1 /m, steps)
    must(await stage06.retry(t.id))
    await t.idle()
    return record.error?.message ?? null
  }
  // Saved before the first attempt, so that “changed nothing” has to be judged by the agent's
  // changes and not by whether the folder has any.
  t.checkout.write('mine.txt', 'mine\n')
  const nothing = 'VASK-1 is blocked: The agent changed nothing, and says: All of it.'
  expect(await work({ say: 'All of it.\n\nCOMMIT: feat: all' })).toBe(nothing)
  const asks = 'VASK-1 is blocked: Shall I go on?'
  expect(await work({ write: 'half.js', content: 'half\n' }, { say: 'Shall I go on?' })).toBe(asks)
  expect(await work({ say: 'Shall I go on?' })).toBe(asks)
  // The newest commit is still the plan's: three blocked attempts have committed nothing, not even
  // half.js.
  expect(t.remote.subjects(record.phases[0]!.branch!)[0]).toMatch(/^docs/)

  // The home folder may be reached through a symbolic link. The resolved path is used because it
  // is compared letter by letter with the one in the record.
  const outside = join(realpathSync(t.home), 'notes.md')
  writeFileSync(join(t.home, '.claude/settings.json'), JSON.stringify({ permissions: { allow: ['Write'] } }))
  const both = [
    { write: 'half.js', content: 'more\n' },
    { write: outside, content: 'Mine\n' },
  ]
  expect(await work(...both, { say: 'Shall I go on?' })).toBe(asks)
  expect(t.task()).toMatchObject({ files: ['half.js'], outside: [outside] })

  // Asked how it has ended, it goes on.
  t.planTurn(ASKED_HOW_IT_ENDED, [{ write: 'rest.js', content: 'rest\n' }, { say: 'COMMIT: feat: both' }])
  expect(await work({ write: outside, content: 'Mine\n' }, { say: 'Shall I go on?' })).toBeNull()
  const lines = record.focusLines.map(({ text }) => text)
  expect(lines).toContain(`! Written outside the checkout: ${outside}`)
  // Written in two attempts, but listed once.
  expect(t.task().outside).toEqual([outside])
  expect([stagePhase(record), t.task().commit !== null]).toEqual(['review', true])
  const files = t.remote.git('ls-tree', '--name-only', record.phases[0]!.branch!).split('\n')
  expect(files).toEqual(expect.arrayContaining(['half.js', 'rest.js']))
})

test('whoever goes on for an agent that was asked how its work has ended knows the task', async () => {
  const t = await planned({ Cart: ['Basket'] })
  t.planTurn(/^Implement VASK task VASK-1 /m, [
    { write: 'half.js', content: 'half\n' },
    { say: 'Shall I go on?' },
  ])
  // The conversation is lost just as the agent is asked how it ended. Whoever takes over has never
  // seen the task, so the last prompt has to be the whole task and not that short question.
  t.planTurn(ASKED_HOW_IT_ENDED, [{ fail: 'No conversation found with session ID: gone' }])
  await t.build()
  expect([t.record.error, t.task().status]).toEqual([null, 'done'])
  expect(t.turns().at(-1)?.prompt).toMatch(/^Implement VASK task VASK-1 /m)
})

test.each([
  ['BLOCKED: No key.', 'blocked', null],
  ['QUESTION: Red or blue?', 'in_progress', 'Red or blue?'],
])('a question to an agent that has stopped with “%s” changes nothing', async (end, status, question) => {
  const t = await planned({ Cart: ['Basket'] })
  const { record } = t
  t.planTurn(/^Implement VASK task VASK-1 /m, [{ write: 'half.js', content: 'half\n' }, { say: end }])
  await t.build()
  // A snapshot of all that a mere question mustn't touch, taken before and after it. The first two
  // values are also checked against the table, or two equally wrong snapshots would pass.
  const stands = () => [t.task().status, t.task().question, record.waiting?.reason ?? null, record.error]
  const before = stands()
  expect(before.slice(0, 2)).toEqual([status, question])
  t.planTurn(/Why\?/, [{ say: 'Because of the rain.' }])
  t.write('ask', 'Why?')
  talkDrive(record)
  await t.idle()
  expect(stands()).toEqual(before)
  expect(threadOf(t.task()).slice(-2)).toEqual([
    ['answered', 'Why?'],
    ['answer', 'Because of the rain.'],
  ])
  expect(t.turns().at(-1)?.prompt).not.toMatch(/^Implement|go on with the task/)
  // half.js is still there, neither committed nor stashed: it belongs to the stopped task, which
  // will go on with it.
  expect(t.checkout.status()).toBe('?? half.js')
})

test('a done task that is changed once more leaves alone what another one has begun', async () => {
  const t = await planned({ Cart: ['Basket', 'Coupons'] })
  const { record } = t
  t.planTurn(/^Implement VASK task VASK-2 /m, [
    { write: 'half.js', content: 'half\n' },
    { say: 'BLOCKED: No key.' },
  ])
  await t.build()
  // After the talk only half.js, begun by VASK-2, may be left in the folder. Whether the change
  // was blocked or committed, blue.js must be gone from the uncommitted files, and half.js must
  // not have gone with it.
  const change = async (end: string) => {
    t.planTurn(/^You finished VASK-1 /m, [{ write: 'blue.js', content: 'blue\n' }, { say: end }])
    t.write('change', 'Make it blue')
    talkDrive(record)
    await t.idle()
    expect(t.checkout.status()).toBe('?? half.js')
    return t.task().thread.at(-1)
  }
  expect(await change('BLOCKED: Which blue?')).toMatchObject({ kind: 'blocked' })
  expect(await change('COMMIT: feat(cart): paint it blue')).toMatchObject({ kind: 'changed' })
  t.planTurn(/^You finished VASK-1 /m, [
    { write: 'red.js', content: 'red\n' },
    { say: 'QUESTION: Is red fine?' },
  ])
  t.planTurn(/Answers to your question/, [{ say: 'COMMIT: feat(cart): paint it red' }])
  // The change ends in a question, and the answer to it leads to the commit, so red.js has to come
  // through from the first talk to the second.
  for (const mode of ['change', 'answer'] as const) {
    t.write(mode, 'Red')
    talkDrive(record)
    await t.idle()
  }
  expect(t.task().thread.at(-1)).toMatchObject({ kind: 'changed' })
  const files = t.remote.git('ls-tree', '--name-only', record.phases[0]!.branch!).split('\n')
  expect(files).toEqual(expect.arrayContaining(['blue.js', 'red.js']))
  expect(files).not.toContain('half.js')
})

test('neither a secret’s value nor what was installed or built gets into a commit', async () => {
  const t = await planned({ Cart: ['Basket', 'Coupons'] })
  const { record } = t
  const value = 'sk_live_51H8x9Qz'
  const secret = { scope: 'workspace' as const, projectId: null, stages: [6] }
  must(await create({ ...secret, name: 'STRIPE_KEY', value }))
  must(await create({ ...secret, name: 'REGION', value: 'southeast' }))
  must(await create({ ...secret, name: 'API_URL', value: 'https://api.example.com/v1' }))
  must(await create({ ...secret, name: 'STRIPE_PUBLISHABLE_KEY', value: 'pk_live_51H8x9Qz' }))
  // These values are stored as secrets too, but aren't held against a commit: the mended pay.js
  // still begins with this line and gets through.
  const open = '// southeast, https://api.example.com/v1, pk_live_51H8x9Qz\n'
  // `open` ends with a line break, so the secret stands on the second line, which is why the
  // message says coupon.js:2.
  const leak = `${open}pay('${value}')\n`
  t.planTurn(/^Implement VASK task VASK-1 /m, [
    { write: 'pay.js', content: leak },
    { write: 'node_modules/pay/index.js', content: 'x\n' },
    { write: 'dist/pay.js', content: 'x\n' },
    { say: 'COMMIT: feat: pay' },
  ])
  t.planTurn(/^Your work can’t be committed like this/m, [
    { write: 'pay.js', content: `${open}pay(process.env.STRIPE_KEY)\n` },
    { say: 'COMMIT: feat: pay by card' },
  ])
  t.planTurn(/^Implement VASK task VASK-2 /m, [
    { write: 'coupon.js', content: leak },
    { run: `git add --all && ${COMMIT} "By myself"` },
    { say: 'COMMIT: feat: coupons' },
  ])
  // Told about the value, the agent insists and mends nothing. The task is blocked, and its own
  // commit mustn't be pushed either.
  t.planTurn(/^Your work can’t be committed like this/m, [{ say: 'COMMIT: feat: coupons all the same' }])
  await t.build()
  expect(record.error?.message).toBe(
    'VASK-2 is blocked: coupon.js:2 has the value of STRIPE_KEY. Nothing is committed until the code reads it from the environment.',
  )
  // Plans of before brought none along.
  t.checkout.git('rm', '--quiet', '.gitignore')
  const own = ['-c', 'user.name=A', '-c', 'user.email=a@example.com']
  // The path at the end limits the commit to .gitignore, so that nothing else in the folder gets
  // into it. The retry has to bring the file back.
  t.checkout.git(...own, 'commit', '--quiet', '--message', 'Without', '--', '.gitignore')
  t.planTurn(/^Implement VASK task VASK-2 /m, [
    { write: 'coupon.js', content: 'pay(process.env.STRIPE_KEY)\n' },
    { write: 'src/coverage/plan.js', content: '' },
    { say: 'COMMIT: feat: coupons' },
  ])
  must(await stage06.retry(t.id))
  await t.idle()
  expect(record.error).toBeNull()
  const { branch } = record.phases[0]!
  expect(t.remote.at(branch!, 'pay.js')).toContain('process.env.STRIPE_KEY')
  // `-S` finds commits that add or remove the value, on any ref, so a value that was committed and
  // later taken out would show up as well.
  expect(t.remote.git('log', '--all', '--format=%h', '-S', value)).toBe('')
  const files = t.remote.git('ls-tree', '--name-only', branch!).split('\n')
  expect(files).toEqual(expect.arrayContaining(['.gitignore', 'src']))
  expect(files).not.toEqual(expect.arrayContaining(['node_modules']))
  expect(files).not.toContain('dist')
})

test('what an agent had committed when the application ended isn’t pushed with a secret’s value, and is mended', async () => {
  const t = await planned({ Cart: ['Basket'] })
  const { record } = t
  const value = 'sk_live_51H8x9Qz'
  must(await create({ scope: 'workspace', projectId: null, stages: [6], name: 'STRIPE_KEY', value }))
  // The loader is shared by the whole git module, so it is set back when the test ends, also when
  // it fails.
  setSecretsLoader(secretsToGuard)
  onTestFinished(() => setSecretsLoader(async () => []))
  t.planTurn(/^Implement VASK task VASK-1 /m, [{ say: 'BLOCKED: No key.' }])
  await t.build()
  t.checkout.git('config', 'user.name', 'A')
  t.checkout.git('config', 'user.email', 'a@example.com')
  // Two commits with the value, one upon the other: mending the newest alone would leave it in the
  // history.
  t.checkout.commit('pay.js', `pay('${value}')\n`)
  t.checkout.commit('pay.js', `pay('${value}', 1)\n`)
  const row = record.phases[0]!
  expect(await pushAll(record, newestRun(record)!, row)).toContain('pay.js has the value of STRIPE_KEY')
  // A colleague's, and everybody can read it.
  const password = 'pw-0123456789'
  must(
    await create({ scope: 'workspace', projectId: null, stages: [6], name: 'DB_PASSWORD', value: password }),
  )
  t.checkout.git('switch', '--quiet', 'main')
  t.checkout.commit('compose.yaml', `password: ${password}\n`)
  t.checkout.git('push', '--quiet', t.remote.path, 'main')
  // The push went to a path and not to the remote called `origin`, so the tracking ref has to be
  // moved by hand. It marks the password as something that is on the remote already.
  t.checkout.git('update-ref', 'refs/remotes/origin/main', 'main')
  t.checkout.git('switch', '--quiet', row.branch!)
  t.checkout.git('merge', '--quiet', '--no-edit', 'main')
  // The same on the phase's own branch.
  const theirs = `refs/remotes/origin/${row.branch}`
  t.checkout.git('fetch', '--quiet', t.remote.path, `+refs/heads/${row.branch}:${theirs}`)
  // Detached, so that the commit is made on the remote's state of the branch and the local branch
  // gets it by the merge below, like a colleague's work.
  t.checkout.git('switch', '--quiet', '--detach', theirs)
  t.checkout.commit('queue.yaml', `password: ${password}\n`)
  t.checkout.git('push', '--quiet', t.remote.path, `HEAD:refs/heads/${row.branch}`)
  t.checkout.git('update-ref', theirs, 'HEAD')
  t.checkout.git('switch', '--quiet', row.branch!)
  t.checkout.git('merge', '--quiet', '--no-edit', theirs)
  t.planTurn(/^Implement VASK task VASK-1 /m, [
    { write: 'cart.js', content: 'cart()\n' },
    { say: 'COMMIT: feat: cart' },
  ])
  // The lookahead refuses a prompt that names a yaml file. If the agent were blamed for the
  // colleague's password, this turn wouldn't be used and pay.js wouldn't be mended.
  t.planTurn(/^Your work can’t be committed like this(?![\s\S]*yaml)/m, [
    { write: 'pay.js', content: 'pay(process.env.STRIPE_KEY)\n' },
    { say: 'COMMIT: feat: pay' },
  ])
  must(await stage06.retry(t.id))
  await t.idle()
  expect([record.error, record.gitError]).toEqual([null, null])
  expect(t.remote.at(row.branch!, 'pay.js')).toContain('process.env.STRIPE_KEY')
  expect(t.remote.git('log', '--all', '--format=%h', '-S', value)).toBe('')
})

test('a plan whose tasks tell a secret’s value is told so, and mended before anything is built', async () => {
  const t = await planned({ Cart: ['Basket'] })
  const value = 'sk_live_51H8x9Qz'
  must(await create({ scope: 'workspace', projectId: null, stages: [6], name: 'STRIPE_KEY', value }))
  const write = '.vask/tasks/feature-basket/001-basket.md'
  const task = (text: string) => ({
    write,
    content: `---\nid: 001\ntitle: Basket\nstatus: para implementar\n---\n${text}\n`,
  })
  t.planTurn(/^Prepare phase 1 /m, [task(`Pay with ${value}`), { say: 'One task.' }])
  await t.build()
  expect(t.record.error?.message).toContain(`${write}:6 has the value of STRIPE_KEY`)
  t.planTurn(/has the value of STRIPE_KEY/, [task('Pay with the key.'), { say: 'One task.' }])
  must(await stage06.retry(t.id))
  await t.idle()
  expect([t.record.error, stagePhase(t.record)]).toEqual([null, 'review'])
  expect(t.remote.git('log', '--all', '--format=%h', '-S', value)).toBe('')
})
