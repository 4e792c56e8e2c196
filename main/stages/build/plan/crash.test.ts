// Ends the application over and over while a user plans the build. After each start they do what the screen offers them,
// and nothing else.

import { existsSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { getArtifactContent, listPhases, listStageRuns } from '../../../session'
import { must } from '../../../session/for-tests'
import { testStages } from '../../for-tests'
import { type Clicks, GIT_WRITES, startApplication, survives } from '../../whole-applications'

const clicks: Clicks<'phase_breakdown'> = ({ error, phase, plan, approves }) => {
  if (error) {
    // Nothing else goes wrong here.
    expect(error).toMatch(/^Interrupted: /)
    return ['retry']
  }
  if (phase === 'not_started') return ['generate']
  if (phase === 'approved') return null
  expect(phase).toBe('review')
  return plan?.unplanned.length
    ? ['decide', { kind: 'move', featureId: 'ticket-sales', phase: 1, index: 0 }]
    : ['approve', {}, approves?.mark]
}

const files = (folder: string) =>
  existsSync(folder)
    ? readdirSync(folder, { recursive: true, encoding: 'utf8' }).filter(name => /\.jsonl?$/.test(name))
    : []

test.each([
  ['a request to the services', 'request'],
  ['a command of git that writes', GIT_WRITES],
] as const)('the plan gets approved however often the application dies around %s', async (_, by) => {
  const t = await testStages({ upTo: 'phase_breakdown' })
  const plan = { phases: [{ name: 'Sale', features: [] }] }
  for (let times = 0; times < 80; times++) {
    t.planTurn(/stage 05 — Phase breakdown/, [
      { write: '.vask/specs/build-plan.json', content: JSON.stringify(plan) },
      { say: 'One phase.' },
    ])
  }
  expect(await survives(t, { stage: 'phase_breakdown', clicks, diesBy: by, triesEvery: 5 })).toBeGreaterThan(
    1,
  )

  const runs = must(await listStageRuns(t.id, 5))
  expect(runs.at(-1)?.status).toBe('done')
  for (const run of runs.slice(0, -1)) {
    expect(run).toMatchObject({ status: 'failed', error: { code: 'interrupted' } })
  }

  // An agent that has answered isn't asked again. A request may also come while it still works.
  if (by === GIT_WRITES) expect(t.turns()).toHaveLength(1)

  // What the next stage needs is there, at the latest when somebody looks at the stage again.
  const app = await startApplication(t)
  const { buildPlan, preview } = await app.view('phase_breakdown')
  expect(must(await getArtifactContent(buildPlan!.id))).toBe(preview)
  await vi.waitFor(async () => {
    expect(must(await listPhases(t.id))).toMatchObject([{ name: 'Sale', features: ['Ticket sales'] }])
    expect(`${t.remote.at('main', '.vask/specs/Build-plan.md')}\n`).toBe(preview)
    for (const folder of ['steps', 'outbox']) expect(files(join(t.userData, folder))).toEqual([])
  })
})
