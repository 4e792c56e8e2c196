// Hands the plan on to the pipeline service: its phases, which the next stage builds, and the hours that people would need.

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
  /** How many phases the service has now. */
  created: number
  note: string | null
}

/** Never fails: the lines for the log tell how it went. */
export async function handOnPlan(
  record: Stage05Memory,
  run: Run,
): Promise<{ taken: boolean; lines: ReturnType<typeof line.event>[] }> {
  const plan = planOf(record)
  if (!plan) return { taken: false, lines: [] }
  const { created, note } = await sendPhases(record, plan)
  const refused = created > 0 ? await sendEstimates(record, run, plan) : null
  return {
    taken: created > 0,
    lines: [
      line.event({ type: 'phases', created, note }),
      ...(refused ? [line.tool(`Couldn’t send the man-hour estimate to Diviz Uzaduza: ${refused}`)] : []),
    ],
  }
}

async function sendPhases(record: Stage05Memory, plan: CuratedPlan): Promise<SentPhases> {
  const failed = (what: string, { message }: { message: string }) => ({
    created: 0,
    note: `Couldn’t ${what} phases: ${message}`,
  })
  const listed = await listPhases(record.project.id)
  if (!listed.ok) return failed('read the project’s', listed.error)
  const before = listed.data.filter(({ kind }) => kind === null)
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
  // The phases may have arrived before the application could note it. Sent anew, they would be others, and lose their
  // tasks. When all are built, the service has to hear that there is nothing more to build.
  const isBuilt = before.every(({ status }) => status === 'merged')
  if (!isBuilt && isDeepStrictEqual(phasesToBuild(before).map(asPlanned), phases)) {
    return { created: phases.length, note: null }
  }
  const sent = await (before.length ? replacePhases : createPhases)(record.project.id, { phases })
  if (!sent.ok) return failed(before.length ? 'replace the' : 'create the', sent.error)
  const note = before.length
    ? `Replaced the ${plural(before.length, 'phase')} from the earlier approval.`
    : null
  return { created: sent.data.length, note }
}

// ── What is built already ────────────────────────────────────────────────────────────────────────────────────────

/** Throws when they can't be read: that doesn't mean that there are none. */
export async function begunPhases(projectId: string): Promise<BegunPhase[]> {
  const listed = await listPhases(projectId)
  if (!listed.ok) throw new Error(`Couldn’t read which phases are built already: ${listed.error.message}`)
  return begunOf(listed.data)
}

/** Why the plan can't be approved as it is. */
export async function whyNotApprovable(record: Stage05Memory): Promise<string[]> {
  try {
    record.begun = await begunPhases(record.project.id)
  } catch (error) {
    return [messageOf(error)]
  }
  const plan = planOf(record)
  return plan ? problemsWithBegun(plan, record.begun, featuresOf(record)) : []
}

const asPlanned = ({ number, name, weeks, features, exitCriteria, risks }: Phase): PlannedPhase => ({
  number,
  name,
  weeks,
  features,
  exitCriteria,
  risks,
})

/** Gives why the service refuses them. */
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
