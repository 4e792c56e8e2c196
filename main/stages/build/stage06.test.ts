/*
 * Takes a product with two phases through the whole implementation stage, with a test remote in
 * GitHub's place. Each step starts work that goes on in the background, so the test waits for it
 * to end before it reads the state and approves the next phase. At the end it looks at the project
 * and at the remote's `main` branch.
 */
import { expect, test } from 'vitest'
import { PATIENCE_MS } from '../../../test/patience.mjs'
import { createPhases, getProject } from '../../session'
import { must } from '../../session/for-tests'
import { isIdle } from '../common/work'
import { testStages } from '../for-tests'
import { stage06 } from './operations'
import { store } from './phases/store'

test('a product is built phase by phase: each is reviewed, merged, and followed by the next', async () => {
  const t = await testStages({ upTo: 'implementation', github: true })
  const phase = (number: number, name: string, ...features: string[]) => ({
    number,
    name,
    features,
    weeks: 1,
    exitCriteria: [],
    risks: [],
  })
  const phases = [phase(1, 'Cart', 'Basket', 'Coupons'), phase(2, 'Checkout', 'Payment')]
  must(await createPhases(t.id, { phases }))
  // Fetches the state only after the work has ended, since an earlier one could lack the
  // `approves` mark that the next approval hands back.
  const idle = async () => {
    const record = must(await store.recordOf(t.id))
    expect(await isIdle(record, PATIENCE_MS)).toBe(true)
    return must(await stage06.state(t.id))
  }

  must(await stage06.start(t.id))
  const first = await idle()
  expect([first.phase, first.approves?.what, first.error]).toEqual(['review', 'Phase 1 · Cart', null])
  must(await stage06.approvePhase(t.id, { phase: 1, note: 'Fine' }, first.approves?.mark))
  // Nothing starts phase 2 explicitly: approving phase 1 does.
  const second = await idle()
  expect([second.phase, second.approves?.what, second.error]).toEqual(['review', 'Phase 2 · Checkout', null])
  must(await stage06.approvePhase(t.id, { phase: 2 }, second.approves?.mark))
  expect(await idle()).toMatchObject({ phase: 'approved', error: null, gitError: null })
  // From a window that shows an older failure.
  expect(await stage06.retry(t.id)).toMatchObject({
    error: { message: 'Every phase is merged and the stage is approved.' },
  })

  expect(must(await getProject(t.id)).stages[5]).toMatchObject({ kind: 'implementation', status: 'done' })
  // The two phases have three features together, and three task notes must have reached `main`.
  for (const task of [1, 2, 3]) expect(t.remote.at('main', `notes/vask-${task}.md`)).toMatch(/^# /)
  // `--first-parent` leaves out the commits that the merges brought along. The log begins with the
  // newest, so phase 2 comes first.
  const merges = t.remote.git('log', '--first-parent', '--format=%s', 'main').split('\n')
  expect(merges.filter(subject => subject.startsWith('Merge phase'))).toEqual([
    'Merge phase 2 · Checkout (#2)',
    'Merge phase 1 · Cart (#1)',
  ])
})
