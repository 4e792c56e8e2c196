// Sends the plan to the pipeline service: its phases, which the next stage builds, and the hours that people would need.

import { isDeepStrictEqual } from 'node:util'
import { plural } from '../../../../common/amounts'
import { messageOf } from '../../../core/result'
import { putEstimates } from '../../../pipeline'
import { createPhases, listPhases, type PlannedPhase, replacePhases } from '../../../session'
import type { Phase, Run } from '../../../session/records'
import { line } from '../../common/log'
import { begunOf, problemsWithBegun } from './begun'
import { nameOf, phasesToBuild } from './curate'
import { featuresOf, planOf, type Stage05Memory } from './memory'
import type { BegunPhase, CuratedPlan } from './records'

interface SentPhases {
  /** How many phases the service has now. 0: they couldn't be sent. */
  created: number
  /** Why they couldn't be sent, or that they have replaced others. */
  note: string | null
}

/**
 * Sends the phases and the estimates. Answers whether the service has the phases, and lines for the log that tell how it went.
 * It never throws.
 */
export async function handOnPlan(
  record: Stage05Memory,
  run: Run,
): Promise<{ taken: boolean; lines: ReturnType<typeof line.event>[] }> {
  const plan = planOf(record)
  if (!plan) return { taken: false, lines: [] }
  const { created, note } = await sendPhases(record, plan)
  const problem = created > 0 ? await sendEstimates(record, run, plan) : null
  const lines = [line.event({ type: 'phases', created, note })]
  if (problem) lines.push(line.tool(`Couldn’t send the man-hour estimate to Diviz Uzaduza: ${problem}`))
  return { taken: created > 0, lines }
}

async function sendPhases(record: Stage05Memory, plan: CuratedPlan): Promise<SentPhases> {
  const failed = (what: string, { message }: { message: string }) => ({
    created: 0,
    note: `Couldn’t ${what} phases: ${message}`,
  })
  const listed = await listPhases(record.project.id)
  if (!listed.ok) return failed('read the project’s', listed.error)

  // Phases of another kind mend what later stages have found, and don't come from the plan.
  const oldPhases = listed.data.filter(({ kind }) => kind === null)
  const features = featuresOf(record)
  const phases = phasesToBuild(plan.phases).map(
    ({ number, name, weeks, features: ids, exitCriteria, risks }) => ({
      number,
      name,
      weeks,
      features: ids.map(id => nameOf(id, features)),
      exitCriteria,
      risks,
    }),
  )
  /** The names of built features that work of the phase is about, by the names of that work. */
  const changedBy = (phase: PlannedPhase, { isDropped }: { isDropped: boolean }) =>
    Object.fromEntries(
      features.flatMap(({ name, changes }) =>
        changes && changes.dropped === isDropped && phase.features.includes(name)
          ? [[name, changes.name] as const]
          : [],
      ),
    )
  const sentPhases = phases.map((phase): PlannedPhase => {
    const changes = changedBy(phase, { isDropped: false })
    const takesOut = changedBy(phase, { isDropped: true })
    // A team's server may be updated after this application. Until then it refuses these fields, which most plans don't need.
    return {
      ...phase,
      ...(Object.keys(changes).length && { changes }),
      ...(Object.keys(takesOut).length && { takesOut }),
    }
  })

  // The service may have these phases already, when the application has ended before it could log that. Sent again, they would be
  // new ones, and lose their tasks. When all of them are built, they are sent all the same: the service has to hear that there is
  // nothing more to build.
  const areAllBuilt = oldPhases.every(({ status }) => status === 'merged')
  if (!areAllBuilt && isDeepStrictEqual(phasesToBuild(oldPhases).map(asPlanned), phases)) {
    return { created: phases.length, note: null }
  }

  if (!oldPhases.length) {
    const created = await createPhases(record.project.id, { phases: sentPhases })
    return created.ok ? { created: created.data.length, note: null } : failed('create the', created.error)
  }
  const replaced = await replacePhases(record.project.id, { phases: sentPhases })
  if (!replaced.ok) return failed('replace the', replaced.error)
  const note = `Replaced the ${plural(oldPhases.length, 'phase')} from the earlier approval.`
  return { created: replaced.data.length, note }
}

// ── What is built already ────────────────────────────────────────────────────────────────────────────────────────

/** The phases that are built, or being built. Throws when the service can't be asked. */
export async function begunPhases(projectId: string): Promise<BegunPhase[]> {
  const listed = await listPhases(projectId)
  if (!listed.ok) throw new Error(`Couldn’t read which phases are built already: ${listed.error.message}`)
  return begunOf(listed.data)
}

/** Why the plan can't be approved as it is: it changes phases that are begun meanwhile. Empty: it can. */
export async function whyNotApprovable(record: Stage05Memory): Promise<string[]> {
  try {
    record.begun = await begunPhases(record.project.id)
  } catch (error) {
    return [messageOf(error)]
  }
  const plan = planOf(record)
  return plan ? problemsWithBegun(plan, record.begun, featuresOf(record)) : []
}

/** What the service was sent of the phase. */
const asPlanned = ({ number, name, weeks, features, exitCriteria, risks }: Phase): PlannedPhase => ({
  number,
  name,
  weeks,
  features,
  exitCriteria,
  risks,
})

/** Answers why the service refuses them. Null: it has them, or is too old to take any. */
async function sendEstimates({ project, stage, buildPlan }: Stage05Memory, run: Run, plan: CuratedPlan) {
  const stages = new Set(project.stages.map(({ number }) => number))
  const sent = await putEstimates(project.id, {
    source: {
      stageNumber: stage.number,
      runId: run.id,
      artifactId: buildPlan?.id ?? null,
      artifactVersion: buildPlan?.currentVersion ?? null,
    },
    stages: (plan.estimates ?? []).filter(({ stageNumber }) => stages.has(stageNumber)),
  })
  return sent?.ok === false ? sent.error.message : null
}
