/*
 * Takes one shop through three iterations and changes the pages it serves in between. Each
 * validation draws on the run logs of the ones before, so the steps depend on their order. What
 * comes back from earlier releases shows in the names, keys and errors of the scenarios.
 */
import { expect, test } from 'vitest'
import { cancelRun, listStageRuns, startIteration } from '../../../session'
import { must } from '../../../session/for-tests'
import { IN_ROUNDS } from '../../test-deploy/drive/for-tests'
import { deployedShop, planOf } from '../for-tests'
import { stage09 } from '../operations'

test('what was released must go on working: its scenarios are walked with each new release, and one that fails now holds it', async () => {
  const t = await deployedShop({ '/': '<h1>Tickets</h1>', '/sign-in': '<h1>Sign in</h1>' }, IN_ROUNDS)
  const approve = async () =>
    must(await stage09.approve(t.id, null, stage09.peek(t.id)?.approves?.mark ?? ''))
  const nextIteration = async (version: string) => {
    must(await startIteration(t.id))
    for (const kind of ['features', 'phase_breakdown', 'implementation', 'testing', 'deploy_test'] as const) {
      await t.approve(kind)
    }
    await t.deploy(version)
  }
  // The shop has no page at /faq, so S-03 fails. Help turns up in no later validation, since a
  // failed scenario isn't carried on.
  t.planScenarios(planOf(['/', 'Tickets'], ['/sign-in', 'Sign in'], ['/faq', 'Help']))
  await t.validate()
  must(await stage09.ignore(t.id, { kind: 'scenario', id: 'S-03' }, 'Not this time'))
  await approve()
  await t.approve('deploy_production')

  await nextIteration('v2')
  expect(must(await stage09.state(t.id, true))).toMatchObject({ phase: 'not_started', report: null })
  t.pages['/cart'] = '<h1>Cart</h1>'
  t.pages['/sign-in'] = [404, '<h1>Not found</h1>']
  // The new plan has Cart alone. Tickets and Sign in are added from iteration 1 and numbered after
  // it.
  t.planScenarios(planOf(['/cart', 'Cart']))
  const broken = await t.validate()
  expect(broken.scenarios.map(({ key, name, status }) => [key, name, status])).toEqual([
    ['S-01', 'Shows Cart', 'passed'],
    ['S-02', 'Shows Tickets', 'passed'],
    ['S-03', 'Shows Sign in', 'failed'],
  ])
  expect(broken).toMatchObject({ phase: 'review', approves: null })
  expect(broken.scenarios[2]?.error).toMatch(/^Worked in iteration 1\. /)

  t.pages['/sign-in'] = '<h1>Sign in</h1>'
  // No new plan is handed in here: the one logged by run 2 is used again.
  expect(await t.validate()).toMatchObject({ phase: 'ready', counts: { passed: 3, total: 3 }, planFrom: 2 })
  await approve()

  // Without a release, nothing of this iteration is live.
  for (const { id } of must(await listStageRuns(t.id, 10)).slice(-1)) must(await cancelRun(id))
  must(await startIteration(t.id, { force: true }))
  for (const kind of ['features', 'phase_breakdown', 'implementation', 'testing', 'deploy_test'] as const) {
    await t.approve(kind)
  }
  await t.deploy('v3')
  t.planScenarios(planOf(['/', 'Tickets']))
  const { scenarios } = await t.validate()
  // Tickets is both planned and released, yet is walked once. Cart passed in iteration 2, which
  // never shipped, so it stays out.
  expect(scenarios.map(({ name }) => name)).toEqual(['Shows Tickets', 'Shows Sign in'])
})
