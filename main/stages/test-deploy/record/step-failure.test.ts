/*
 * Feeds small hand-made event logs to `failureOfStep` and compares the code it returns for the
 * smoke test.
 */
import { expect, test } from 'vitest'
import type { StepCode } from '../../../deploy/steps/errors'
import type { LoggedEvent } from '../records'
import { failureOfStep } from './step-failure'

const failed = (code: StepCode | null) => {
  const failure = { toolId: null, unreachable: false, code, status: null }
  // The cast is needed because `deploymentId` and `detail` are left out.
  return { type: 'step', key: 'smoke_test', status: 'failed', failure, ts: '' } as unknown as LoggedEvent
}
const canceled = { type: 'canceled', ts: '' } as LoggedEvent

// The last two rows hold the same events: only their order turns 'canceled' into 'no_ssh'.
test.each<[string, LoggedEvent[], StepCode | null]>([
  ['its code', [failed('no_ssh')], 'no_ssh'],
  ['no code, where it has none', [failed(null)], null],
  ['that it was canceled', [failed('no_ssh'), canceled], 'canceled'],
  ['what came after a cancel', [canceled, failed('no_ssh')], 'no_ssh'],
])('a failed step is known by %s', (_, events, code) =>
  expect(failureOfStep({ events }, { key: 'smoke_test' }).code).toBe(code),
)
