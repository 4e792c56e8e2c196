/*
 * Runs usePhaseDeploys against a fake bridge, whose replies are set with `answer`, whose events
 * are sent with `push`, and whose requests are read with `callsOf`. The bridge is reset before
 * each test, so no reply carries over. Within the second test the order matters: the deployment
 * that is accepted comes last, since it makes the hook busy.
 */
import { beforeEach, expect, test } from 'vitest'
import { renderHook } from 'vitest-browser-react'
import type { PhaseDeploy } from '../../../main/stages/test-deploy/records'
import { answer, callsOf, push, resetBridge } from '../../for-tests/fake-bridge'
import { ok, refused } from '../../for-tests/project-screen'
import { preview, running } from './for-tests'
import { usePhaseDeploys } from './use-phase-deploys'

const PROJECT = 'prj_tidewatch'
const phaseDeploys: PhaseDeploy[] = [
  {
    phase: 2,
    deploymentId: 'dep_4',
    version: '9c3e07b',
    state: 'live',
    at: '2026-03-05T14:07:00Z',
    url: 'https://tidewatch-test.halden.example',
  },
]

beforeEach(() => resetBridge({ 'stage08:state': () => ok({ ...preview, phaseDeploys }) }))

test('a project without a test deployment asks for none', async () => {
  const { result } = await renderHook(() => usePhaseDeploys(PROJECT, false))
  push('stage08:event', { ...preview, phaseDeploys })
  expect([result.current.deploys.size, result.current.busy]).toEqual([0, false])
  expect(callsOf('stage08:state')).toEqual([])
})

test('merged phases are followed, and deployed', async () => {
  const { result, act } = await renderHook(() => usePhaseDeploys(PROJECT, true))
  // The first view arrives asynchronously, so this polls. The map is keyed by the phase's number,
  // here 2.
  await expect.poll(() => result.current.deploys.get(2)?.state).toBe('live')
  // Without the hook's comparison of project ids, this running view would make `busy` true.
  await act(() => push('stage08:event', { ...running, projectId: 'prj_other' }))
  expect(result.current.busy).toBe(false)

  // Only the code decides about `setup`: “setup_required” makes it true, “invalid_state” below
  // leaves it false.
  answer({ 'stage08:deploy-phase': () => refused('Set up the test environment first.', 'setup_required') })
  expect(await result.current.deploy(3)).toMatchObject({ ok: false, setup: true })
  answer({ 'stage08:deploy-phase': () => refused('Phase 3 isn’t merged.', 'invalid_state') })
  expect(await result.current.deploy(3)).toEqual({
    ok: false,
    setup: false,
    error: 'Phase 3 isn’t merged.',
  })
  // No event is pushed here: the answer itself becomes the view and makes the hook busy, while
  // `starting` goes from 3 back to null.
  answer({ 'stage08:deploy-phase': () => ok(running) })
  await act(() => result.current.deploy(3))
  expect([result.current.busy, result.current.starting]).toEqual([true, null])
})
