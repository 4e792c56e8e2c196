// How a step ends that can't do what it was meant to.

import { inIntegrations, type WayOn } from '../../core/result'

/** What a failure is known by where something follows from it: an automatic fix, a way on, whose fault it is. */
export type StepCode =
  /** None of the steps was tried. */
  | 'blocked'
  | 'canceled'
  /** Only the user can mend it, on this computer, on the host or in an account. */
  | 'no_local_docker'
  | 'no_compose'
  | 'no_docker'
  | 'docker_denied'
  | 'disk_full'
  | 'no_ssh'
  | 'proxy_login'
  | 'dns_account'
  | 'no_browser'
  | 'vercel_grant'
  | 'vercel_action'
  | 'vercel_tools'
  | 'vercel_refused'
  /** Vercel or Cloudflare didn't answer: trying again usually helps. */
  | 'vercel_away'
  | 'dns_away'
  /** Vercel's answer names no deployment: as a rule, one was made all the same. */
  | 'vercel_unread'
  /** The container runs, and nothing in it answers. */
  | 'silent'
  /** The new version answers with errors, and so nobody was led to it. */
  | 'unfit'

/** What is known of a failure besides its words. */
interface ToolFailure {
  /** The tool that is to blame. Undefined: the one that the step uses. Null: no tool is. */
  toolId?: string | null
  /** The tool didn't answer. */
  unreachable?: boolean
  /** What the step has begun may still go on at the tool's. */
  goesOn?: boolean
  latencyMs?: number
  /** The button that leads to where the user can mend it. */
  way?: WayOn
  code?: StepCode
  /** The HTTP status of the address's answer. */
  status?: number | null
}

/** A step has failed. The message is a whole sentence for the user. */
export class StepError extends Error {
  /** Likely causes, which are shown below the failed step. */
  readonly causes: readonly string[]
  readonly failure: ToolFailure

  constructor(message: string, causes: readonly string[] = [], failure: ToolFailure = {}) {
    super(message)
    this.causes = causes
    this.failure = failure
  }
}

export const noHost = (): StepError =>
  new StepError('Add the test host in Integrations → Docker (remote host) first.', [], {
    way: inIntegrations('docker'),
  })

/** The user has stopped it, or the application ends. */
export class Canceled extends Error {}

export function throwIfCanceled(signal: AbortSignal): void {
  if (signal.aborted) throw new Canceled()
}
