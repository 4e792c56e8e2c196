// Reads the plan that the agent has written. It takes what it can and leaves out the rest: agents don't keep to the letter
// of what they are asked.

import { effortOf, idOf, isObject, oneLine, parseJson, slug, uniqueId } from '../../common/text'
import { cleanFields, LONGEST, listOf, textOf, weeksOf } from './fields'
import type { Assumption, BasePlan, PlanPhase, ScopeFeature, StageEstimate } from './records'

const MAX_PHASES = 8
const MAX_ASSUMPTIONS = 8
const MAX_STAGE = 50
const MAX_STAGE_HOURS = 2500
const LABEL = /^(?:phase|fase)\s*\d+\s*[·:.\-–—]\s*/i

/** Null: this is no plan. `begun`: how many phases are built, or being built. They don't count. */
export function parsePlan(text: string, scope: readonly ScopeFeature[], begun = 0): BasePlan | null {
  const file = parseJson(text)
  if (!isObject(file) || !Array.isArray(file.phases)) return null
  const { place, extra } = featurePlacer(scope)
  const phases = file.phases.slice(0, begun + MAX_PHASES).flatMap((raw): Omit<PlanPhase, 'number'>[] => {
    if (!isObject(raw)) return []
    const fields = cleanFields({
      ...raw,
      name: oneLine(raw.name, LONGEST.name).replace(LABEL, ''),
      exitCriteria: raw.exitCriteria ?? raw.exit_criteria ?? raw.exit,
      weeks: weeksOf(raw.weeks) ?? 1,
    })
    return fields
      ? [{ ...fields, features: Array.isArray(raw.features) ? raw.features.flatMap(place) : [] }]
      : []
  })
  if (!phases.length) return null
  return {
    summary: textOf(file.summary, 1200),
    team: textOf(file.team, 120),
    checkpoints: textOf(file.checkpoints, 120),
    stack: listOf(file.stack).map(item => item.slice(0, 40)),
    phases: phases.map((phase, at) => ({ number: at + 1, ...phase })),
    assumptions: parseAssumptions(file.assumptions),
    estimates: parseEstimates(file.estimates),
    extra,
  }
}

/** `place` gives the id of a feature the first time that the plan names it. */
function featurePlacer(scope: readonly ScopeFeature[]) {
  const extra: ScopeFeature[] = []
  const placed = new Set<string>()
  function resolve(raw: unknown): string | null {
    const fields = isObject(raw) ? raw : { id: raw, name: raw }
    const id = oneLine(fields.id, 64)
    const name = oneLine(fields.name, 80)
    if (!id && !name) return null
    if (scope.length) return (featureCalled(scope, id) ?? featureCalled(scope, name))?.id ?? null
    const own = id || name
    const short = slug(own, '', LONGEST.id)
    const before = extra.find(feature => (short ? feature.id === short : feature.name === own))
    if (before) return before.id
    const feature: ScopeFeature = {
      id: uniqueId(idOf(own), new Set(extra.map(({ id }) => id))),
      name: name || id,
      description: textOf(fields.description, 300),
      priority: null,
      effort: effortOf(fields.effort),
    }
    extra.push(feature)
    return feature.id
  }
  const place = (raw: unknown): string[] => {
    const named = resolve(raw)
    const id = named && placed.has(named) ? openChangeOf(named, scope, placed) : named
    if (!id) return []
    placed.add(id)
    return [id]
  }
  return { place, extra }
}

/** A built feature that reads otherwise now, and stands in a later phase as well, is meant as it reads now. */
export const openChangeOf = (
  id: string,
  scope: readonly ScopeFeature[],
  placed: ReadonlySet<string>,
): string | undefined =>
  scope.find(
    feature => feature.changes?.id === id && feature.changes.before !== null && !placed.has(feature.id),
  )?.id

/** Names without a Latin letter have no slug to be known by. */
function featureCalled(scope: readonly ScopeFeature[], text: string): ScopeFeature | undefined {
  const short = slug(text, '', LONGEST.id)
  return (
    scope.find(({ id, name }) => text === id || text === name) ??
    scope.find(({ id, name }) => short && (short === id || short === slug(name, '', LONGEST.id)))
  )
}

function parseAssumptions(raw: unknown): Assumption[] {
  const taken = new Set<string>()
  const items = Array.isArray(raw) ? raw.slice(0, MAX_ASSUMPTIONS) : []
  return items.flatMap(item => {
    const fields: Record<string, unknown> = isObject(item) ? item : { text: item }
    const text = textOf(fields.text)
    if (!text) return []
    const id = uniqueId(idOf(oneLine(fields.id, LONGEST.id) || text), taken)
    taken.add(id)
    return [{ id, text }]
  })
}

/** The first of each stage counts. */
function parseEstimates(raw: unknown): StageEstimate[] {
  const estimates = new Map<number, StageEstimate>()
  for (const item of Array.isArray(raw) ? raw.filter(isObject) : []) {
    const stageNumber = Number(item.stage ?? item.stageNumber)
    const hours = Number(item.hours)
    const isStage = Number.isInteger(stageNumber) && stageNumber >= 1 && stageNumber <= MAX_STAGE
    if (!isStage || !Number.isFinite(hours) || hours <= 0 || estimates.has(stageNumber)) continue
    estimates.set(stageNumber, {
      stageNumber,
      hours: Math.min(MAX_STAGE_HOURS, Math.round(2 * hours) / 2),
      basis: textOf(item.basis, 160),
    })
  }
  return [...estimates.values()].sort((one, other) => one.stageNumber - other.stageNumber)
}
