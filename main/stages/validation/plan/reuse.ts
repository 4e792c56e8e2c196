// Decides whether the plan of an earlier run is used again. It is, as long as the features document hasn't changed.

import { createHash } from 'node:crypto'
import { isObject } from '../../common/text'
import type { Stage09Event } from '../records'
import { stepsOf } from './steps'

type PlanEvent = Extract<Stage09Event, { type: 'plan' }>

export interface PriorPlan {
  /** The number of the run that has logged it. */
  run: number
  /** Earlier versions of the application didn't log the document's hash. */
  event: Omit<PlanEvent, 'productHash'> & Partial<Pick<PlanEvent, 'productHash'>>
}

interface FeaturesText {
  /** "PRODUCT.md v3" */
  label: string
  hash: string
}

interface ReuseDecision {
  reuse: boolean
  /** A line for the run's log that tells why. */
  line: string | null
}

/** A digest of the features document. Line ends and spaces around the text don't change it. */
export const productHash = (text: string): string =>
  createHash('sha256').update(text.replaceAll('\r\n', '\n').trim()).digest('hex')

const VERSION = / v\d+$/

export function decideReuse(prior: PriorPlan | null, current: FeaturesText, replan: boolean): ReuseDecision {
  if (!prior) return { reuse: false, line: null }
  const { run, event } = prior
  // `madeIn` is the run that has made the plan. Later runs may have taken it over from there.
  const { plan, product, productHash: hash, reusedFrom: madeIn = run } = event
  const document = current.label.replace(VERSION, '')
  const replanBecause = (line: string) => ({ reuse: false, line })

  if (replan) {
    return replanBecause(`Re-plan asked: a new plan from ${current.label} (run #${madeIn}’s isn’t reused).`)
  }
  // `product` is the label of the document that the plan was made from, as "PRODUCT.md v3".
  if (!hash && !VERSION.test(product)) {
    return replanBecause(
      `Run #${run}’s plan doesn’t record which ${document} it read: planning again (from now on, runs compare it).`,
    )
  }

  const hasChanged = hash ? hash !== current.hash : product !== current.label
  if (hasChanged) {
    const labels = product && product !== current.label ? ` (${product} → ${current.label})` : ''
    return replanBecause(`${document} changed since run #${run}${labels}: planning again.`)
  }

  if (!isUsable(plan)) {
    return replanBecause(`Run #${madeIn}’s plan has steps this version doesn’t run: planning again.`)
  }

  const counts = `${plan.scenarios.length} scenarios, ${plan.requirements.length} requirements`
  const line = `${current.label} didn’t change since run #${run}: reusing the plan from run #${madeIn} (${counts}). Re-plan makes a new one.`
  return { reuse: true, line }
}

const KEY = /^S-\d+$/

/** What stands in a log in the place of a secret: "[redacted api_key]" */
const HIDDEN = /\[redacted [^\]\n]+\]/

/** Whether secrets were hidden in something that was logged: then it isn't what it was, and a browser can't use it. */
export const isHidden = (logged: unknown): boolean => HIDDEN.test(JSON.stringify(logged))

/** Whether the browser can walk a scenario out of a log. It may have any form: other versions and other people write logs, too. */
export const canWalk = (scenario: unknown): boolean =>
  isObject(scenario) &&
  [scenario.key, scenario.name, scenario.feature].every(text => typeof text === 'string') &&
  KEY.test(String(scenario.key)) &&
  !isHidden(scenario) &&
  typeof stepsOf(scenario.steps) !== 'string'

function isUsable(plan: unknown): boolean {
  if (!isObject(plan) || !Array.isArray(plan.scenarios) || !Array.isArray(plan.requirements)) return false
  const canJudge = (requirement: unknown) =>
    isObject(requirement) &&
    Boolean(requirement.id && requirement.text) &&
    Array.isArray(requirement.scenarioIds)
  const { scenarios, requirements } = plan
  return [
    scenarios.length > 0 && scenarios.every(canWalk),
    new Set(scenarios.map(({ key }) => key)).size === scenarios.length,
    requirements.length > 0 && requirements.every(canJudge),
  ].every(Boolean)
}
