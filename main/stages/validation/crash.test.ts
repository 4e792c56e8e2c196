// Ends the application at one moment after the other. After each start the user does what the screen offers them.

import { expect, test } from 'vitest'
import { call, getProject, listStageRuns } from '../../session'
import { must } from '../../session/for-tests'
import { type Clicks, type Death, Died, GIT_WRITES, startApplication, survives } from '../whole-applications'
import { deployedShop, planOf } from './for-tests'

/**
 * Approves with the mark it was offered as soon as there is one, and starts the validation
 * otherwise. Landing in review fails the test, with the gate's reasons as the message.
 */
const clicks: Clicks<'validation'> = ({ phase, approves, gateReasons }) => {
  if (phase === 'approved') return null
  expect(phase, gateReasons.join(' ')).not.toBe('review')
  return approves ? ['approve', null, approves.mark] : ['start']
}

test.each<[what: string, by: Death, every: number]>([
  ['request', 'request', 11],
  ['git', GIT_WRITES, 7],
])(
  'a kill at any %s costs a click, and approves nothing that wasn’t verified',
  async (_, by, every) => {
    const t = await deployedShop()
    t.planScenarios(planOf(['/', 'Tickets']))
    expect(await survives(t, { stage: 'validation', clicks, diesBy: by, triesEvery: every })).toBeGreaterThan(
      1,
    )

    // An agent that has answered isn't asked again. A request may also come while it still works.
    if (by === GIT_WRITES) expect(t.turns()).toHaveLength(2)
    const runs = must(await listStageRuns(t.id, 9))
    // The runs are read oldest first: the last must be done, and those before it must have failed
    // as interrupted.
    expect(runs.at(-1)?.status).toBe('done')
    for (const run of runs.slice(0, -1)) {
      expect(run).toMatchObject({ status: 'failed', error: { code: 'interrupted' } })
    }
    // toMatchObject compares the length of arrays too, so a second check left by a killed run
    // would fail here.
    expect(must(await call('GET', `/runs/${runs.at(-1)?.id}/requirement-checks`))).toMatchObject([
      { requirementId: 'R-01', verified: true },
    ])
    // Index 8 is stage 9, whose runs are listed above.
    expect(must(await getProject(t.id)).stages[8]).toMatchObject({ status: 'done' })
    // Whatever wasn't merged yet is, once somebody looks at the stage again.
    await (await startApplication(t)).view('validation')
    // Reads the remote's main branch anew at each poll. The report is looked for just once, so it
    // must be there as soon as the screenshot is.
    const merged = () => t.remote.git('ls-tree', '-r', '--name-only', 'main', '.vask/validation/')
    await expect.poll(merged).toContain('screenshots/S-01.png')
    expect(merged()).toContain('Validation-report.md')
  },
  1_800_000,
)

test('whoever asks for a new plan gets one, also when the run with the last one was killed', async () => {
  const t = await deployedShop()
  t.planScenarios(planOf(['/', 'Tickets']))
  const dying = await startApplication(t, { diesBy: { requests: /scenarios/ }, diesAt: 1 })
  await dying.ask('validation.start', t.id)
  await expect(dying.idle('validation')).rejects.toThrow(Died)
  // The agent had already answered with a plan before the kill, so a second turn can only come
  // from the new start.
  expect(t.turns()).toHaveLength(1)
  const app = await startApplication(t)
  await app.ask('validation.start', t.id, { replan: true })
  // The second turn is at index 1 and doesn't exist at first, hence the polling. Its prompt must
  // ask for a plan again, although one was made before.
  await expect.poll(() => t.turns().at(1)?.prompt).toContain('Plan the end-to-end validation')
  app.end()
})
