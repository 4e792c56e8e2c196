// What a validation has found, fixed by an agent in a real checkout: on to the base branch, a deployment, and the next validation.

import { expect, test, vi } from 'vitest'
import { call, patchRun, startRun } from '../../../session'
import type { Run } from '../../../session/records'
import { must } from '../../../session/testing'
import { workNow } from '../../common/record'
import { start } from '../../common/work'
import { BY_HAND } from '../../test-deploy/drive/testing'
import { testStages } from '../../testing'
import { isFixing, type Stage09Memory } from '../memory'
import { stage09 } from '../operations'
import { store } from '../store'
import { startFixing } from './autopilot'
import type { Fix, NotDeployed } from './deploy'
import { fixes } from './state'

const LONG = { timeout: 20_000 }

/** The first scenario fails with this; without it, everything passes. */
type Outcome = string | null

/** The pipeline service knows of a validation that has come to its end. */
async function validated(id: string, error: Outcome): Promise<Run> {
  const run = must(await startRun(id, 9, { trigger: 'user' }))
  const status = error ? 'failed' : 'passed'
  const scenarios = [{ key: 'S-01', feature: 'Ticket sales', name: 'Sells a ticket', status, error }]
  const [scenario] = must(await call<{ id: string }[]>('POST', `/runs/${run.id}/scenarios`, { scenarios }))
  const requirementChecks = [
    {
      ...{ requirementId: 'R-01', requirementText: 'Tickets can be bought', verified: !error },
      evidenceScenarioIds: [scenario!.id],
    },
  ]
  must(await call('POST', `/runs/${run.id}/requirement-checks`, { requirementChecks }))
  return must(await patchRun(run.id, { status: 'needs_review' }))
}

async function failedShop(error = 'Step 2, expect_text “Paid” on /buy: not on the page') {
  const t = await testStages({ upTo: 'validation', ...BY_HAND })
  await validated(t.id, error)
  must(await stage09.state(t.id))
  const r = must(await store.recordOf(t.id))
  const deployed: string[] = []
  return {
    ...t,
    r,
    deployed,
    /** In place of a host and a browser: what comes of each deployment, and of the validation behind it. */
    fix(...ends: (Outcome | NotDeployed)[]) {
      const next = () => ends.shift() ?? null
      startFixing(r, {
        async deploy({ sha }: Fix) {
          deployed.push(sha)
          return typeof ends[0] === 'object' && ends[0] ? (next() as NotDeployed) : null
        },
        validate: () => validateAgain(r, next() as Outcome),
      })
    },
    async notes() {
      await vi.waitFor(() => expect(isFixing(r)).toBe(false), LONG)
      return fixes.of(t.id).trail.map(({ source, title, outcome }) => `${outcome} ${source}: ${title}`)
    },
  }
}

const validateAgain = (r: Stage09Memory, error: Outcome) =>
  start(
    store,
    r,
    { ...workNow('Starting…'), scenario: null },
    {
      async run() {
        await validated(r.project.id, error)
        const [scenario] = r.scenarios
        Object.assign(scenario!, { status: error ? 'failed' : 'passed', error })
        Object.assign(r.requirements[0]!, { verified: !error })
      },
      async failed({ message }) {
        r.error = message
      },
    },
  )

test('a fix gets to the base branch, is deployed, and passes', async () => {
  const t = await failedShop()
  t.planTurn(/as the fixer of stage 09/, [
    { write: 'buy.js', content: 'sell()\n' },
    { write: '.vask/notes.md', content: 'Mine\n' },
    { say: 'COMMIT: fix(buy): sell the ticket' },
  ])
  t.fix(null)
  expect(await t.notes()).toEqual([
    `applied agent: Claude Code committed ${t.remote.git('rev-parse', 'main').slice(0, 7)}`,
    'applied plovin: Passed after 1 automatic fix',
  ])
  expect(t.deployed).toEqual([t.remote.git('rev-parse', 'main')])
  expect(t.remote.git('log', '-1', '--format=%B', 'main')).toContain(
    'fix(buy): sell the ticket\n\nFixes the failed',
  )
  expect(t.remote.git('show', '--name-only', '--format=', 'main')).toBe('buy.js')
  expect(fixes.of(t.id)).toMatchObject({ attempts: 0, signatures: [] })
})
