import { expect, test } from 'vitest'
import { createPhases } from '../../../session'
import { must } from '../../../session/testing'
import { isIdle } from '../../common/work'
import { type StagesInput, testStages } from '../../testing'
import { stagePhase } from '../phases/standing'
import { store } from '../phases/store'
import { drive } from '.'

const LONG = 60_000

/** Each phase with its features: the scripted agent plans a task for each of them. */
async function planned(phases: Record<string, string[]>, input: StagesInput = {}) {
  const t = await testStages({ upTo: 'implementation', github: true, ...input })
  must(
    await createPhases(t.id, {
      phases: Object.entries(phases).map(([name, features], at) => ({
        ...{ number: at + 1, name, features },
        ...{ weeks: 1, exitCriteria: [], risks: [] },
      })),
    }),
  )
  const r = must(await store.recordOf(t.id))
  return {
    ...t,
    r,
    async build() {
      drive(r)
      expect(await isIdle(r, LONG)).toBe(true)
    },
  }
}

test('builds a phase, task by task, up to its review', async () => {
  const t = await planned({ Cart: ['Basket', 'Coupons'] })
  const { r } = t
  await t.build()
  expect([r.error, r.gitError]).toEqual([null, null])
  const [row] = r.phases
  expect(row?.tasks.map(({ title, status }) => [title, status])).toEqual([
    ['Basket', 'done'],
    ['Coupons', 'done'],
  ])
  expect(stagePhase(r)).toBe('review')
  expect(t.remote.subjects(row!.branch!).slice(0, 3)).toEqual([
    'feat(book): coupons',
    'feat(book): basket',
    'docs(stage-06): VASK tasks for phase 1 · Cart (2 tasks)',
  ])
})
