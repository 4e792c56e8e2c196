// A member whose role changes while their computer works on a run.

import { expect, test } from 'vitest'
import { must } from '../../session/for-tests'
import { testStages } from '../for-tests'
import { store } from '../release/store'
import { claim } from './drive'
import { workNow } from './record'
import { start } from './work'

test('whoever may only look by now is told so, also when the work ends before anything has asked', async () => {
  const t = await testStages({ upTo: 'deploy_production' })
  const record = must(await store.recordOf(t.id))
  let wasToldOfEnd = false
  const task = {
    async run(job: Parameters<typeof claim>[1]) {
      await claim(record, job, () => false, {})
      await t.db.updateTable('members').set({ role: 'reviewer' }).execute()
    },
    failed: async () => {},
    ended: () => {
      wasToldOfEnd = true
    },
  }

  must(start(store, record, { ...workNow('Releasing…'), kind: 'deploy', step: null }, task))
  await expect.poll(() => store.driver.peek(t.id)?.working).toBeNull()
  await expect.poll(() => record.error?.message).toMatch(/^An admin has changed your role/)
  expect(wasToldOfEnd).toBe(false)
})
