// The build plan as its file in the repository tells it. People may have changed it by hand, so it is read leniently.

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

/** Without a file, or in one that nobody can read, there are none. */
export function plannedPhases(text: string | null): PlannedPhase[] {
  const plan = text === null ? null : parseJson(text)
  const phases = listOf(fieldsOf(plan).phases)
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
  return phasesToBuild(phases)
}

function featureOf(value: unknown): PhaseFeature[] {
  const feature = typeof value === 'string' ? { name: value } : fieldsOf(value)
  const name = textOf(feature.name) || textOf(feature.id)
  if (!name) return []
  const id = textOf(feature.id) || idOf(name)
  const changes = textOf(feature.changes)
  return [{ id, name, description: null, effort: textOf(feature.effort), ...(changes && { changes }) }]
}

const isText = (value: unknown): value is string => typeof value === 'string'
