// The build plan as its file in the repository tells it. People may have changed it by hand, so it is read leniently.

import { fieldsOf, listOf, textOf } from '../../../agents'
import type { PlannedPhase as SentPhase } from '../../../session'
import { parseJson, slug } from '../../common/text'
import type { PhaseFeature } from './records'

export const PLAN_JSON = '.vask/specs/build-plan.json'

const LONGEST_ID = 48

export const featureId = (name: string): string => slug(name, LONGEST_ID, 'feature')

export interface PlannedPhase
  extends Pick<SentPhase, 'number' | 'name' | 'weeks' | 'exitCriteria' | 'risks'> {
  goal: string | null
  features: PhaseFeature[]
}

/** Without a file, or in one that nobody can read, there are none. */
export function plannedPhases(text: string | null): PlannedPhase[] {
  const plan = text === null ? null : parseJson(text)
  return listOf(fieldsOf(plan).phases)
    .map(fieldsOf)
    .flatMap(({ number: given, name, goal, features, exitCriteria, risks, weeks }) => {
      const number = Number(given)
      if (!Number.isInteger(number) || typeof name !== 'string') return []
      return {
        number,
        name,
        goal: textOf(goal),
        features: listOf(features).flatMap(featureOf),
        exitCriteria: listOf(exitCriteria).filter(isText),
        risks: listOf(risks).filter(isText),
        weeks: typeof weeks === 'number' ? weeks : null,
      }
    })
}

function featureOf(value: unknown): PhaseFeature[] {
  const feature = typeof value === 'string' ? { name: value } : fieldsOf(value)
  const name = textOf(feature.name) || textOf(feature.id)
  if (!name) return []
  const id = textOf(feature.id) || featureId(name)
  return [{ id, name, description: null, effort: textOf(feature.effort) }]
}

const isText = (value: unknown): value is string => typeof value === 'string'
