// What the user, or somebody for them, can ask of stage 05.

import { givenText } from '../../../../common/json'
import { LONGEST } from '../../../../common/limits'
import { fail, ok, type Result } from '../../../core/result'
import { commitFiles } from '../../../git'
import { assertToolsReady } from '../../../integrations'
import { firstPendingBefore, ownVersions, type StageDriver } from '../../../pipeline'
import type { Approval, Run } from '../../../session/records'
import { approve, notUpForApproval } from '../../common/approval'
import { type Curation, curate, settle } from '../../common/decisions'
import { line } from '../../common/log'
import { newestRun, pad2, targetOf, workNow } from '../../common/record'
import { interruptionOf, stoppedBeforeReview } from '../../common/runs'
import { sentBack } from '../../common/sent-back'
import { newStep, takeStep } from '../../common/steps'
import { plural } from '../../common/text'
import { refusedNow } from '../../common/work'
import { lockedBy } from './begun'
import { describe } from './curate'
import { driver, handOnLate, planFiles, savePlan, sizeOf, store, unplannedOf } from './driver'
import { cleanDecision } from './fields'
import {
  DOCUMENT,
  featuresDoc,
  featuresOf,
  isFromNewest,
  phaseOf,
  planOf,
  type Stage05Memory,
  versionsOf,
} from './memory'
import { handOn, tooLate } from './phases'
import type { CuratedPlan, PlanDecision, Stage05View } from './records'

type Answer = Promise<Result<Stage05View>>

const NO_PLAN = fail('invalid_state', 'This stage has no plan yet.')

const textOf = (value: unknown) => givenText(value, LONGEST.feedback) || null

// ── Planning ─────────────────────────────────────────────────────────────────────────────────────────────────────

async function generate(projectId: string, feedback?: unknown): Answer {
  const request = textOf(feedback)
  const ready = await store.change(
    projectId,
    async r => refuse(r) ?? askForWords(r, request) ?? (await assertToolsReady(r.stage)) ?? ok(null),
  )
  if (!ready.ok) return ready
  return store.change(projectId, r => refuse(r) ?? askForWords(r, request) ?? begin(r, request))
}

const mayRunAgain = ({ stage }: Stage05Memory) => Boolean(stage.stale || stage.carried)

function refuse(r: Stage05Memory): Result<never> | null {
  const phase = phaseOf(r)
  if (phase === 'locked') {
    const pending = firstPendingBefore(r.project.stages, r.stage.number)
    return fail(
      'invalid_state',
      pending
        ? `Approve stage ${pad2(pending.number)} first.`
        : `There is no ${featuresDoc(r)}, SPEC.md or DESIGN.md to plan from.`,
    )
  }
  return phase === 'approved' && !mayRunAgain(r)
    ? fail('invalid_state', 'This stage is already approved.')
    : null
}

const askForWords = (r: Stage05Memory, feedback: string | null): Result<never> | null =>
  r.base && !feedback && !mayRunAgain(r)
    ? fail('validation_failed', 'Say what should change in the plan.')
    : null

function begin(r: Stage05Memory, feedback: string | null, isAsked = true): Result<Stage05View> {
  const plan = planOf(r)
  const request = feedback ?? (plan ? 'Regenerate the build plan.' : 'Plan the build phases.')
  const lines = [line.user(request), line.event({ type: 'inputs', feedback, ...versionsOf(r) })]
  const params = {
    feedback,
    ...(plan && {
      placement: plan.phases.map(({ number, features }) => ({ phase: number, features })),
      confirmedAssumptions: confirmedOf(plan),
    }),
  }
  return takeStep(driver, r, newStep(r, lines, params), workOf(r, feedback), isAsked)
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
    async r => {
      const run = newestRun(r)
      const waits = run?.status === 'queued' && run.trigger === 'auto' && !run.teammateId && !refuse(r)
      if (!waits || r.step || refusedNow(r, '') || begun.has(run.id)) return store.reply(r)
      begun.add(run.id)
      const reason = await sentBack(r)
      return refusedNow(r, '') ? store.reply(r) : begin(r, reason, false)
    },
    reload,
  )

function workOf(r: Stage05Memory, feedback: string | null) {
  const regenerating = r.base !== null
  return { ...workNow('Starting…'), regenerating, feedback: regenerating ? feedback : null }
}

const retry = (projectId: string): Answer =>
  store.change(projectId, r => {
    const feedback = r.asked?.feedback ?? null
    if (r.step) return takeStep(driver, r, r.step, workOf(r, feedback))
    const stopped = phaseOf(r) === 'review' && stoppedBeforeReview(r)
    // Only the end is missing, and no agent is needed for that.
    if (stopped && !r.isDue && isFromNewest(r)) {
      return takeStep(driver, r, newStep(r, [], newestRun(r)?.inputs.params), workOf(r, feedback))
    }
    // Another computer was working on it.
    if (stopped || (interruptionOf(r.runs) && phaseOf(r) !== 'approved')) return begin(r, feedback)
    return fail('invalid_state', 'There is nothing to retry.')
  })

// ── Curating ─────────────────────────────────────────────────────────────────────────────────────────────────────

const curation: Curation<Stage05Memory, PlanDecision> = {
  files: planFiles,
  title: 'Build plan changes:',
  describe: (r, decisions) => decisions.map(decision => describe(decision, featuresOf(r))),
}

async function decide(projectId: string, raw: unknown): Answer {
  const decision = cleanDecision(raw)
  if (!decision) return fail('validation_failed', 'That change couldn’t be read.')
  return store.change(projectId, r => {
    if (phaseOf(r) !== 'review') return fail('invalid_state', 'The plan can’t be changed at this point.')
    const plan = planOf(r)
    if (!newestRun(r) || !plan) return NO_PLAN
    const locked = lockedBy(decision, plan, r.begun, featuresOf(r))
    if (locked) return fail('invalid_state', locked)
    return refuseMissing(r, plan, decision) ?? curate(store, r, decision, curation)
  })
}

function refuseMissing(r: Stage05Memory, plan: CuratedPlan, decision: PlanDecision): Result<never> | null {
  if (decision.kind === 'assumption') {
    const isThere = plan.assumptions.some(({ id }) => id === decision.assumptionId)
    return isThere ? null : fail('not_found', 'That assumption isn’t in the plan anymore.')
  }
  if (!plan.phases.some(({ number }) => number === decision.phase)) {
    return fail('not_found', 'That phase isn’t in the plan anymore.')
  }
  if (decision.kind === 'move' && !featuresOf(r).some(({ id }) => id === decision.featureId)) {
    return fail('not_found', 'That feature isn’t in scope anymore.')
  }
  return null
}

// ── Approving ────────────────────────────────────────────────────────────────────────────────────────────────────

const textsOf = (plan: CuratedPlan, isConfirmed: boolean) =>
  plan.assumptions.flatMap(({ text, confirmed }) => (confirmed === isConfirmed ? [text] : []))
const confirmedOf = (plan: CuratedPlan) => textsOf(plan, true)

const approvePlan = (projectId: string, input: unknown, mark: unknown): Answer =>
  store.change(projectId, r => {
    if (phaseOf(r) !== 'review') return notUpForApproval(r, 'The build plan')
    const { acknowledge, note } = (input ?? {}) as Record<string, unknown>
    const run = newestRun(r)
    const plan = planOf(r)
    if (!run || !plan) return NO_PLAN
    // A rework that was stopped leaves the stage in review, with the plan from before.
    if (r.stage.status !== 'needs_review') {
      return fail('invalid_state', `Run #${run.number} didn’t finish. Try again, then approve.`)
    }
    const unplanned = unplannedOf(r).length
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
    return approve(store, r, mark, {
      body: () => approvalOf(r, run, plan, textOf(note)),
      approved: async () => store.log(r, run, (await handOn(r, run)).lines),
    })
  })

async function approvalOf(
  r: Stage05Memory,
  run: Run,
  plan: CuratedPlan,
  note: string | null,
): Promise<Result<Approval>> {
  const [late] = await tooLate(r)
  if (late) return fail('unplanned', late)
  await settle(r)
  if (note !== r.note) store.log(r, run, [line.event({ type: 'note', note })])
  const open = textsOf(plan, false)
  await savePlan(r, run, open.length ? 'As approved, with unconfirmed assumptions' : 'As approved')
  if (r.checkout) {
    const what = `${DOCUMENT} v${r.buildPlan?.currentVersion ?? 1} for approval (${sizeOf(plan)})`
    const subject = `docs(stage-${pad2(r.stage.number)}): ${what}`
    const body = [open.length && `${plural(open.length, 'unconfirmed assumption')}.`, note]
    await commitFiles(
      targetOf(r),
      { subject, body: body.filter(Boolean).join('\n\n') || null, run },
      planFiles(r),
      { isMade: true },
    )
  }
  const acknowledged =
    open.length &&
    `Approved with ${plural(open.length, 'unconfirmed assumption')}:\n${open.map(text => `- ${text}`).join('\n')}`
  return ok({
    artifactVersions: ownVersions(r.stage.number, [r.buildPlan]),
    confirmedAssumptions: confirmedOf(plan),
    comment: [acknowledged, note].filter(Boolean).join('\n\n') || null,
  })
}

/** Takes up what was sent back or waits in the queue, as the screen's first button would. */
async function beginPlan(projectId: string): Answer {
  const reason = await store.use(projectId, async r => ok(await sentBack(r)), true)
  if (!reason.ok) return reason
  return store.change(projectId, r => {
    const refused = refuse(r)
    if (refused) return refused
    if (r.step) return takeStep(driver, r, r.step)
    if (phaseOf(r) === 'review' && stoppedBeforeReview(r)) return retry(projectId)
    return !r.base || newestRun(r)?.status === 'queued' ? begin(r, reason.data) : store.reply(r)
  })
}

/** Before a later stage begins. */
async function settlePlan(projectId: string): Promise<string | null> {
  const missing = await store.driver.settle?.(projectId)
  await store.use(projectId, async r => ok(await handOnLate(r)))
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
