// Reads the phases out of the build plan's file in the repository. People may have changed it by hand, so whatever can't be
// read is left out.

import { fieldsOf, listOf, textOf } from '../../../../common/json'
import type { PlannedPhase as SentPhase } from '../../../session'
import { idOf, parseJson } from '../../common/text'
import { phasesToBuild } from '../plan/curate'
import type { PhaseFeature } from './records'

export interface PlannedPhase
  extends Pick<SentPhase, 'number' | 'name' | 'weeks' | 'exitCriteria' | 'risks'> {
  goal: string | null
  features: PhaseFeature[]
}

/**
 * `text` is what the file says; null when there is none. Then, or when it can't be read, there are no phases. Phases without
 * features are left out, unless none has any.
 */
export function plannedPhases(text: string | null): PlannedPhase[] {
  const plan = text === null ? null : parseJson(text)
  return phasesToBuild(listOf(fieldsOf(plan).phases).flatMap(phaseIn))
}

/** The phase, or nothing when it lacks its number or name. */
function phaseIn(value: unknown): PlannedPhase[] {
  const fields = fieldsOf(value)
  const { name, goal, features, exitCriteria, risks, weeks } = fields
  const number = Number(fields.number)
  if (!Number.isInteger(number) || typeof name !== 'string') return []
  return [
    {
      number,
      name,
      goal: textOf(goal),
      features: listOf(features).flatMap(featureIn),
      exitCriteria: listOf(exitCriteria).filter(isText),
      risks: listOf(risks).filter(isText),
      weeks: typeof weeks === 'number' ? weeks : null,
    },
  ]
}

/** A feature may be a record, or its name alone. */
function featureIn(value: unknown): PhaseFeature[] {
  const feature = typeof value === 'string' ? { name: value } : fieldsOf(value)
  const name = textOf(feature.name) || textOf(feature.id)
  if (!name) return []
  const id = textOf(feature.id) || idOf(name)
  const changes = textOf(feature.changes)
  return [{ id, name, description: null, effort: textOf(feature.effort), ...(changes && { changes }) }]
}

const isText = (value: unknown): value is string => typeof value === 'string'
