// Adds the scenarios of earlier releases to a plan: what is live must go on working, so they are walked again with each new
// release.

import { pad2 } from '../../../../common/texts'
import type { PlannedScenario, ValidationPlan } from '../records'
import { canWalk } from './reuse'

/** The approved validation of an earlier release. */
export interface Released {
  iteration: number
  plan: ValidationPlan
  /** Keys of the scenarios that passed. */
  passed: ReadonlySet<string>
}

/** The plan without the scenarios of earlier releases. */
export const ownPlan = (plan: ValidationPlan): ValidationPlan => ({
  ...plan,
  scenarios: plan.scenarios.filter(({ since }) => !since),
})

/**
 * Adds the scenarios that earlier releases have passed. `releases` begins with the newest. When several have the same scenario,
 * the newest decides: if it has failed there and was released all the same, it was given up. `lost` names those that can't be
 * walked any more.
 */
export function withLive(
  ownPart: ValidationPlan,
  releases: readonly Released[],
): { plan: ValidationPlan; lost: string[] } {
  const signIn = ownPart.signIn ?? releases.find(({ plan }) => plan.signIn)?.plan.signIn
  const knownIdentities = new Set(
    ownPart.scenarios.map(scenario => identityOf(scenario, walkerOf(scenario, signIn))),
  )
  const live: PlannedScenario[] = []
  const lost: string[] = []
  for (const { iteration, plan, passed } of releases) {
    for (const scenario of plan.scenarios) {
      const as = walkerOf(scenario, plan.signIn)
      const identity = identityOf(scenario, as)
      if (knownIdentities.has(identity)) continue
      knownIdentities.add(identity)
      if (!passed.has(scenario.key)) continue
      if (canWalk(scenario)) live.push({ ...scenario, as, since: scenario.since ?? iteration })
      else lost.push(scenario.name)
    }
  }
  const locale = ownPart.locale ?? localeOf(releases)

  // Their keys go on behind the plan's own: after "S-07" comes "S-08".
  const lastNumber = Math.max(0, ...ownPart.scenarios.map(({ key }) => Number(key.slice(2))))
  const scenarios = [
    ...ownPart.scenarios,
    ...live.map((scenario, index) => ({ ...scenario, key: `S-${pad2(lastNumber + 1 + index)}` })),
  ]
  return { plan: { ...ownPart, ...(locale && { locale }), ...(signIn && { signIn }), scenarios }, lost }
}

/** The language of the newest release's plan. A new plan has to use it too, since all scenarios are walked in one language. */
export const localeOf = (releases: readonly Released[]): string | undefined =>
  releases.find(({ plan }) => plan.locale)?.plan.locale

type Walker = NonNullable<PlannedScenario['as']>

/** Who walks the scenario. If the product has no sign-in, that is a visitor, whatever the plan says. */
const walkerOf = ({ as }: PlannedScenario, signIn: ValidationPlan['signIn']): Walker =>
  signIn && as === 'user' ? 'user' : 'visitor'

/** Two scenarios are the same when the same walker takes the same steps. */
const identityOf = ({ steps }: PlannedScenario, walker: Walker): string => JSON.stringify([walker, steps])
