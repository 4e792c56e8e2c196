// Two computers at one way back, which has no run of its own that only one of them could have.

import { expect, test, vi } from 'vitest'
import { PATIENCE_MS } from '../../../../test/patience.mjs'
import { createDeployment, finishDeployment, linkRun, rollback } from '../../../deploy/service'
import { appendRunLogs, approveStage, patchRun, startRun } from '../../../session'
import { must } from '../../../session/for-tests'
import { isIdle } from '../../common/work'
import { testStages } from '../../for-tests'
import { takeRun } from '../drive/take-run'
import { entryFor } from '../for-tests'
import { approves, passesTest } from '../record/for-tests'
import { eventChunk } from '../record/log'
import { store } from '../store'
import { cancel } from './control'

// The rollback is linked to the run of the release before it, which is approved already. So only
// the signs in that run's log tell which computer is at work.
test('nobody undoes what a colleague is bringing back, and whoever was away for a while goes on with nothing', async () => {
  const t = await testStages({ upTo: 'validation' })
  await passesTest(t.id, { imageTag: 'v1', commit: '1'.repeat(40) })
  await approves(t.id, 9)
  const options = { environment: 'production', confirmation: 'DEPLOY', route: 'docker' } as const
  const one = must(await createDeployment(t.id, { ...options, imageTag: 'v1', commit: null }))
  const run = must(await startRun(t.id, 10, { trigger: 'user' }))
  must(await linkRun(one.id, run.id))
  must(await patchRun(run.id, { status: 'needs_review' }))
  must(await approveStage(t.id, 10, {}))
  must(await finishDeployment(one.id, 'succeeded'))
  const back = must(await rollback(t.id, 'production', one.id))
  must(await linkRun(back.id, run.id))
  // Writes what the other computer would: the rollback's entry, and a sign that it is at work
  // (`over` false) or has stopped (`over` true).
  const tell = async (over: boolean) => {
    const sign = { deploymentId: back.id, device: 'another', since: new Date().toISOString(), over }
    const entry = entryFor(back)
    const events = [
      { type: 'release', deploymentId: back.id, entry } as const,
      { type: 'sign', ...sign } as const,
    ]
    must(await appendRunLogs(run.id, events.map(eventChunk)))
  }

  // The screen was shown before the colleague has begun.
  must(await store.recordOf(t.id))
  await tell(false)
  // The record in memory knows nothing of the sign. `cancel` finds it because it reloads before it
  // decides.
  expect(await cancel(t.id)).toMatchObject({ error: { code: 'driven_elsewhere' } })

  await tell(true)
  const { fetch } = globalThis
  // Only reading the logs fails; other requests pass through. The real `fetch` is taken
  // beforehand, or the mock would call itself.
  const silent = vi.spyOn(globalThis, 'fetch').mockImplementation(async (...request) => {
    if (/\/logs\?/.test(String(request[0]))) throw new TypeError('fetch failed')
    return fetch(...request)
  })
  must(await cancel(t.id))
  const unread = must(await store.recordOf(t.id))
  // `cancel` answers before the work of putting back has ended, so its error shows only once the
  // record is idle.
  expect(await isIdle(unread, PATIENCE_MS)).toBe(true)
  silent.mockRestore()
  expect(unread.error?.message).toBe('What v1 has changed can’t be read now: try again.')

  const record = must(await store.recordOf(t.id, { reload: true }))
  // What v1 had changed couldn't be read, so the rollback must still be open rather than marked as
  // ended.
  expect(record.deployments[0]?.result).toBe('in_progress')
  const lost: string[] = []
  const { signal } = new AbortController()
  // Stands in for the job of a drive and counts how often the run is lost.
  const job = { signal, say: () => {}, atEnd: () => {}, lose: () => void lost.push('lost') }
  const own = await takeRun(record, job, 'rollback')
  own.begins(back.id)
  await own.check()
  // The last sign from the other computer says `over`, so this one may go on. The new sign below
  // takes the run away from it.
  expect(lost).toEqual([])
  await tell(false)
  await own.check()
  expect(lost).toEqual(['lost'])
})
