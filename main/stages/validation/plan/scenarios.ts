// Two views of a plan's scenarios: those that need a signed-in user, and the results before anything has run.

import type { ScenarioResult, ValidationPlan } from '../records'

/** Keys of the scenarios that need a signed-in user. If the product has no sign-in, there are none. */
export const userScenarios = ({ signIn, scenarios }: ValidationPlan): string[] =>
  signIn ? scenarios.filter(({ as }) => as === 'user').map(({ key }) => key) : []

/** The results as they are before the first scenario is walked. */
export const queuedResults = ({ scenarios }: ValidationPlan): ScenarioResult[] =>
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
