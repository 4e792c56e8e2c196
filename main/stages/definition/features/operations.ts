// What the user, or somebody for them, can ask of stage 02.

import { givenText } from '../../../../common/json'
import { fail, ok, type Result } from '../../../core/result'
import { commitFiles } from '../../../git'
import { assertToolsReady } from '../../../integrations'
import { ownVersions, type StageDriver } from '../../../pipeline'
import { getArtifactContent } from '../../../session'
import type { Approval, Run } from '../../../session/records'
import { approve, notUpForApproval } from '../../common/approval'
import { type Curation, curate, settle } from '../../common/decisions'
import { line } from '../../common/log'
import { newestRun, pad2, targetOf, workNow } from '../../common/record'
import { interruptionOf, stoppedBeforeReview } from '../../common/runs'
import { sentBack } from '../../common/sent-back'
import { newStep, takeStep } from '../../common/steps'
import { idOf, uniqueId } from '../../common/text'
import { driver, productFiles, saveProduct, selectionOf, store } from './driver'
import { cleanDecision } from './fields'
import { type AcceptedDecision, describeDecisions } from './list'
import { docName, inputsOf, phaseOf, rowsOf, type Stage02Memory } from './memory'
import type { FeatureDecision, Stage02Inputs, Stage02View } from './records'

const LONGEST = { input: 4000, release: 80 }

type Answer = Promise<Result<Stage02View>>

const NO_RUN = fail('invalid_state', 'This stage has no run yet.')

function cleanInputs(raw: unknown): Stage02Inputs {
  const { targetRelease, instructions } = (raw ?? {}) as Record<string, unknown>
  return {
    prioritization: 'MoSCoW',
    targetRelease: givenText(targetRelease, LONGEST.release) || 'v1',
    instructions: givenText(instructions, LONGEST.input),
  }
}

// ── Generating ───────────────────────────────────────────────────────────────────────────────────────────────────

async function generate(projectId: string, inputs: unknown, feedback?: unknown): Answer {
  const ready = await store.change(
    projectId,
    async r => refuse(r) ?? (await assertToolsReady(r.stage)) ?? ok(null),
  )
  if (!ready.ok) return ready
  return store.change(
    projectId,
    r => refuse(r) ?? begin(r, cleanInputs(inputs), givenText(feedback, LONGEST.input) || null),
  )
}

function refuse(r: Stage02Memory): Result<never> | null {
  const phase = phaseOf(r)
  if (phase === 'locked') return fail('invalid_state', 'Approve SPEC.md in stage 01 first.')
  const mayRunAgain = r.stage.stale || r.stage.carried
  if (phase === 'approved' && !mayRunAgain) return fail('invalid_state', 'This stage is already approved.')
  return null
}

function begin(r: Stage02Memory, inputs: Stage02Inputs, feedback: string | null): Result<Stage02View> {
  const request = feedback ?? `${r.base.length ? 'Regenerate' : 'Generate'} the feature list.`
  const specVersion = r.spec?.currentVersion ?? null
  const lines = [line.user(request), line.event({ type: 'inputs', inputs, feedback, specVersion })]
  const params = {
    prioritizationMethod: inputs.prioritization,
    targetRelease: inputs.targetRelease,
    instructions: inputs.instructions || null,
    feedback,
    selections: rowsOf(r).map(({ id, included }) => ({ featureId: id, included })),
  }
  return takeStep(driver, r, newStep(r, lines, params), workOf(r, feedback))
}

function workOf(r: Stage02Memory, feedback: string | null) {
  const regenerating = r.base.length > 0
  return { ...workNow('Starting…'), regenerating, feedback: regenerating ? feedback : null }
}

const retry = (projectId: string): Answer =>
  store.change(projectId, r => {
    const feedback = r.asked?.feedback ?? null
    if (r.step) return takeStep(driver, r, r.step, workOf(r, feedback))
    const stopped = phaseOf(r) === 'review' && stoppedBeforeReview(r)
    const isFromNewest = r.asked?.specVersion === r.spec?.currentVersion
    // Only the end is missing, and no agent is needed for that.
    if (stopped && !r.isDue && isFromNewest) {
      return takeStep(driver, r, newStep(r, [], newestRun(r)?.inputs.params), workOf(r, feedback))
    }
    // Another computer was working on it.
    if (stopped || (interruptionOf(r.runs) && phaseOf(r) !== 'approved')) {
      return begin(r, inputsOf(r), feedback)
    }
    return fail('invalid_state', 'There is nothing to retry.')
  })

// ── Curating ─────────────────────────────────────────────────────────────────────────────────────────────────────

const curation: Curation<Stage02Memory, AcceptedDecision> = {
  files: r => productFiles(r),
  title: 'Feature list changes:',
  describe: (r, decisions) => describeDecisions(decisions, rowsOf(r)),
}

async function decide(projectId: string, raw: unknown): Answer {
  const decision = cleanDecision(raw)
  if (!decision) return fail('validation_failed', 'That change couldn’t be read.')
  return store.change(projectId, r => {
    if (phaseOf(r) !== 'review') {
      return fail('invalid_state', 'The feature list can’t be changed at this point.')
    }
    if (!newestRun(r)) return NO_RUN
    const accepted = accept(r, decision)
    return accepted.ok ? curate(store, r, accepted.data, curation) : accepted
  })
}

function accept(r: Stage02Memory, decision: FeatureDecision): Result<AcceptedDecision> {
  const rows = rowsOf(r)
  if (decision.kind === 'add') {
    const taken = new Set([...rows, ...r.shipped].map(({ id }) => id))
    return { ok: true, data: { ...decision, featureId: uniqueId(idOf(decision.fields.name), taken) } }
  }
  const row = rows.find(({ id }) => id === decision.featureId)
  if (!row) return fail('not_found', 'That feature isn’t in the list anymore.')
  if (decision.kind === 'remove' && !row.added) {
    return fail('invalid_state', 'Move generated features to the backlog instead.')
  }
  return { ok: true, data: decision }
}

// ── Approving ────────────────────────────────────────────────────────────────────────────────────────────────────

const approveFeatures = (projectId: string, mark: unknown): Answer =>
  store.change(projectId, r => {
    if (phaseOf(r) !== 'review') return notUpForApproval(r, 'The feature list')
    if (!rowsOf(r).some(({ included }) => included)) {
      return fail('validation_failed', 'Include at least one feature.')
    }
    const run = newestRun(r)
    if (!run) return NO_RUN
    if (stoppedBeforeReview(r)) {
      return fail('invalid_state', `Run #${run.number} didn’t finish. Try again, then approve.`)
    }
    return approve(store, r, mark, { body: () => approvalOf(r, run) })
  })

async function approvalOf(r: Stage02Memory, run: Run): Promise<Result<Approval>> {
  await settle(r)
  await saveProduct(r, run, 'Your include/exclude choices')
  if (r.checkout) {
    const rows = rowsOf(r)
    const included = rows.filter(row => row.included).length
    const what = `${docName(r)} v${r.product?.currentVersion ?? 1}`
    const subject = `docs(stage-${pad2(r.stage.number)}): ${what} for approval (${included} of ${rows.length} features)`
    const files = productFiles(r, await approvedText(r))
    await commitFiles(targetOf(r), { subject, run }, files, { isMade: true })
  }
  return ok({
    artifactVersions: ownVersions(r.stage.number, [r.product]),
    featureSelection: selectionOf(r),
  })
}

/** A version that somebody has uploaded is the one that is approved, so it must be the one that is merged. */
async function approvedText(r: Stage02Memory): Promise<string | undefined> {
  if (!r.product || r.product.checksum === r.saved) return undefined
  const uploaded = await getArtifactContent(r.product.id)
  if (!uploaded.ok) throw new Error(uploaded.error.message)
  return uploaded.data
}

/** Takes up what was sent back or waits in the queue, as the screen's first button would. */
async function beginFeatures(projectId: string): Answer {
  const reason = await store.use(projectId, async r => ok(await sentBack(r)), true)
  if (!reason.ok) return reason
  return store.change(projectId, r => {
    const refused = refuse(r)
    if (refused) return refused
    if (r.step) return takeStep(driver, r, r.step)
    if (phaseOf(r) === 'review' && stoppedBeforeReview(r)) return retry(projectId)
    return phaseOf(r) === 'not_started' || newestRun(r)?.status === 'queued'
      ? begin(r, inputsOf(r), reason.data)
      : store.reply(r)
  })
}

export const stage02 = {
  ...store.driver,
  generate,
  decide,
  retry,
  approve: approveFeatures,
  approveShown: approveFeatures,
  begin: beginFeatures,
  cancel: store.cancel,
} satisfies StageDriver<'features'>
