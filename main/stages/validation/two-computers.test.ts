// Several people at one validation: only those who may begin it do so by looking, and only one of them works on it.

import { existsSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { listStageRuns, startRun } from '../../session'
import { must } from '../../session/for-tests'
import { startApplication } from '../whole-applications'
import { deployedShop, planOf } from './for-tests'

// Three applications share one test deployment. The steps build on each other: each look or
// request is followed by a check of the runs' status before the next person acts.
test('a reviewer’s look begins nothing, and a colleague’s ends nothing until they take the run over', async () => {
  const t = await deployedShop()
  const plan = `\`\`\`json\n${JSON.stringify(planOf(['/', 'Tickets']))}\n\`\`\``
  // The planner creates `planning` once it has begun, then waits for `go`. That holds the first
  // application in the middle of its run until the test lets it continue.
  t.planTurn(/as the planner of stage 09/, [
    { run: 'touch ~/planning; while ! test -e ~/go; do sleep 0.1; done' },
    { say: plan },
  ])
  const omar = await t.colleague('omar@example.com', 'reviewer')
  const ben = await t.colleague()
  const runs = async () => must(await listStageRuns(t.id, 9))
  // The test deployment was approved elsewhere.
  must(await startRun(t.id, 9, { trigger: 'auto' }))
  // A run is already queued, so a look could set it going. Waiting for idle first gives a wrong
  // start time to show in the status.
  const reviewer = await startApplication(t, { person: omar })
  await reviewer.view('validation')
  expect(await reviewer.idle('validation')).toMatchObject({ phase: 'not_started', error: null })
  expect(await runs()).toMatchObject([{ status: 'queued' }])
  reviewer.end()

  // No `validation.start` is asked for here: the view alone moves the queued run on.
  const first = await startApplication(t)
  await first.view('validation')
  await expect.poll(() => existsSync(join(t.home, 'planning'))).toBe(true)
  const second = await startApplication(t, { person: ben })
  const seen = await second.view('validation')
  expect(seen).toMatchObject({
    phase: 'running',
    working: null,
    elsewhere: { quietMs: expect.any(Number) },
  })
  for (const operation of ['start', 'cancel', 'approve']) {
    await expect(second.ask(`validation.${operation}`, t.id)).rejects.toThrow('Another computer')
  }
  expect(await runs()).toMatchObject([{ status: 'running' }])

  // The take-over has to come before `validation.start`, which was refused a moment ago.
  await second.ask('pipeline:take-over', seen.run?.id)
  t.planScenarios(planOf(['/', 'Tickets']))
  await second.ask('validation.start', t.id)
  expect(await second.idle('validation')).toMatchObject({ phase: 'ready', counts: { passed: 1 } })
  // Only now does the first application's planner finish, too late for its own run. It must end up
  // showing run 2, without an error.
  writeFileSync(join(t.home, 'go'), '')
  const lost = await first.idle('validation')
  expect(lost).toMatchObject({ error: null, run: { number: 2, status: 'needs_review' } })
  expect((await runs()).map(({ status }) => status)).toEqual([
    expect.stringMatching(/canceled|failed/),
    'needs_review',
  ])
  // The scenario ran in the second application, yet the first can show its screenshot.
  expect(await first.ask('validation.screenshot', t.id, 'S-01')).toMatch(/^data:image\/png;base64,iVBOR/)
})
