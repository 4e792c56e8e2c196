import { expect, test } from 'vitest'
import { OS } from '../../../core/platform'
import type { DeployStep } from '../../../deploy/records'
import type { StepCode } from '../../../deploy/steps/errors'
import type { LoggedEvent } from '../records'
import { failureOfStep, reasonInWords } from './step-failure'

test.each<[string, StepCode | null, number?]>([
  ['Before deploying: There’s no test host.', 'blocked'],
  ['Canceled', 'canceled'],
  ['Playwright’s headless browser didn’t start: no browser', 'no_browser'],
  [`Docker isn’t installed on ${OS.thisDevice}.`, 'no_local_docker'],
  ['Docker isn’t installed on 10.0.0.5.', 'no_docker'],
  ['ssh: connect to 10.0.0.5:22: timed out.', 'no_ssh'],
  ['No Cloudflare zone for shop.test', 'dns_account'],
  ['No\nAuthorize Vercel again in Integrations', 'vercel_grant'],
  ['Accept the terms.\nOpen https://v.test to finish it, then retry.', 'vercel_action'],
  ['Vercel’s MCP server doesn’t offer a: Plovin can’t deploy through it.', 'vercel_tools'],
  ['Forbidden', 'vercel_refused'],
  ['Vercel didn’t answer with a deployment.', 'vercel_unread'],
  ['Nothing answers on port 3000 inside the container.', 'silent'],
  ['GET / answered 525 (from Cloudflare)', null, 525],
  ['It crashed.', null],
])('“%s” was known as %s', (said, code, status = null as never) =>
  expect(reasonInWords(said)).toEqual({ code, status }),
)

const step = {
  key: 'smoke_test',
  status: 'failed',
  error: 'Canceled',
  likelyCauses: [],
} as unknown as DeployStep
const failed = (failure: object) =>
  ({ type: 'step', key: 'smoke_test', status: 'failed', failure, ts: '' }) as unknown as LoggedEvent
const canceled = { type: 'canceled', ts: '' } as LoggedEvent

test.each<[string, LoggedEvent[], StepCode | null]>([
  ['its code, whatever its sentence is', [failed({ code: 'no_ssh' })], 'no_ssh'],
  ['no code, where it has none', [failed({ code: null })], null],
  ['its sentence, from before', [failed({})], 'canceled'],
  ['that it was canceled', [failed({ code: 'no_ssh' }), canceled], 'canceled'],
  ['what came after a cancel', [canceled, failed({ code: 'no_ssh' })], 'no_ssh'],
])('a failed step is known by %s', (_, events, code) =>
  expect(failureOfStep({ events }, step).code).toBe(code),
)
