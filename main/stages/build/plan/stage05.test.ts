import { expect, test, vi } from 'vitest'
import type { Result } from '../../../core/result'
import { listPhases } from '../../../session'
import { must } from '../../../session/testing'
import { type TestStages, testStages } from '../../testing'
import { stage05 } from './operations'
import type { Stage05View } from './records'

const MARK = /stage 05 — Phase breakdown/
const PLAN = {
  summary: 'Sell first.',
  phases: [
    { name: 'Phase 1 — Sale', weeks: 2, features: ['ticket-sales'], exitCriteria: ['A ticket is sold.'] },
    { name: 'Polish', weeks: 1, features: [] },
  ],
  assumptions: [{ id: 'one-club', text: 'There is one club.' }],
  estimates: [{ stage: 6, hours: 80, basis: null }],
}

const writes = (plan: unknown) => ({ write: '.vask/specs/build-plan.json', content: JSON.stringify(plan) })

async function done(t: TestStages, operation: Promise<Result<Stage05View>>): Promise<Stage05View> {
  must(await operation)
  await vi.waitFor(() => expect(stage05.peek(t.id)?.working).toBe(null), { timeout: 40_000, interval: 20 })
  return stage05.peek(t.id)!
}

const approve = (t: TestStages, input = {}) =>
  stage05.approve(t.id, input, stage05.peek(t.id)?.approves?.mark ?? '')

test('a plan is made, curated and approved, and its phases are there for the next stage', async () => {
  const t = await testStages({ upTo: 'phase_breakdown' })
  t.planTurn(MARK, [{ say: 'I read.' }, writes(PLAN), { say: 'Two phases.' }])
  expect(must(await stage05.generate(t.id))).toMatchObject({
    phase: 'not_started',
    working: { regenerating: false },
  })
  const view = await done(t, stage05.state(t.id))
  expect(view).toMatchObject({
    phase: 'review',
    error: null,
    unsaved: false,
    plan: {
      weeks: 3,
      phases: [{ name: 'Sale', features: ['ticket-sales'] }, { startWeek: 3 }],
      unplanned: [],
    },
  })
  must(await stage05.decide(t.id, { kind: 'move', featureId: 'ticket-sales', phase: 2, index: 0 }))
  expect(await approve(t)).toMatchObject({ error: { code: 'assumptions_unconfirmed' } })
  const approved = must(await approve(t, { acknowledge: true, note: 'Go' }))
  expect(approved).toMatchObject({ phase: 'approved', unsaved: false })
  expect(must(await listPhases(t.id))).toMatchObject([
    { name: 'Sale', features: [] },
    { name: 'Polish', features: ['Ticket sales'] },
  ])
  await vi.waitFor(
    () => expect(t.remote.at('main', '.vask/specs/Build-plan.md')).toBe(approved.preview?.trimEnd()),
    20_000,
  )
  stage05.forget(t.id)
  expect(must(await stage05.state(t.id))).toEqual(approved)
})
