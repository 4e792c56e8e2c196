// Whatever agents plan and say and whatever people ignore: a requirement is verified only by what the browser has seen.

import { expect, test } from 'vitest'
import { parsePlan } from '../plan/parse'
import { queuedResults } from '../plan/scenarios'
import type { ScenarioResult, Waivers } from '../records'
import { gateReasons } from './gate'
import { verify } from './verify'
import { requirementProblem, requirementWaiver, scenarioProblem, scenarioWaiver } from './waivers'

const ROUNDS = 3000

/** The same numbers each time, so that a failure can be looked at. */
function dice(seed: number) {
  // The 1 is added because a state of 0 would stay 0 through every multiplication. Products stay
  // below 2^53, so the arithmetic is exact. With seed 0 the first state is 48271, and 48271 % 6 is
  // 1, so the first `some(5, …)` makes one scenario.
  let state = seed + 1
  const below = (count: number) => {
    state = (state * 48_271) % 2_147_483_647
    return state % count
  }
  const one = <T>(of: readonly T[]): T => of[below(of.length)]!
  // Makes from 0 up to and including `most` items, so empty lists are tried as well.
  const some = <T>(most: number, make: () => T): T[] => Array.from({ length: below(most + 1) }, make)
  return { one, some }
}

const FEATURES = [{ name: 'Tickets' }, { name: 'Seats' }, { name: 'Refunds' }]
const IDS = ['S-01', 'S-02', 'S-03', 'S-04', 'x']
/**
 * `JSON.stringify` leaves out a key whose value is undefined, so such a requirement or check
 * arrives without an id.
 */
const NEEDS = ['R-01', 'R-02', 'R-03', undefined]
const STEPS = [
  { action: 'goto', path: '/' },
  { action: 'goto', path: '//evil.example' },
  { action: 'expect_text', text: 'Tickets' },
  { action: 'expect_status', status: 200 },
  { action: 'click', text: 'Buy' },
  { action: 'fill', text: 'card' },
  { action: 'screenshot' },
]
/**
 * The test's own measure of proof, kept apart from `verify`: the scenario didn't fail and at least
 * one step expects something. A flaky one counts; one that only opens pages and takes screenshots
 * doesn't.
 */
const isProof = ({ status, steps }: ScenarioResult) =>
  status !== 'failed' && steps.some(({ action }) => action.startsWith('expect'))

test('nothing else verifies a requirement, and nothing else opens the gate', () => {
  // Counts how often the checks below were really reached. Without it, the test would also pass if
  // no requirement were ever verified or no gate ever opened.
  const seen = { verified: 0, open: 0 }
  for (let seed = 0; seed < ROUNDS; seed++) {
    const { one, some } = dice(seed)
    const planned = {
      scenarios: some(5, () => ({
        id: one(IDS),
        feature: one(FEATURES).name,
        name: one(['Opens', 'Pays']),
        steps: [STEPS[0], ...some(3, () => one(STEPS))],
      })),
      requirements: some(4, () => ({
        id: one(NEEDS),
        text: 'It works',
        scenarioIds: some(3, () => one(IDS)),
      })),
    }
    const context = { document: 'PRODUCT.md', features: FEATURES }
    let plan: ReturnType<typeof parsePlan>['plan']
    try {
      plan = parsePlan(JSON.stringify(planned), context).plan
    } catch {
      // Many random plans may be refused. Nothing can be verified from those, so only accepted
      // plans go on.
      continue
    }
    const scenarios = queuedResults(plan).map((scenario): ScenarioResult => {
      const status = one(['passed', 'passed', 'passed', 'flaky', 'failed'] as const)
      return {
        ...scenario,
        status,
        error: status === 'passed' ? null : one(['Not found', 'It answered 500']),
      }
    })
    // Stands for an agent that claims too much: unknown or absent ids, the string 'true' in place
    // of the boolean, and evidence from scenarios that belong to other requirements.
    const requirementChecks = some(5, () => ({
      requirementId: one(NEEDS),
      verified: one([true, false, 'true']),
      evidence: some(3, () => one(IDS)),
    }))
    const mode = one(['balanced', 'strict'] as const)
    const { requirements } = verify(JSON.stringify({ requirementChecks }), plan, scenarios, mode)

    const proofs = new Set(scenarios.filter(isProof).map(({ key }) => key))
    for (const { id, verified, evidence } of requirements) {
      if (!verified) continue
      seen.verified++
      const { scenarioIds } = plan.requirements.find(each => each.id === id)!
      // Evidence may come only from the scenarios that the plan names for this requirement. The
      // length check that follows is needed because an empty list would pass both filters.
      expect(
        evidence.filter(key => !scenarioIds.includes(key)),
        `${seed}`,
      ).toEqual([])
      expect(evidence.length, `${seed}`).toBeGreaterThan(0)
      expect(
        evidence.filter(key => !proofs.has(key)),
        `${seed}`,
      ).toEqual([])
    }
    // An id such as R-01 can be planned or claimed twice, but has to come out once.
    expect(new Set(requirements.map(({ id }) => id)).size).toBe(requirements.length)
    for (const { name } of FEATURES) {
      const keys = scenarios.filter(({ feature }) => feature === name).map(({ key }) => key)
      // A feature can't drop out unnoticed: some requirement has its name as text or names one of
      // its scenarios, even where the random plan left it out.
      const standsFor = ({ text, scenarioIds }: (typeof plan.requirements)[number]) =>
        text === name || scenarioIds.some(key => keys.includes(key))
      expect(plan.requirements.some(standsFor), `${seed} ${name}`).toBe(true)
    }

    // Some of them were given for other failures.
    const waivers: Waivers = { scenarios: {}, requirements: {} }
    const waiver = (name: string, problem: string) => ({ name, problem, note: 'Known', at: '2026-01-01' })
    for (const scenario of scenarios) {
      // About two in three get a waiver. Its name or problem may belong to another failure, and
      // such a waiver must not count unless the words happen to agree.
      if (one([true, true, false])) {
        waivers.scenarios[scenario.key] = waiver(
          one([scenario.name, 'Pays']),
          one([scenarioProblem(scenario), 'Not found']),
        )
      }
    }
    for (const requirement of requirements) {
      if (one([true, true, false])) {
        waivers.requirements[requirement.id] = waiver(
          requirement.text,
          one([requirementProblem(requirement, scenarios), 'S-01: Not found']),
        )
      }
    }
    // Only an open gate is checked. Each failed scenario and each unverified requirement must then
    // have a waiver that fits it.
    if (gateReasons({ waivers, scenarios, requirements }).length) continue
    seen.open++
    for (const scenario of scenarios) {
      expect(scenario.status !== 'failed' || scenarioWaiver(waivers, scenario), `${seed}`).toBeTruthy()
    }
    for (const requirement of requirements) {
      expect(
        requirement.verified || requirementWaiver(waivers, requirement, scenarios),
        `${seed}`,
      ).toBeTruthy()
    }
  }
  // The dice have tried something.
  expect(Math.min(seen.verified, seen.open)).toBeGreaterThan(20)
})
