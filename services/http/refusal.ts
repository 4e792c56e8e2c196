// Every "no" of the services: a code that clients decide by, and a sentence that the user reads as it stands.

import { ACCESS_DENIED } from '../../common/refusals'
import type { RuleRefusal } from '../pipeline/rules/project-state'

const STATUS = {
  validation_failed: 400,
  request_cut_off: 400,
  invalid_email: 422,
  unauthorized: 401,
  forbidden: 403,
  [ACCESS_DENIED]: 403,
  workspace_invitation_required: 403,
  two_factor_required: 403,
  account_disabled: 403,
  not_found: 404,
  sso_not_configured: 404,
  precondition_failed: 412,
  payload_too_large: 413,
  rate_limited: 429,
  internal_error: 500,
  database_unavailable: 503,
} as const

/** The status of all codes without a row above: they refuse because of the state that things are in. */
const STATE_REFUSED = 409

export class Refusal extends Error {
  constructor(
    readonly code: string,
    message: string,
    readonly data?: Record<string, unknown>,
  ) {
    super(message)
  }

  get status(): number {
    return (STATUS as Record<string, number>)[this.code] ?? STATE_REFUSED
  }
}

export const notFound = (what: string) => new Refusal('not_found', `This ${what} doesn’t exist any more.`)

/** Turns a refusal of the pipeline's rules into one that the route can throw. */
export const refused = ({ code, message, way }: RuleRefusal) => new Refusal(code, message, way && { way })
