// Whether the plan of an earlier run still holds: it does as long as the features document says the same.

import { createHash } from 'node:crypto'
import { isObject } from '../../common/text'
import type { Stage09Event } from '../records'
import { stepsOf } from './steps'

type PlanEvent = Extract<Stage09Event, { type: 'plan' }>

export interface PriorPlan {
  /** The number of the run that has logged it. */
  run: number
  /** Earlier versions didn't say what they had read. */
  event: Omit<PlanEvent, 'productHash'> & Partial<Pick<PlanEvent, 'productHash'>>
}

interface FeaturesText {
  /** "PRODUCT.md v3" */
  label: string
  hash: string
}

interface Reuse {
  reuse: boolean
  /** For the run's log. */
  line: string | null
}

/** Line ends and what stands around the text don't count. */
export const productHash = (text: string): string =>
  createHash('sha256').update(text.replaceAll('\r\n', '\n').trim()).digest('hex')

const VERSION = / v\d+$/

export function decideReuse(prior: PriorPlan | null, now: FeaturesText, replan: boolean): Reuse {
  if (!prior) return { reuse: false, line: null }
  const { run, event } = prior
  const { plan, product, productHash: hash, reusedFrom: madeIn = run } = event
  const document = now.label.replace(VERSION, '')
  const again = (line: string) => ({ reuse: false, line })
  if (replan) return again(`Re-plan asked: a new plan from ${now.label} (run #${madeIn}’s isn’t reused).`)
  if (!hash && !VERSION.test(product)) {
    return again(
      `Run #${run}’s plan doesn’t record which ${document} it read: planning again (from now on, runs compare it).`,
    )
  }
  if (hash ? hash !== now.hash : product !== now.label) {
    const labels = product && product !== now.label ? ` (${product} → ${now.label})` : ''
    return again(`${document} changed since run #${run}${labels}: planning again.`)
  }
  if (!isUsable(plan)) {
    return again(`Run #${madeIn}’s plan has steps this version doesn’t run: planning again.`)
  }
  const counts = `${plan.scenarios.length} scenarios, ${plan.requirements.length} requirements`
  const line = `${now.label} didn’t change since run #${run}: reusing the plan from run #${madeIn} (${counts}). Re-plan makes a new one.`
  return { reuse: true, line }
}

const KEY = /^S-\d+$/

/** A text that was hidden there is on no page. */
const HIDDEN = /\[redacted [^\]\n]+\]/
export const isHidden = (logged: unknown): boolean => HIDDEN.test(JSON.stringify(logged))

/** The scenario comes out of a log that other versions write too, and everybody who works on the project. */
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
