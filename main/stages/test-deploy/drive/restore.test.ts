// When a deployment that was cut off has left the address without an answer.

import { expect, test } from 'vitest'
import type { DeployStepKey } from '../../../deploy/records'
import { deployment, planFor } from '../for-tests'
import { isLiveStopped } from '../record/deployments'

// The step in each row is the one still running at the cut. On the live version's port the address
// answers once `start_container` is over; with `alone`, only once `configure_proxy` is over too.
test.each<[string, boolean, DeployStepKey, boolean]>([
  ['on the live version’s port, before it answers', false, 'start_container', true],
  ['on the live version’s port, and answers', false, 'configure_proxy', false],
  ['on a port of its own, and answers only there', true, 'configure_proxy', true],
  ['on a port of its own, and has the address', true, 'smoke_test', false],
])('a version that the live one was stopped for is %s', (_where, alone, at, down) => {
  const cut = deployment({ at, status: 'running' })
  const changes = [{ kind: 'container', name: 'plovin-shop-test-v0' } as const]
  expect(isLiveStopped(planFor(cut, { alone, changes }), cut)).toBe(down)
  // With no container recorded in `changes`, the live version doesn't count as stopped, whichever
  // step was cut off.
  expect(isLiveStopped(planFor(cut, { alone }), cut)).toBe(false)
})
