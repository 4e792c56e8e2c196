// Reads the plan file that the agent has written. Agents don't keep to the letter of what they are asked, so it takes what it
// can read and leaves out the rest.

import { effortOf, idOf, isObject, oneLine, parseJson, slug, uniqueId } from '../../common/text'
import { cleanFields, LONGEST, listOf, textOf, weeksOf } from './fields'
import type { Assumption, BasePlan, PlanPhase, ScopeFeature, StageEstimate } from './records'

const MAX_PHASES = 8
const MAX_ASSUMPTIONS = 8
const MAX_STAGE = 50
const MAX_STAGE_HOURS = 2500

/** Agents like to repeat the number in a phase's name: "Phase 2: Payments" */
const PHASE_LABEL = /^(?:phase|fase)\s*\d+\s*[·:.\-–—]\s*/i

/** Null: the text is no plan. `begunCount` phases are begun already, and don't count among the most that a plan may have. */
export function parsePlan(text: string, scope: readonly ScopeFeature[], begunCount = 0): BasePlan | null {
  const file = parseJson(text)
  if (!isObject(file) || !Array.isArray(file.phases)) return null
  const { place, extra } = featurePlacer(scope)
  const parsePhase = (raw: unknown): Omit<PlanPhase, 'number'>[] => {
    if (!isObject(raw)) return []
    const fields = cleanFields({
      ...raw,
      name: oneLine(raw.name, LONGEST.name).replace(PHASE_LABEL, ''),
      exitCriteria: raw.exitCriteria ?? raw.exit_criteria ?? raw.exit,
      weeks: weeksOf(raw.weeks) ?? 1,
    })
    if (!fields) return []
    const features = Array.isArray(raw.features) ? raw.features.flatMap(place) : []
    return [{ ...fields, features }]
  }
  const phases = file.phases.slice(0, begunCount + MAX_PHASES).flatMap(parsePhase)
  if (!phases.length) return null
  return {
    summary: textOf(file.summary, 1200),
    team: textOf(file.team, 120),
    checkpoints: textOf(file.checkpoints, 120),
    stack: listOf(file.stack).map(item => item.slice(0, 40)),
    phases: phases.map((phase, index) => ({ number: index + 1, ...phase })),
    assumptions: parseAssumptions(file.assumptions),
    estimates: parseEstimates(file.estimates),
    extra,
  }
}

/**
 * `place` answers the id of a feature that the plan names, in a list that is empty when the feature can't stand there: it is in
 * no scope, or in an earlier phase already. Without a scope, the features that the agent names itself are collected in `extra`.
 */
function featurePlacer(scope: readonly ScopeFeature[]) {
  const extra: ScopeFeature[] = []
  const placedIds = new Set<string>()
  function idOfFeature(raw: unknown): string | null {
    const fields = isObject(raw) ? raw : { id: raw, name: raw }
    const id = oneLine(fields.id, 64)
    const name = oneLine(fields.name, 80)
    if (!id && !name) return null
    if (scope.length) return (featureCalled(scope, id) ?? featureCalled(scope, name))?.id ?? null

    const idOrName = id || name
    const namedSlug = slug(idOrName, '', LONGEST.id)
    const collected = extra.find(feature =>
      namedSlug ? feature.id === namedSlug : feature.name === idOrName,
    )
    if (collected) return collected.id
    const feature: ScopeFeature = {
      id: uniqueId(idOf(idOrName), new Set(extra.map(({ id }) => id))),
      name: name || id,
      description: textOf(fields.description, 300),
      priority: null,
      effort: effortOf(fields.effort),
    }
    extra.push(feature)
    return feature.id
  }
  const place = (raw: unknown): string[] => {
    const namedId = idOfFeature(raw)
    const id = namedId && placedIds.has(namedId) ? openChangeOf(namedId, scope, placedIds) : namedId
    if (!id) return []
    placedIds.add(id)
    return [id]
  }
  return { place, extra }
}

/**
 * The id of the work that changes a built feature, when the feature reads otherwise now. An agent that puts a built feature
 * into a later phase once more means that work.
 */
export const openChangeOf = (
  id: string,
  scope: readonly ScopeFeature[],
  placedIds: ReadonlySet<string>,
): string | undefined =>
  scope.find(
    feature => feature.changes?.id === id && feature.changes.before !== null && !placedIds.has(feature.id),
  )?.id

/** The feature with this id or name, also when it is written a little differently. */
function featureCalled(scope: readonly ScopeFeature[], text: string): ScopeFeature | undefined {
  const exactMatch = scope.find(({ id, name }) => text === id || text === name)
  if (exactMatch) return exactMatch
  const textSlug = slug(text, '', LONGEST.id)
  // A name without a Latin letter has an empty slug, which says nothing.
  if (!textSlug) return undefined
  return scope.find(({ id, name }) => textSlug === id || textSlug === slug(name, '', LONGEST.id))
}

function parseAssumptions(raw: unknown): Assumption[] {
  const takenIds = new Set<string>()
  const items = Array.isArray(raw) ? raw.slice(0, MAX_ASSUMPTIONS) : []
  return items.flatMap(item => {
    const fields: Record<string, unknown> = isObject(item) ? item : { text: item }
    const text = textOf(fields.text)
    if (!text) return []
    const id = uniqueId(idOf(oneLine(fields.id, LONGEST.id) || text), takenIds)
    takenIds.add(id)
    return [{ id, text }]
  })
}

/** Reads the hours of each stage. When a stage has several entries, the first counts. */
function parseEstimates(raw: unknown): StageEstimate[] {
  const estimates = new Map<number, StageEstimate>()
  for (const item of Array.isArray(raw) ? raw.filter(isObject) : []) {
    const stageNumber = Number(item.stage ?? item.stageNumber)
    const hours = Number(item.hours)
    const isStage = Number.isInteger(stageNumber) && stageNumber >= 1 && stageNumber <= MAX_STAGE
    if (!isStage || !Number.isFinite(hours) || hours <= 0 || estimates.has(stageNumber)) continue
    estimates.set(stageNumber, {
      stageNumber,
      // In steps of half an hour.
      hours: Math.min(MAX_STAGE_HOURS, Math.round(2 * hours) / 2),
      basis: textOf(item.basis, 160),
    })
  }
  return [...estimates.values()].sort((one, other) => one.stageNumber - other.stageNumber)
}
