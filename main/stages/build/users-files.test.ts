// What people keep in the folder while agents work there, and never commit.

import { setTimeout as sleep } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { keepUsersFiles, PRIVATE, publishLibrary } from '../../../test/users-files'
import { ensureCheckout } from '../../git'
import { createPhases } from '../../session'
import { must } from '../../session/for-tests'
import { testStages } from '../for-tests'
import { type Application, startApplication } from '../whole-applications'

/**
 * Has no limit of its own: if the file never shows up, only the test's timeout of 120 seconds ends
 * the loop.
 */
const untilThere = async (isThere: () => boolean) => {
  while (!isThere()) await sleep(50)
}

test('what the user never committed stays in their folder, and out of every commit and stash', async () => {
  const t = await testStages({ upTo: 'implementation' })
  const features = ['Basket', 'Coupons', 'Orders']
  must(
    await createPhases(t.id, {
      phases: [{ number: 1, name: 'Cart', features, weeks: 1, exitCriteria: [], risks: [] }],
    }),
  )
  publishLibrary(t.remote.path, t.remote.path)
  must({ ...(await ensureCheckout(t.id, `file://${t.remote.path}`, process.env)), data: null } as never)
  // `before` is taken anew whenever the user changes something, so that later checks compare with
  // the user's latest state and not with the first one.
  const { look, leakedIn } = keepUsersFiles(t.checkout.path, t.remote.path)
  let before = look()
  // Looks at both sides: the folder must match the snapshot, and neither the checkout nor the
  // remote may contain the private text.
  const isAsBefore = () => {
    expect(look()).toEqual(before)
    expect([t.checkout, t.remote].flatMap(({ path }) => leakedIn(path))).toEqual([])
  }

  // The application is killed while the agent still thinks, and the user has begun another file.
  t.planTurn(/^Prepare phase 1/m, [{ othersRun: `echo '${PRIVATE}' > wages.txt` }, { hang: true }])
  const killedEarly = await startApplication(t)
  await killedEarly.ask('implementation.start', t.id)
  await untilThere(() => t.checkout.status().includes('wages.txt'))
  killedEarly.end()
  // Taken after the kill, so `wages.txt` counts as the user's from here on, although it appeared
  // during an agent's turn.
  before = look()

  // And once more in the middle of the first task.
  t.planTurn(/^Implement VASK task VASK-1 /m, [{ write: 'half.js', content: 'half\n' }, { hang: true }])
  const killed = await startApplication(t)
  await killed.ask('implementation.start', t.id)
  await untilThere(() => t.checkout.status().includes('half.js'))
  killed.end()
  // The user goes on with their own work meanwhile.
  await sleep(2000)
  t.checkout.write('salaries.txt', `${PRIVATE}, and it grows\n`)
  t.checkout.write('diary.txt', `${PRIVATE}\n`)
  // `half.js` is the killed agent's work, not the user's. Its status line is dropped, so the later
  // checks fail if it is still lying there.
  before = { ...look(), status: look().status.filter(line => !line.includes('half.js')) }

  // The next attempt is blocked, and the task is left out.
  const app: Application = await startApplication(t)
  t.planTurn(/^Implement VASK task VASK-1 /m, [
    { write: 'basket.js', content: 'half\n' },
    { say: 'BLOCKED: No key.' },
  ])
  const act = async (operation: string, ...args: unknown[]) => {
    await app.ask(`implementation.${operation}`, t.id, ...args)
    return app.idle('implementation')
  }
  await app.view('implementation')
  await app.idle('implementation')
  // The start may be refused; either way the view at rest must show the blocked task.
  const blocked = await act('start').catch(() => app.idle('implementation'))
  // `stopTask` puts this together from the label, "is blocked" and the agent's reason.
  expect(blocked.error).toContain('VASK-1 is blocked: No key.')
  // Skipping task 1 lets the build go on with the other two, up to the review.
  const built = await act('skip', 1, '1')
  expect(built).toMatchObject({ phase: 'review', error: null })
  isAsBefore()

  // A change that somebody asks for comes to nothing.
  t.planTurn(/Paint it red/, [{ write: 'red.css', content: 'red' }, { say: 'BLOCKED: Which red?' }])
  await act('send', { phase: 1, task: '2', mode: 'change', text: 'Paint it red' })
  isAsBefore()

  const { approves } = await app.view('implementation')
  expect(await act('approvePhase', { phase: 1 }, approves?.mark)).toMatchObject({ phase: 'approved' })
  isAsBefore()
  // Neither the killed, the blocked nor the refused attempt may reach main. The subjects checked
  // below show that the finished tasks did, so the missing names don't come from an empty merge.
  const onMain = t.remote.git('ls-tree', '-r', '--name-only', 'main')
  expect(onMain).not.toMatch(/half\.js|basket\.js|red\.css/)
  expect(t.remote.subjects('main')).toEqual(
    expect.arrayContaining(['feat(book): coupons', 'feat(book): orders']),
  )
}, 120_000)
