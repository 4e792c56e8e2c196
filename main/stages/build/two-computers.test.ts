// Two people at one build: what one of them writes reaches the other's agent, and whoever goes on builds nothing twice.

import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { createPhases } from '../../session'
import { must } from '../../session/for-tests'
import { testStages } from '../for-tests'
import { startApplication } from '../whole-applications'

// Files on disk and polled views pace this scenario, because two applications run at once. The
// order matters: Ben's message has to arrive during task 1, and Ines may end only once task 2 is
// under way.
test('a colleague writes to the agent that works elsewhere, and goes on with the build when it is gone', async () => {
  const t = await testStages({ upTo: 'implementation' })
  const phase = { number: 1, name: 'Cart', features: ['Basket', 'Coupons'], weeks: 1 }
  must(await createPhases(t.id, { phases: [{ ...phase, exitCriteria: [], risks: [] }] }))
  const commit = { say: 'Blue it is.\n\nCOMMIT: feat(cart): a blue basket' }
  // The wait of 6000 ms keeps task 1 in progress long enough for Ben to start up, be refused and
  // send his message.
  t.planTurn(/^Implement VASK task VASK-1 /m, [
    { write: 'basket.js', content: 'red\n' },
    { wait: 6000 },
    { say: 'COMMIT: feat(cart): a basket' },
  ])
  t.planTurn(/Make it blue/, [{ write: 'basket.js', content: 'blue\n' }, commit])
  // A hanging turn never ends by itself, so Ines's application ends in the middle of task 2 and
  // Ben has a half-built task to take over.
  t.planTurn(/^Implement VASK task VASK-2 /m, [{ write: 'half.js', content: 'half\n' }, { hang: true }])

  const ines = await startApplication(t)
  await ines.ask('implementation.start', t.id)
  const ben = await startApplication(t, { person: await t.colleague() })
  // Reads through Ben unless told otherwise, since Ines's progress has to show on the other
  // computer. The last poll passes `back`, as Ben has ended by then.
  const tasks = async (who = ben) => (await who.view('implementation', true)).phases[0]!.tasks
  await expect.poll(async () => (await tasks())[0]?.status).toBe('in_progress')
  expect(await ben.view('implementation')).toMatchObject({
    working: null,
    elsewhere: { quietMs: expect.any(Number) },
  })
  // While Ines's run is going, Ben can't start the stage, yet the message he sends next is
  // accepted: writing to a task doesn't need the run.
  await expect(ben.ask('implementation.start', t.id)).rejects.toThrow('Another computer is working')
  await ben.ask('implementation.send', t.id, { phase: 1, task: '1', mode: 'change', text: 'Make it blue' })

  // The file belongs to task 2, so once it exists task 1 has ended and its thread can be read
  // without polling.
  const half = join(t.checkout.path, 'half.js')
  await expect.poll(() => existsSync(half)).toBe(true)
  expect((await tasks())[0]).toMatchObject({
    status: 'done',
    thread: [
      { text: 'Make it blue', status: 'answered' },
      { text: 'Blue it is.', kind: 'changed' },
    ],
  })

  ines.end()
  // Taking over names the run that Ben's own view shows. It comes before the start, which was
  // refused as long as the run was Ines's.
  await ben.ask('pipeline:take-over', (await ben.view('implementation')).run?.id)
  await ben.ask('implementation.start', t.id)
  const seen = await ben.idle('implementation')
  expect(seen).toMatchObject({ phase: 'review', error: null, gitError: null })
  expect(seen.phases[0]!.tasks.map(({ status }) => status)).toEqual(['done', 'done'])
  const { branch } = seen.phases[0]!
  expect(t.remote.at(branch!, 'basket.js')).toBe('blue')
  // The exact list, newest first, shows that nothing was built twice: a second blue commit, for
  // example, would make it three entries.
  const built = t.remote.subjects(branch!).filter(subject => /coupons|blue/.test(subject))
  expect(built).toEqual(['feat(book): coupons', 'feat(cart): a blue basket'])

  // Nothing else goes on where a phase waits for its approval, but a message that the other agent was to read.
  t.planTurn(/Why blue/, [{ hang: true }])
  await ben.ask('implementation.send', t.id, { phase: 1, task: '1', mode: 'ask', text: 'Why blue?' })
  await expect.poll(() => t.turns().at(-1)?.prompt).toContain('Why blue?')
  const back = await startApplication(t)
  expect((await back.view('implementation')).elsewhere).not.toBeNull()
  // This question is left while Ben's agent still hangs on his own. After the take-over nobody
  // calls `implementation.start`, so the answer shows that the waiting message alone sets the
  // agent going.
  await back.ask('implementation.send', t.id, { phase: 1, task: '2', mode: 'ask', text: 'Why half?' })
  ben.end()
  await back.ask('pipeline:take-over', (await back.view('implementation')).run?.id)
  const thread = async () => (await tasks(back))[1]?.thread
  await expect.poll(thread).toMatchObject([{ text: 'Why half?', status: 'answered' }, { kind: 'answer' }])
})

test('of two people who begin at once, one builds, until the other takes the work over', async () => {
  const t = await testStages({ upTo: 'implementation' })
  const phase = { number: 1, name: 'Cart', features: ['Basket'], weeks: 1, exitCriteria: [], risks: [] }
  must(await createPhases(t.id, { phases: [phase] }))
  t.planTurn(/^Implement VASK task VASK-1 /m, [{ write: 'half.js' }, { hang: true }])
  const person = await t.colleague()
  const both = [await startApplication(t), await startApplication(t, { person })]
  for (const app of both) await app.view('implementation')
  // Whoever is a little later may hear at once that the other has begun. Otherwise their start gives way by itself.
  const starts = await Promise.allSettled(both.map(app => app.ask('implementation.start', t.id)))
  // Settled results are needed because a refused start is a valid outcome. No refusal or exactly
  // one passes; two would mean that nobody builds.
  const refusals = starts.flatMap(start => (start.status === 'rejected' ? [start.reason.message] : []))
  expect([[], ['driven_elsewhere: Another computer is working on this stage right now.']]).toContainEqual(
    refusals,
  )
  const views = () => Promise.all(both.map(app => app.view('implementation', true)))
  const tasks = async () => (await views()).map(({ phases }) => phases[0]!.tasks[0]?.status)
  await expect.poll(tasks).toEqual(['in_progress', 'in_progress'])
  const seen = await views()
  expect(seen.map(({ error }) => error)).toEqual([null, null])
  expect(seen.filter(({ working }) => working)).toHaveLength(1)
  expect(seen.filter(({ elsewhere }) => elsewhere)).toHaveLength(1)
  // One preparing prompt in all proves that the application that gave way hadn't set an agent to
  // work first.
  expect(t.turns().filter(({ prompt }) => String(prompt).startsWith('Prepare phase'))).toHaveLength(1)

  // `both` and `[t, person]` have the same order, so one index finds the builder's application and
  // folder, and `1 - at` the other person: with `at` 0, `both[1]` takes over.
  const at = seen.findIndex(({ working }) => working)
  const { checkout } = [t, person][at]!
  // The unfinished file must be there before the take-over, or the empty status afterwards would
  // prove nothing.
  await expect.poll(() => checkout.status()).toBe('?? half.js')
  await both[1 - at]!.ask('pipeline:take-over', seen[at]!.run?.id)
  // What was begun here must not come along with a later task.
  await expect.poll(() => checkout.status()).toBe('')
  // The half-done work is put aside in a stash, not deleted.
  expect(checkout.git('stash', 'list')).toContain('begun before another computer went on with it')
})
