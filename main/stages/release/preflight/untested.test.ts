import { expect, test } from 'vitest'
import { gitProject } from '../../../git/for-tests'
import { commitStage } from '../../../git/stage-branches/commit'
import { enterStage } from '../../../git/stage-branches/enter'
import { mergeStage } from '../../../git/stage-branches/merge'
import type { Project } from '../../../session/records'
import { memory } from '../for-tests'
import { untestedCheck } from './untested'

test('what a colleague has committed after the tests is told, and asked about once for each version', async () => {
  const shop = gitProject()
  const testing = shop.stage(7)
  await enterStage(testing)
  shop.make('pay.ts', 'mended\n')
  await commitStage(testing, { subject: 'fix: pay' })
  shop.approve(7)
  await mergeStage(testing)

  const record = memory({})
  Object.assign(record, {
    checkout: shop.checkout,
    project: { ...record.project, ...(shop.project as Partial<Project>) },
  })
  const check = () => {
    const commit = shop.git('rev-parse', 'main')
    record.image = { ...record.image!, commit }
    return untestedCheck(record, new AbortController().signal)
  }
  expect(await check()).toBeNull()
  shop.commit('pay.ts', 'cheaper\n')
  const found = await check()
  expect(found).toMatchObject({
    passed: false,
    detail: expect.stringMatching(/^“Ines: Change pay\.ts” came after stage 07 had tested the code\.$/),
  })
  shop.commit('list.ts', 'longer\n')
  const next = await check()
  expect(next?.detail).toContain('“Ines: Change list.ts” and 1 more')
  expect(next?.asks).not.toBe(found?.asks)

  const stages = record.project.stages.map(stage => ({ ...stage, stale: stage.number === 7 }))
  record.project = { ...record.project, stages }
  expect((await check())?.detail).toMatch(/^Something was changed after stage 07 had tested the code\.$/)
})
