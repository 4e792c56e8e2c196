// What is live must go on working: the scenarios that earlier releases have passed are walked again with each new one.

import { pad2 } from '../../../../common/texts'
import type { PlannedScenario, ValidationPlan } from '../records'
import { canWalk } from './reuse'

/** What the approved validation of a release has walked. */
export interface Released {
  iteration: number
  plan: ValidationPlan
  /** Keys of the scenarios. */
  passed: ReadonlySet<string>
}

/** Without those of earlier releases. */
export const ownPlan = (plan: ValidationPlan): ValidationPlan => ({
  ...plan,
  scenarios: plan.scenarios.filter(({ since }) => !since),
})

/**
 * `releases`: the newest first, and the first of them that knows a scenario decides. Whoever has released a product in which it
 * fails has given it up.
 */
export function withLive(
  own: ValidationPlan,
  releases: readonly Released[],
): { plan: ValidationPlan; lost: string[] } {
  const signIn = own.signIn ?? releases.find(({ plan }) => plan.signIn)?.plan.signIn
  const known = new Set(own.scenarios.map(scenario => identityOf(scenario, walkerOf(scenario, signIn))))
  const live: PlannedScenario[] = []
  const lost: string[] = []
  for (const { iteration, plan, passed } of releases) {
    for (const scenario of plan.scenarios) {
      const as = walkerOf(scenario, plan.signIn)
      const identity = identityOf(scenario, as)
      if (known.has(identity)) continue
      known.add(identity)
      if (!passed.has(scenario.key)) continue
      if (canWalk(scenario)) live.push({ ...scenario, as, since: scenario.since ?? iteration })
      else lost.push(scenario.name)
    }
  }
  const locale = own.locale ?? localeOf(releases)
  const last = Math.max(0, ...own.scenarios.map(({ key }) => Number(key.slice(2))))
  const scenarios = [
    ...own.scenarios,
    ...live.map((scenario, at) => ({ ...scenario, key: `S-${pad2(last + 1 + at)}` })),
  ]
  return { plan: { ...own, ...(locale && { locale }), ...(signIn && { signIn }), scenarios }, lost }
}

/** All scenarios are walked in one language. */
export const localeOf = (releases: readonly Released[]): string | undefined =>
  releases.find(({ plan }) => plan.locale)?.plan.locale

type Walker = NonNullable<PlannedScenario['as']>

/** Where nobody can sign in, all are visitors, whatever the plan says. */
const walkerOf = ({ as }: PlannedScenario, signIn: ValidationPlan['signIn']): Walker =>
  signIn && as === 'user' ? 'user' : 'visitor'

const identityOf = ({ steps }: PlannedScenario, as: Walker): string => JSON.stringify([as, steps])
