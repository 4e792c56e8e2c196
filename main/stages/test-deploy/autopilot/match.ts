// Failures whose cause is known, and what helps.

import type { DeployRoute, DeployStepKey } from '../../../deploy/records'
import type { SetupInput } from '../records'

export interface Failure {
  step: DeployStepKey
  route: DeployRoute
  error: string
  causes: readonly string[]
  /** Of the step's log. */
  lines: readonly string[]
  /** What the container has printed. */
  logs: string
  containerPort: number | null
  proxied: boolean
  envKeys: readonly string[]
}

export type Remedy =
  | { kind: 'ask'; what: string }
  | { kind: 'rerun' }
  | { kind: 'tls' }
  | { kind: 'localhost'; ports: number[] }
  | { kind: 'variables'; values: Record<string, string>; ask: string[] }
  | { kind: 'setup'; patch: SetupInput }

export interface KnownFailure {
  rule: string
  title: string
  cause: string
  action: Remedy
  restartFrom: DeployStepKey
}

export function match(_failure: Failure): KnownFailure | null {
  throw new Error('This isn’t built yet.')
}
