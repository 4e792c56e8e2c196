// Finds the reason of a failed step as a code. Earlier versions of the application logged no codes: for their failures alone, the
// reason is recognised by the words of the error.

import { OS } from '../../../core/platform'
import type { DeployStep } from '../../../deploy/records'
import type { StepCode } from '../../../deploy/steps/errors'
import type { Stage08Memory } from '../memory'
import type { StepFailure } from '../records'
import { stepEvent, wasCanceled } from './fold'

export type FailureReason = Required<Pick<StepFailure, 'code' | 'status'>>

export function failureOfStep(record: Pick<Stage08Memory, 'events'>, step: DeployStep): FailureReason {
  if (wasCanceled(record)) return { code: 'canceled', status: null }
  const event = stepEvent(record, step.key)
  const { code, status = null } = (event?.status === 'failed' && event.failure) || {}
  return code === undefined ? reasonInWords([step.error, ...step.likelyCauses].join('\n')) : { code, status }
}

/** When several match, the first one counts. */
const SENTENCES: [RegExp, StepCode][] = [
  [/^Before deploying: /, 'blocked'],
  [/^Canceled$/m, 'canceled'],
  [/^Playwright’s headless browser didn’t start:/, 'no_browser'],
  [new RegExp(`Docker(?: Compose)? isn’t (?:installed|running) on ${OS.thisDevice}`), 'no_local_docker'],
  [/Docker Compose isn’t installed on/, 'no_compose'],
  [/Docker isn’t installed on/, 'no_docker'],
  [/can’t use Docker on/, 'docker_denied'],
  [/ran out of disk space/, 'disk_full'],
  [/The host key of \S+ changed|ssh: (?:connect to|can’t resolve) |:\d+ didn’t answer in time/, 'no_ssh'],
  [new RegExp(`Nginx Proxy Manager refused the saved login|isn’t set up on ${OS.thisDevice}`), 'proxy_login'],
  [/No Cloudflare zone for|Authorize Cloudflare again/, 'dns_account'],
  [/Authorize Vercel again|grant expired|was revoked/, 'vercel_grant'],
  [/in its dashboard|to finish it, then retry/, 'vercel_action'],
  [/doesn’t offer .*can’t deploy through it/, 'vercel_tools'],
  [/forbidden|not authorized for this team|don['’]t have permission/i, 'vercel_refused'],
  [/didn’t answer with a deployment/, 'vercel_unread'],
  [/Vercel’s MCP server didn’t answer/, 'vercel_away'],
  [/Nothing answers|unhealthy|HEALTHCHECK/, 'silent'],
]

export function reasonInWords(errorText: string): FailureReason {
  const status = /answered (\d{3})/.exec(errorText)?.[1]
  return {
    code: SENTENCES.find(([words]) => words.test(errorText))?.[1] ?? null,
    status: status ? Number(status) : null,
  }
}
