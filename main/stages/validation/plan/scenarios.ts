// The planned scenarios, as the run and the screen count them.

import type { ScenarioResult, ValidationPlan } from '../records'

/** Keys of those that need somebody who is signed in. Where nobody can sign in, there are none. */
export const userScenarios = ({ signIn, scenarios }: ValidationPlan): string[] =>
  signIn ? scenarios.filter(({ as }) => as === 'user').map(({ key }) => key) : []

/** Before anything has run. */
export const queued = ({ scenarios }: ValidationPlan): ScenarioResult[] =>
  scenarios.map(({ key, feature, name, steps, since }) => ({
    key,
    feature,
    name,
    steps,
    id: null,
    status: 'queued',
    passedOnRetry: false,
    ...(since && { since }),
    durationMs: null,
    error: null,
    screenshot: null,
    trace: null,
  }))
