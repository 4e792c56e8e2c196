// Ends the application over and over while a user approves a phase. After each start they do what the screen offers them,
// and nothing else.

import { expect, test } from 'vitest'
import { getProject, listPhases } from '../../../session'
import { must } from '../../../session/testing'
import { type Clicks, GIT_WRITES, survives } from '../../harness'
import { store } from '../phases/store'
import { testPhases } from '../testing'

const clicks: Clicks<'implementation'> = ({ phase, approves }) => {
  if (phase === 'approved') return null
  expect(phase).toBe('review')
  return ['approvePhase', {}, approves?.mark]
}

test.each([
  ['a request, with GitHub', 'request', true],
  ['a command of git that writes, without GitHub', GIT_WRITES, false],
] as const)(
  'a phase is merged once, however often the application dies around %s',
  async (_, by, github) => {
    const t = await testPhases({ phases: ['Cart'], github })
    await t.build(t.r.phases[0]!)
    await store.delivered(t.r)
    await store.driver.halt(t.id)
    expect(await survives(t, { stage: 'implementation', clicks, by, every: 3 })).toBeGreaterThan(1)
    expect(must(await listPhases(t.id))).toMatchObject([{ status: 'merged' }])
    expect(must(await getProject(t.id)).stages[5]).toMatchObject({ status: 'done' })
    const merges = t.remote.subjects('main').filter(subject => subject.startsWith('Merge phase 1'))
    expect(merges).toHaveLength(1)
    expect(t.remote.at('main', 'src/Cart.ts')).toContain('Cart = 1')
  },
  900_000,
)
