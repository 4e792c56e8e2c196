// All that the screens and the rest of the application can ask of stage 05.

import { plural } from '../../../../common/amounts'
import { givenText } from '../../../../common/json'
import { LONGEST } from '../../../../common/limits'
import { fail, ok, type Result } from '../../../core/result'
import { commitFiles } from '../../../git'
import { assertToolsReady } from '../../../integrations'
import { firstPendingBefore, ownVersions, type StageDriver } from '../../../pipeline'
import type { Approval, Run } from '../../../session/records'
import { approve, notUpForApproval } from '../../common/approval'
import { type Curation, commitDecisions, recordDecision } from '../../common/decisions'
import { line } from '../../common/log'
import { newestRun, pad2, targetOf, workNow } from '../../common/record'
import { interruptionOf, stoppedBeforeReview } from '../../common/runs'
import { whySentBack } from '../../common/sent-back'
import { newStep, takeStep } from '../../common/steps'
import { refusedNow } from '../../common/work'
import { whyLocked } from './begun'
import { describe } from './curate'
import { driver, handOnIfMissing, planFiles, planSize, savePlan, store, unplannedOf } from './driver'
import { cleanDecision } from './fields'
import {
  DOCUMENT,
  featuresDoc,
  featuresOf,
  isOfNewestFeatures,
  phaseOf,
  planOf,
  type Stage05Memory,
  versionsOf,
} from './memory'
import { handOnPlan, whyNotApprovable } from './phases'
import type { CuratedPlan, PlanDecision, Stage05View } from './records'

type Answer = Promise<Result<Stage05View>>

const NO_PLAN = fail('invalid_state', 'This stage has no plan yet.')

const textOf = (value: unknown) => givenText(value, LONGEST.feedback) || null

// ── Planning ─────────────────────────────────────────────────────────────────────────────────────────────────────

/** Has an agent make a plan. For another one, the user has to say in `feedback` what should change. */
async function generate(projectId: string, feedback?: unknown): Answer {
  const request = textOf(feedback)
  const refusal = (record: Stage05Memory) => refuse(record) ?? requireFeedback(record, request)
  // Checking the tools takes a moment, in which the record may change. So it is asked again whether a plan can be made.
  const ready = await store.change(
    projectId,
    async record => refusal(record) ?? (await assertToolsReady(record.stage)) ?? ok(null),
  )
  if (!ready.ok) return ready
  return store.change(projectId, record => refusal(record) ?? begin(record, request))
}

/** Whether the plan can be made anew without a reason from the user: it is outdated, or from an earlier iteration. */
const canRunAgain = ({ stage }: Stage05Memory) => Boolean(stage.stale || stage.carried)

/** Why no plan can be made now. Null: it can. */
function refuse(record: Stage05Memory): Result<never> | null {
  const phase = phaseOf(record)
  if (phase === 'locked') {
    const pending = firstPendingBefore(record.project.stages, record.stage.number)
    if (pending) return fail('invalid_state', `Approve stage ${pad2(pending.number)} first.`)
    const sources = `${featuresDoc(record)}, SPEC.md or DESIGN.md`
    return fail('invalid_state', `There is no ${sources} to plan from.`)
  }
  return phase === 'approved' && !canRunAgain(record)
    ? fail('invalid_state', 'This stage is already approved.')
    : null
}

/** Where there is a plan already (`record.base`), another one needs a reason. */
const requireFeedback = (record: Stage05Memory, feedback: string | null): Result<never> | null =>
  record.base && !feedback && !canRunAgain(record)
    ? fail('validation_failed', 'Say what should change in the plan.')
    : null

/** Begins the agent's work. Without `isAsked` nobody has clicked for it, so it begins in silence, or not at all. */
function begin(record: Stage05Memory, feedback: string | null, { isAsked = true } = {}): Result<Stage05View> {
  const plan = planOf(record)
  const request = feedback ?? (plan ? 'Regenerate the build plan.' : 'Plan the build phases.')
  const lines = [line.user(request), line.event({ type: 'inputs', feedback, ...versionsOf(record) })]
  const params = {
    feedback,
    ...(plan && {
      placement: plan.phases.map(({ number, features }) => ({ phase: number, features })),
      confirmedAssumptions: confirmedOf(plan),
    }),
  }
  return takeStep(driver, record, newStep(record, lines, params), workOf(record, feedback), { isAsked })
}

/** Ids of the runs that were begun here without anybody asking. */
const begunRuns = new Set<string>()

/**
 * Shows the stage. When an automatic gate has opened, or a later stage has sent the plan back, while nobody was there, the
 * first to look at the stage has the phases planned. Runs of AI teammates begin elsewhere.
 */
const state = (projectId: string, reload = false): Answer =>
  store.use(
    projectId,
    async record => {
      const run = newestRun(record)
      const isWaiting = run?.status === 'queued' && run.trigger === 'auto' && !run.teammateId
      // Nobody has asked for anything here, so no refusal is shown, and `refusedNow` needs no text.
      if (!isWaiting || refuse(record) || record.step || refusedNow(record, '') || begunRuns.has(run.id)) {
        return store.reply(record)
      }
      begunRuns.add(run.id)
      const reason = await whySentBack(record)
      // Somebody may have begun to work meanwhile.
      return refusedNow(record, '') ? store.reply(record) : begin(record, reason, { isAsked: false })
    },
    { reload },
  )

/** What the screen shows of the work at its beginning. */
function workOf(record: Stage05Memory, feedback: string | null) {
  const regenerating = record.base !== null
  return { ...workNow('Starting…'), regenerating, feedback: regenerating ? feedback : null }
}

/** Goes on with work that has failed or was cut off. */
const retry = (projectId: string): Answer =>
  store.change(projectId, record => {
    const feedback = record.newestRequest?.feedback ?? null
    if (record.step) return takeStep(driver, record, record.step, workOf(record, feedback))

    const wasStopped = phaseOf(record) === 'review' && stoppedBeforeReview(record)
    // The plan is there, and only the end of the run is missing: no agent is needed for that.
    if (wasStopped && !record.isPlanDue && isOfNewestFeatures(record)) {
      const step = newStep(record, [], newestRun(record)?.inputs.params)
      return takeStep(driver, record, step, workOf(record, feedback))
    }
    // Without a step, it was another computer whose work was cut off: here, it begins anew.
    const wasCutOff = interruptionOf(record.runs) !== null && phaseOf(record) !== 'approved'
    if (wasStopped || wasCutOff) return begin(record, feedback)
    return fail('invalid_state', 'There is nothing to retry.')
  })

// ── Curating ─────────────────────────────────────────────────────────────────────────────────────────────────────

const curation: Curation<Stage05Memory, PlanDecision> = {
  files: planFiles,
  title: 'Build plan changes:',
  describe: (record, decisions) => decisions.map(decision => describe(decision, featuresOf(record))),
}

/** Makes one edit of the plan. */
async function decide(projectId: string, raw: unknown): Answer {
  const decision = cleanDecision(raw)
  if (!decision) return fail('validation_failed', 'That change couldn’t be read.')
  return store.change(projectId, record => {
    if (phaseOf(record) !== 'review') return fail('invalid_state', 'The plan can’t be changed at this point.')
    const plan = planOf(record)
    if (!newestRun(record) || !plan) return NO_PLAN
    const locked = whyLocked(decision, plan, record.begun, featuresOf(record))
    if (locked) return fail('invalid_state', locked)
    return refuseMissing(record, plan, decision) ?? recordDecision(store, record, decision, curation)
  })
}

/** Refuses an edit of something that the plan doesn't have any more. */
function refuseMissing(
  record: Stage05Memory,
  plan: CuratedPlan,
  decision: PlanDecision,
): Result<never> | null {
  if (decision.kind === 'assumption') {
    const isInPlan = plan.assumptions.some(({ id }) => id === decision.assumptionId)
    return isInPlan ? null : fail('not_found', 'That assumption isn’t in the plan anymore.')
  }
  if (!plan.phases.some(({ number }) => number === decision.phase)) {
    return fail('not_found', 'That phase isn’t in the plan anymore.')
  }
  if (decision.kind === 'move' && !featuresOf(record).some(({ id }) => id === decision.featureId)) {
    return fail('not_found', 'That feature isn’t in scope anymore.')
  }
  return null
}

// ── Approving ────────────────────────────────────────────────────────────────────────────────────────────────────

/** The texts of the plan's assumptions that the user has confirmed. */
const confirmedOf = ({ assumptions }: CuratedPlan): string[] =>
  assumptions.filter(({ confirmed }) => confirmed).map(({ text }) => text)

/** The texts of those that they haven't. */
const unconfirmedOf = ({ assumptions }: CuratedPlan): string[] =>
  assumptions.filter(({ confirmed }) => !confirmed).map(({ text }) => text)

const approvePlan = (projectId: string, input: unknown, mark: unknown): Answer =>
  store.change(projectId, record => {
    if (phaseOf(record) !== 'review') return notUpForApproval(record, 'The plan')
    const { acknowledge, note } = (input ?? {}) as Record<string, unknown>
    const run = newestRun(record)
    const plan = planOf(record)
    if (!run || !plan) return NO_PLAN
    // When a regeneration was stopped, the old plan is still shown for review, but its run hasn't ended well.
    if (record.stage.status !== 'needs_review') {
      return fail('invalid_state', `Run #${run.number} didn’t finish. Try again, then approve.`)
    }

    const unplannedCount = unplannedOf(record).length
    if (unplannedCount) {
      const missing = plural(unplannedCount, 'feature isn’t', 'features aren’t')
      const them = unplannedCount === 1 ? 'it' : 'them'
      return fail('unplanned', `${missing} in any phase. Drag ${them} into one first.`)
    }
    const unconfirmedCount = unconfirmedOf(plan).length
    if (unconfirmedCount && acknowledge !== true) {
      const unconfirmed = plural(unconfirmedCount, 'assumption isn’t', 'assumptions aren’t')
      return fail('assumptions_unconfirmed', `${unconfirmed} confirmed.`)
    }

    return approve(store, record, mark, {
      body: () => approvalOf(record, run, plan, textOf(note)),
      afterApproval: async () => store.log(record, run, (await handOnPlan(record, run)).lines),
    })
  })

/** Saves the plan as it is approved, and answers what the service is told of the approval. */
async function approvalOf(
  record: Stage05Memory,
  run: Run,
  plan: CuratedPlan,
  note: string | null,
): Promise<Result<Approval>> {
  const [problem] = await whyNotApprovable(record)
  if (problem) return fail('unplanned', problem)

  await commitDecisions(record)
  if (note !== record.note) store.log(record, run, [line.event({ type: 'note', note })])
  const unconfirmed = unconfirmedOf(plan)
  const unconfirmedCount = plural(unconfirmed.length, 'unconfirmed assumption')
  const uploadNote = unconfirmed.length ? 'As approved, with unconfirmed assumptions' : 'As approved'
  await savePlan(record, run, uploadNote)

  if (record.checkout) {
    const version = record.buildPlan?.currentVersion ?? 1
    const prefix = `docs(stage-${pad2(record.stage.number)})`
    const subject = `${prefix}: ${DOCUMENT} v${version} for approval (${planSize(plan)})`
    const body = [unconfirmed.length && `${unconfirmedCount}.`, note]
    await commitFiles(
      targetOf(record),
      { subject, body: body.filter(Boolean).join('\n\n') || null, run },
      planFiles(record),
      { isGenerated: true },
    )
  }

  const unconfirmedList = unconfirmed.map(text => `- ${text}`).join('\n')
  const acknowledged = unconfirmed.length && `Approved with ${unconfirmedCount}:\n${unconfirmedList}`
  return ok({
    artifactVersions: ownVersions(record.stage.number, [record.buildPlan]),
    confirmedAssumptions: confirmedOf(plan),
    comment: [acknowledged, note].filter(Boolean).join('\n\n') || null,
  })
}

/**
 * Begins what is to be done next, as a click on the screen's first button would. The pipeline calls this when it goes on by
 * itself.
 */
async function beginPlan(projectId: string): Answer {
  const reason = await store.use(projectId, async record => ok(await whySentBack(record)), { reload: true })
  if (!reason.ok) return reason
  return store.change(projectId, record => {
    const refused = refuse(record)
    if (refused) return refused
    if (record.step) return takeStep(driver, record, record.step)
    if (phaseOf(record) === 'review' && stoppedBeforeReview(record)) return retry(projectId)
    // A plan that is there already stays, unless a run waits to make another one.
    return !record.base || newestRun(record)?.status === 'queued'
      ? begin(record, reason.data)
      : store.reply(record)
  })
}

/** Finishes what later stages need of this one. They wait for it before they begin. Answers what is missing; null: nothing. */
async function settlePlan(projectId: string): Promise<string | null> {
  const missing = await store.driver.mergeApproved?.(projectId)
  await store.use(projectId, async record => ok(await handOnIfMissing(record)))
  return missing ?? null
}

export const stage05 = {
  ...store.driver,
  state,
  mergeApproved: settlePlan,
  generate,
  decide,
  retry,
  approve: approvePlan,
  approveShown: (projectId, mark, { note = null, acknowledge } = {}) =>
    approvePlan(projectId, { note, acknowledge }, mark),
  begin: beginPlan,
  cancel: store.cancel,
} satisfies StageDriver<'phase_breakdown'>
