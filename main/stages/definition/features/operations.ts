// What can be asked of stage 02: to generate the feature list, to edit it, and to approve it. The user does so on the
// stage's screen, an AI teammate or another assistant without it.

import { givenText } from '../../../../common/json'
import { fail, ok, type Result } from '../../../core/result'
import { commitFiles } from '../../../git'
import { assertToolsReady } from '../../../integrations'
import { ownVersions, type StageDriver } from '../../../pipeline'
import type { Approval, Run } from '../../../session/records'
import { approve, notUpForApproval } from '../../common/approval'
import { type Curation, commitDecisions, recordDecision } from '../../common/decisions'
import { line } from '../../common/log'
import { newestRun, pad2, targetOf, workNow } from '../../common/record'
import { interruptionOf, stoppedBeforeReview } from '../../common/runs'
import { whySentBack } from '../../common/sent-back'
import { newStep, takeStep } from '../../common/steps'
import { idOf, uniqueId } from '../../common/text'
import { driver, productFiles, saveProduct, selectionOf, store, uploadedText } from './driver'
import { cleanDecision } from './fields'
import { type AcceptedDecision, describeDecisions } from './list'
import { docName, inputsOf, phaseOf, rowsOf, type Stage02Memory } from './memory'
import type { FeatureDecision, Stage02Inputs, Stage02View } from './records'

/** In characters. */
const LONGEST = { input: 4000, release: 80 }

type Answer = Promise<Result<Stage02View>>

const NO_RUN = fail('invalid_state', 'This stage has no run yet.')

/** Reads what the form has sent. */
function cleanInputs(raw: unknown): Stage02Inputs {
  const { targetRelease, instructions } = (raw ?? {}) as Record<string, unknown>
  return {
    prioritization: 'MoSCoW',
    targetRelease: givenText(targetRelease, LONGEST.release) || 'v1',
    instructions: givenText(instructions, LONGEST.input),
  }
}

// ── Generating ───────────────────────────────────────────────────────────────────────────────────────────────────

/** Has an agent write the feature list, or write it anew with the user's feedback. */
async function generate(projectId: string, inputs: unknown, feedback?: unknown): Answer {
  const ready = await store.change(
    projectId,
    async record => refuseGenerating(record) ?? (await assertToolsReady(record.stage)) ?? ok(null),
  )
  if (!ready.ok) return ready
  const feedbackText = givenText(feedback, LONGEST.input) || null
  return store.change(
    projectId,
    // Asking the tools takes a while, and the stage may have been approved meanwhile.
    record => refuseGenerating(record) ?? beginGenerating(record, cleanInputs(inputs), feedbackText),
  )
}

function refuseGenerating(record: Stage02Memory): Result<never> | null {
  const phase = phaseOf(record)
  if (phase === 'locked') return fail('invalid_state', 'Approve SPEC.md in stage 01 first.')
  // What the stage was built from has changed since, or its result comes from an earlier iteration.
  const mayRunAgain = record.stage.stale || record.stage.carried
  if (phase === 'approved' && !mayRunAgain) return fail('invalid_state', 'This stage is already approved.')
  return null
}

function beginGenerating(
  record: Stage02Memory,
  inputs: Stage02Inputs,
  feedback: string | null,
): Result<Stage02View> {
  const request = feedback ?? `${record.base.length ? 'Regenerate' : 'Generate'} the feature list.`
  const specVersion = record.spec?.currentVersion ?? null
  const lines = [line.user(request), line.event({ type: 'inputs', inputs, feedback, specVersion })]
  const params = {
    prioritizationMethod: inputs.prioritization,
    targetRelease: inputs.targetRelease,
    instructions: inputs.instructions || null,
    feedback,
    selections: rowsOf(record).map(({ id, included }) => ({ featureId: id, included })),
  }
  return takeStep(driver, record, newStep(record, lines, params), workOf(record, feedback))
}

/** What the screen is shown while the agent works. */
function workOf(record: Stage02Memory, feedback: string | null) {
  const regenerating = record.base.length > 0
  return { ...workNow('Starting…'), regenerating, feedback: regenerating ? feedback : null }
}

/** Goes on after a failure or a stop, with what the user had asked for. */
const retry = (projectId: string): Answer =>
  store.change(projectId, record => {
    const feedback = record.lastRequest?.feedback ?? null
    if (record.step) return takeStep(driver, record, record.step, workOf(record, feedback))

    const wasStopped = phaseOf(record) === 'review' && stoppedBeforeReview(record) !== null
    const isFromNewestSpec = record.lastRequest?.specVersion === record.spec?.currentVersion
    // The list is there, and only had to be saved. No agent is needed for that.
    if (wasStopped && !record.isListDue && isFromNewestSpec) {
      const step = newStep(record, [], newestRun(record)?.inputs.params)
      return takeStep(driver, record, step, workOf(record, feedback))
    }

    // Another computer has worked on the list, so this one has no step to go on with.
    const wasInterrupted = interruptionOf(record.runs) !== null && phaseOf(record) !== 'approved'
    if (wasStopped || wasInterrupted) return beginGenerating(record, inputsOf(record), feedback)
    return fail('invalid_state', 'There is nothing to retry.')
  })

// ── Editing the list ─────────────────────────────────────────────────────────────────────────────────────────────

const curation: Curation<Stage02Memory, AcceptedDecision> = {
  files: record => productFiles(record),
  title: 'Feature list changes:',
  describe: (record, decisions) => describeDecisions(decisions, rowsOf(record)),
}

async function decideFeature(projectId: string, raw: unknown): Answer {
  const decision = cleanDecision(raw)
  if (!decision) return fail('validation_failed', 'That change couldn’t be read.')
  return store.change(projectId, record => {
    if (phaseOf(record) !== 'review') {
      return fail('invalid_state', 'The feature list can’t be changed at this point.')
    }
    if (!newestRun(record)) return NO_RUN
    const accepted = acceptDecision(record, decision)
    return accepted.ok ? recordDecision(store, record, accepted.data, curation) : accepted
  })
}

/** Checks an edit against the list as it stands now, and gives an id to a feature that is added. */
function acceptDecision(record: Stage02Memory, decision: FeatureDecision): Result<AcceptedDecision> {
  const features = rowsOf(record)
  if (decision.kind === 'add') {
    const takenIds = new Set([...features, ...record.shipped, ...record.built].map(({ id }) => id))
    return ok({ ...decision, featureId: uniqueId(idOf(decision.fields.name), takenIds) })
  }
  const feature = features.find(({ id }) => id === decision.featureId)
  if (!feature) return fail('not_found', 'That feature isn’t in the list anymore.')
  if (decision.kind === 'remove' && !feature.added) {
    return fail('invalid_state', 'Move generated features to the backlog instead.')
  }
  return ok(decision)
}

// ── Approving ────────────────────────────────────────────────────────────────────────────────────────────────────

const approveFeatures = (projectId: string, mark: unknown): Answer =>
  store.change(projectId, record => {
    if (phaseOf(record) !== 'review') return notUpForApproval(record, 'The feature list')
    if (!rowsOf(record).some(({ included }) => included)) {
      return fail('validation_failed', 'Include at least one feature.')
    }
    const run = newestRun(record)
    if (!run) return NO_RUN
    if (stoppedBeforeReview(record)) {
      return fail('invalid_state', `Run #${run.number} didn’t finish. Try again, then approve.`)
    }
    return approve(store, record, mark, { body: () => approvalOf(record, run) })
  })

/** Saves and commits the list as it is, and answers what of it is approved. */
async function approvalOf(record: Stage02Memory, run: Run): Promise<Result<Approval>> {
  await commitDecisions(record)
  await saveProduct(record, run, 'Your include/exclude choices')
  if (record.checkout) {
    const features = rowsOf(record)
    const includedCount = features.filter(({ included }) => included).length
    const version = `${docName(record)} v${record.product?.currentVersion ?? 1}`
    const scope = `${includedCount} of ${features.length} features`
    const subject = `docs(stage-${pad2(record.stage.number)}): ${version} for approval (${scope})`
    const files = productFiles(record, await uploadedText(record))
    await commitFiles(targetOf(record), { subject, run }, files, { isGenerated: true })
  }
  return ok({
    artifactVersions: ownVersions(record.stage.number, [record.product]),
    featureSelection: selectionOf(record),
  })
}

/** Begins the stage without a click, when its turn has come or a later stage has sent the work back. */
async function beginFeatures(projectId: string): Answer {
  const reason = await store.use(projectId, async record => ok(await whySentBack(record)), { reload: true })
  if (!reason.ok) return reason
  return store.change(projectId, record => {
    const refused = refuseGenerating(record)
    if (refused) return refused
    if (record.step) return takeStep(driver, record, record.step)
    if (phaseOf(record) === 'review' && stoppedBeforeReview(record)) return retry(projectId)
    const isToBegin = phaseOf(record) === 'not_started' || newestRun(record)?.status === 'queued'
    return isToBegin ? beginGenerating(record, inputsOf(record), reason.data) : store.reply(record)
  })
}

export const stage02 = {
  ...store.driver,
  generate,
  decide: decideFeature,
  retry,
  approve: approveFeatures,
  // For approvals without the stage's screen, as by an AI teammate. They need nothing else here.
  approveShown: approveFeatures,
  begin: beginFeatures,
  cancel: store.cancel,
} satisfies StageDriver<'features'>
