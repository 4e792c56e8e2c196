// Before anything is built, the pipeline service has the phases that were approved.

import { fieldsOf, listOf, textOf } from '../../../../common/json'
import { stageCalled, stageOfKind } from '../../../../common/stage-kinds'
import { readBaseFile } from '../../../git'
import { createPhases, replacePhases } from '../../../session'
import type { Drive } from '../../common/drive'
import { targetOf } from '../../common/record'
import { idOf, parseJson } from '../../common/text'
import { bringCheckout } from '../../common/turn'
import { PLAN_FILE } from '../plan/plan-file'
import { rebuild } from './fold'
import type { Stage06Memory } from './memory'
import { type PlannedPhase, plannedPhases } from './plan-file'
import type { PhaseFeature, PhaseRow } from './records'
import { refreshPhases, store } from './store'
import { unplannedIteration, unplannedMessage } from './unplanned'

const SCREENS_JSON = '.vask/design/screens.json'
const LONGEST_PREMISE = 300

/**
 * Sends the build plan's phases to the service when it has none, or others: the plan's approval may not have got that far. Once
 * something is built, the phases stay as they are.
 */
export async function ensurePhases(record: Stage06Memory, drive: Drive): Promise<void> {
  await refreshPhases(record)
  if (record.phases.some(({ api, startedAt }) => api.status !== 'pending' || startedAt)) return

  const unplanned = unplannedIteration(record)
  if (unplanned) throw new Error(unplannedMessage(unplanned))
  drive.say('Reading the build plan…')
  await bringCheckout(store, record, drive)
  // The build plan's own stage may have sent them just now.
  await refreshPhases(record)

  const { phases, project } = record
  const planned = plannedPhases(await readBaseFile(targetOf(record), PLAN_FILE))
  if (phases.length && (!planned.length || isAsPlanned(phases, planned))) return
  if (!planned.length && !stageOfKind(project.stages, 'phase_breakdown')) {
    planned.push(await singlePhase(record))
  }
  if (!planned.length) {
    throw new Error(
      `The project has no build phases. Approve Build-plan.md in ${stageCalled(project.stages, 'phase_breakdown')} again.`,
    )
  }

  const send = phases.length ? replacePhases : createPhases
  const sent = await send(project.id, {
    phases: planned.map(({ number, name, weeks, features, exitCriteria, risks }) => ({
      number,
      name,
      weeks,
      features: features.map(feature => feature.name),
      exitCriteria,
      risks,
    })),
  })
  if (!sent.ok) throw new Error(`Couldn’t create the build phases: ${sent.error.message}`)
  rebuild(record, [...sent.data, ...(record.fixes ? [record.fixes] : [])], planned)
  store.emit(record)
}

/** Whether the phases are called and contain what the plan says. Goals, criteria and risks may differ. */
function isAsPlanned(phases: readonly PhaseRow[], planned: readonly PlannedPhase[]): boolean {
  const inService = phases.map(({ api: { number, name, features, formerNames } }) => [
    number,
    name,
    features.map(feature => formerNames?.[feature] ?? feature),
  ])
  const inPlan = planned.map(({ number, name, features }) => [
    number,
    name,
    features.map(feature => feature.name),
  ])
  return JSON.stringify(inService) === JSON.stringify(inPlan)
}

/** The only phase of a pipeline that has no build plan: it builds every screen of the design, or else the whole product. */
async function singlePhase(record: Stage06Memory): Promise<PlannedPhase> {
  const { name, premise } = record.project
  const text = await readBaseFile(targetOf(record), SCREENS_JSON)
  const screens = listOf(fieldsOf(text && parseJson(text)).screens).flatMap(screenFeature)
  const wholeProduct = {
    id: idOf(name),
    name,
    description: premise.trim().slice(0, LONGEST_PREMISE) || null,
    effort: null,
  }
  const doneWhen = screens.length
    ? `Every screen or section in ${SCREENS_JSON} (${screens.length}) is built as designed and works.`
    : 'What the SPEC describes is built and works.'
  return {
    number: 1,
    name: 'Build',
    goal: 'Build everything the SPEC and the approved design describe, in one pull request.',
    features: screens.length ? screens : [wholeProduct],
    exitCriteria: [doneWhen, 'Lint, typecheck and the tests pass.'],
    risks: [],
    weeks: null,
  }
}

/** A screen as a feature that is to be built, or nothing when it has no name. */
function screenFeature(value: unknown): PhaseFeature[] {
  const screen = fieldsOf(value)
  const name = textOf(screen.name)?.trim()
  if (!name) return []
  const id = idOf(textOf(screen.id) || name)
  return [{ id, name, description: textOf(screen.purpose) || null, effort: null }]
}
