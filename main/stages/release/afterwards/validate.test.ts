// The validation's scenarios once more, in a real browser at the address of a release.

import { expect, test } from 'vitest'
import { must } from '../../../session/for-tests'
import { deployedShop, planOf } from '../../validation/for-tests'
import { store } from '../store'
import { endValidation, validateRelease } from './validate'

test('what a visitor does is tried on production, until the next release', async () => {
  const t = await deployedShop({ '/': '<h1>Tickets</h1>', '/prices': '<h1>Prices</h1>' })
  const record = must(await store.recordOf(t.id))
  const released = { url: t.url, env: process.env, runId: 'run_0', deploymentId: 'dep_0' }
  // While the walk is under way this gives "running", so a poll can't take an interim state with
  // its counts for the result.
  const ended = () => (record.sideWork.size ? 'running' : record.postValidation)

  validateRelease(record, released)
  await expect.poll(ended).toMatchObject({ status: 'skipped', note: 'No validation scenarios to run.' })

  const plan = planOf(['/', 'Tickets'], ['/prices', 'Prices'], ['/', 'Ana'])
  // A scenario that needs a signed-in user is left out before counting: three are planned, but the
  // total is 2 and the note mentions the third.
  plan.scenarios[2]!.as = 'user'
  plan.signIn = { path: '/login', click: null }
  t.planScenarios(plan)
  await t.validate()
  // Changed only after the validation has run, so its scenarios stay as they were and `S-02` fails
  // both attempts in the release's walk.
  t.pages['/prices'] = [500, 'It has another database here.']
  validateRelease(record, released)
  await expect.poll(ended).toEqual({
    status: 'failed',
    passed: 1,
    total: 2,
    note: 'Failed on production: S-02. 1 signed-in scenario not run on production.',
  })

  validateRelease(record, released)
  await expect.poll(() => record.postValidation?.passed).toBe(1)
  endValidation(record)
  // It stays null because `show` throws once the signal is aborted, and `failed` writes nothing
  // for a walk that was stopped.
  await expect.poll(ended).toBeNull()
})
