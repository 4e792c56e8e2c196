// What the user, or somebody for them, can ask of stage 05.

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
import { sentBack } from '../../common/sent-back'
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

async function generate(projectId: string, feedback?: unknown): Answer {
  const request = textOf(feedback)
  const ready = await store.change(
    projectId,
    async record =>
      refuse(record) ?? askForWords(record, request) ?? (await assertToolsReady(record.stage)) ?? ok(null),
  )
  if (!ready.ok) return ready
  return store.change(
    projectId,
    record => refuse(record) ?? askForWords(record, request) ?? begin(record, request),
  )
}

const mayRunAgain = ({ stage }: Stage05Memory) => Boolean(stage.stale || stage.carried)

function refuse(record: Stage05Memory): Result<never> | null {
  const phase = phaseOf(record)
  if (phase === 'locked') {
    const pending = firstPendingBefore(record.project.stages, record.stage.number)
    return fail(
      'invalid_state',
      pending
        ? `Approve stage ${pad2(pending.number)} first.`
        : `There is no ${featuresDoc(record)}, SPEC.md or DESIGN.md to plan from.`,
    )
  }
  return phase === 'approved' && !mayRunAgain(record)
    ? fail('invalid_state', 'This stage is already approved.')
    : null
}

const askForWords = (record: Stage05Memory, feedback: string | null): Result<never> | null =>
  record.base && !feedback && !mayRunAgain(record)
    ? fail('validation_failed', 'Say what should change in the plan.')
    : null

function begin(record: Stage05Memory, feedback: string | null, isAsked = true): Result<Stage05View> {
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

/** The runs that were begun here without anybody asking. */
const begun = new Set<string>()

/**
 * An automatic gate has opened, or a later stage has sent the plan back, while nobody was there: whoever looks first has the
 * phases planned. AI teammates begin where their work was given.
 */
const state = (projectId: string, reload = false): Answer =>
  store.use(
    projectId,
    async record => {
      const run = newestRun(record)
      const waits = run?.status === 'queued' && run.trigger === 'auto' && !run.teammateId && !refuse(record)
      if (!waits || record.step || refusedNow(record, '') || begun.has(run.id)) return store.reply(record)
      begun.add(run.id)
      const reason = await sentBack(record)
      return refusedNow(record, '') ? store.reply(record) : begin(record, reason, false)
    },
    { reload },
  )

function workOf(record: Stage05Memory, feedback: string | null) {
  const regenerating = record.base !== null
  return { ...workNow('Starting…'), regenerating, feedback: regenerating ? feedback : null }
}

const retry = (projectId: string): Answer =>
  store.change(projectId, record => {
    const feedback = record.newestRequest?.feedback ?? null
    if (record.step) return takeStep(driver, record, record.step, workOf(record, feedback))
    const stopped = phaseOf(record) === 'review' && stoppedBeforeReview(record)
    // Only the end is missing, and no agent is needed for that.
    if (stopped && !record.isPlanDue && isOfNewestFeatures(record)) {
      return takeStep(
        driver,
        record,
        newStep(record, [], newestRun(record)?.inputs.params),
        workOf(record, feedback),
      )
    }
    // Another computer was working on it.
    if (stopped || (interruptionOf(record.runs) && phaseOf(record) !== 'approved')) {
      return begin(record, feedback)
    }
    return fail('invalid_state', 'There is nothing to retry.')
  })

// ── Curating ─────────────────────────────────────────────────────────────────────────────────────────────────────

const curation: Curation<Stage05Memory, PlanDecision> = {
  files: planFiles,
  title: 'Build plan changes:',
  describe: (record, decisions) => decisions.map(decision => describe(decision, featuresOf(record))),
}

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

function refuseMissing(
  record: Stage05Memory,
  plan: CuratedPlan,
  decision: PlanDecision,
): Result<never> | null {
  if (decision.kind === 'assumption') {
    const isThere = plan.assumptions.some(({ id }) => id === decision.assumptionId)
    return isThere ? null : fail('not_found', 'That assumption isn’t in the plan anymore.')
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

const textsOf = (plan: CuratedPlan, isConfirmed: boolean) =>
  plan.assumptions.flatMap(({ text, confirmed }) => (confirmed === isConfirmed ? [text] : []))
const confirmedOf = (plan: CuratedPlan) => textsOf(plan, true)

const approvePlan = (projectId: string, input: unknown, mark: unknown): Answer =>
  store.change(projectId, record => {
    if (phaseOf(record) !== 'review') return notUpForApproval(record, 'The build plan')
    const { acknowledge, note } = (input ?? {}) as Record<string, unknown>
    const run = newestRun(record)
    const plan = planOf(record)
    if (!run || !plan) return NO_PLAN
    // A rework that was stopped leaves the stage in review, with the plan from before.
    if (record.stage.status !== 'needs_review') {
      return fail('invalid_state', `Run #${run.number} didn’t finish. Try again, then approve.`)
    }
    const unplanned = unplannedOf(record).length
    if (unplanned) {
      const missing = plural(unplanned, 'feature isn’t', 'features aren’t')
      return fail(
        'unplanned',
        `${missing} in any phase. Drag ${unplanned === 1 ? 'it' : 'them'} into one first.`,
      )
    }
    const open = textsOf(plan, false).length
    if (open && acknowledge !== true) {
      return fail(
        'assumptions_unconfirmed',
        `${plural(open, 'assumption isn’t', 'assumptions aren’t')} confirmed.`,
      )
    }
    return approve(store, record, mark, {
      body: () => approvalOf(record, run, plan, textOf(note)),
      approved: async () => store.log(record, run, (await handOnPlan(record, run)).lines),
    })
  })

async function approvalOf(
  record: Stage05Memory,
  run: Run,
  plan: CuratedPlan,
  note: string | null,
): Promise<Result<Approval>> {
  const [late] = await whyNotApprovable(record)
  if (late) return fail('unplanned', late)
  await commitDecisions(record)
  if (note !== record.note) store.log(record, run, [line.event({ type: 'note', note })])
  const open = textsOf(plan, false)
  await savePlan(record, run, open.length ? 'As approved, with unconfirmed assumptions' : 'As approved')
  if (record.checkout) {
    const what = `${DOCUMENT} v${record.buildPlan?.currentVersion ?? 1} for approval (${planSize(plan)})`
    const subject = `docs(stage-${pad2(record.stage.number)}): ${what}`
    const body = [open.length && `${plural(open.length, 'unconfirmed assumption')}.`, note]
    await commitFiles(
      targetOf(record),
      { subject, body: body.filter(Boolean).join('\n\n') || null, run },
      planFiles(record),
      { isGenerated: true },
    )
  }
  const acknowledged =
    open.length &&
    `Approved with ${plural(open.length, 'unconfirmed assumption')}:\n${open.map(text => `- ${text}`).join('\n')}`
  return ok({
    artifactVersions: ownVersions(record.stage.number, [record.buildPlan]),
    confirmedAssumptions: confirmedOf(plan),
    comment: [acknowledged, note].filter(Boolean).join('\n\n') || null,
  })
}

/** Takes up what was sent back or waits in the queue, as the screen's first button would. */
async function beginPlan(projectId: string): Answer {
  const reason = await store.use(projectId, async record => ok(await sentBack(record)), { reload: true })
  if (!reason.ok) return reason
  return store.change(projectId, record => {
    const refused = refuse(record)
    if (refused) return refused
    if (record.step) return takeStep(driver, record, record.step)
    if (phaseOf(record) === 'review' && stoppedBeforeReview(record)) return retry(projectId)
    return !record.base || newestRun(record)?.status === 'queued'
      ? begin(record, reason.data)
      : store.reply(record)
  })
}

/** Before a later stage begins. */
async function settlePlan(projectId: string): Promise<string | null> {
  const missing = await store.driver.settle?.(projectId)
  await store.use(projectId, async record => ok(await handOnIfMissing(record)))
  return missing ?? null
}

export const stage05 = {
  ...store.driver,
  state,
  settle: settlePlan,
  generate,
  decide,
  retry,
  approve: approvePlan,
  approveShown: (projectId, mark, { note = null, acknowledge } = {}) =>
    approvePlan(projectId, { note, acknowledge }, mark),
  begin: beginPlan,
  cancel: store.cancel,
} satisfies StageDriver<'phase_breakdown'>
