// What the user, or somebody for them, can ask of stage 02.

import { givenText } from '../../../../common/json'
import { fail, ok, type Result } from '../../../core/result'
import { commitFiles } from '../../../git'
import { assertToolsReady } from '../../../integrations'
import { ownVersions, type StageDriver } from '../../../pipeline'
import { getArtifactContent } from '../../../session'
import type { Approval, Run } from '../../../session/records'
import { approve, notUpForApproval } from '../../common/approval'
import { type Curation, commitDecisions, recordDecision } from '../../common/decisions'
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
    async record => refuse(record) ?? (await assertToolsReady(record.stage)) ?? ok(null),
  )
  if (!ready.ok) return ready
  return store.change(
    projectId,
    record =>
      refuse(record) ?? begin(record, cleanInputs(inputs), givenText(feedback, LONGEST.input) || null),
  )
}

function refuse(record: Stage02Memory): Result<never> | null {
  const phase = phaseOf(record)
  if (phase === 'locked') return fail('invalid_state', 'Approve SPEC.md in stage 01 first.')
  const mayRunAgain = record.stage.stale || record.stage.carried
  if (phase === 'approved' && !mayRunAgain) return fail('invalid_state', 'This stage is already approved.')
  return null
}

function begin(record: Stage02Memory, inputs: Stage02Inputs, feedback: string | null): Result<Stage02View> {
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

function workOf(record: Stage02Memory, feedback: string | null) {
  const regenerating = record.base.length > 0
  return { ...workNow('Starting…'), regenerating, feedback: regenerating ? feedback : null }
}

const retry = (projectId: string): Answer =>
  store.change(projectId, record => {
    const feedback = record.asked?.feedback ?? null
    if (record.step) return takeStep(driver, record, record.step, workOf(record, feedback))
    const stopped = phaseOf(record) === 'review' && stoppedBeforeReview(record)
    const isFromNewest = record.asked?.specVersion === record.spec?.currentVersion
    // Only the end is missing, and no agent is needed for that.
    if (stopped && !record.isDue && isFromNewest) {
      return takeStep(
        driver,
        record,
        newStep(record, [], newestRun(record)?.inputs.params),
        workOf(record, feedback),
      )
    }
    // Another computer was working on it.
    if (stopped || (interruptionOf(record.runs) && phaseOf(record) !== 'approved')) {
      return begin(record, inputsOf(record), feedback)
    }
    return fail('invalid_state', 'There is nothing to retry.')
  })

// ── Curating ─────────────────────────────────────────────────────────────────────────────────────────────────────

const curation: Curation<Stage02Memory, AcceptedDecision> = {
  files: record => productFiles(record),
  title: 'Feature list changes:',
  describe: (record, decisions) => describeDecisions(decisions, rowsOf(record)),
}

async function decide(projectId: string, raw: unknown): Answer {
  const decision = cleanDecision(raw)
  if (!decision) return fail('validation_failed', 'That change couldn’t be read.')
  return store.change(projectId, record => {
    if (phaseOf(record) !== 'review') {
      return fail('invalid_state', 'The feature list can’t be changed at this point.')
    }
    if (!newestRun(record)) return NO_RUN
    const accepted = accept(record, decision)
    return accepted.ok ? recordDecision(store, record, accepted.data, curation) : accepted
  })
}

function accept(record: Stage02Memory, decision: FeatureDecision): Result<AcceptedDecision> {
  const rows = rowsOf(record)
  if (decision.kind === 'add') {
    const taken = new Set([...rows, ...record.shipped].map(({ id }) => id))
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

async function approvalOf(record: Stage02Memory, run: Run): Promise<Result<Approval>> {
  await commitDecisions(record)
  await saveProduct(record, run, 'Your include/exclude choices')
  if (record.checkout) {
    const rows = rowsOf(record)
    const included = rows.filter(row => row.included).length
    const what = `${docName(record)} v${record.product?.currentVersion ?? 1}`
    const subject = `docs(stage-${pad2(record.stage.number)}): ${what} for approval (${included} of ${rows.length} features)`
    const files = productFiles(record, await approvedText(record))
    await commitFiles(targetOf(record), { subject, run }, files, { isGenerated: true })
  }
  return ok({
    artifactVersions: ownVersions(record.stage.number, [record.product]),
    featureSelection: selectionOf(record),
  })
}

/** A version that somebody has uploaded is the one that is approved, so it must be the one that is merged. */
async function approvedText(record: Stage02Memory): Promise<string | undefined> {
  if (!record.product || record.product.checksum === record.saved) return undefined
  const uploaded = await getArtifactContent(record.product.id)
  if (!uploaded.ok) throw new Error(uploaded.error.message)
  return uploaded.data
}

/** Takes up what was sent back or waits in the queue, as the screen's first button would. */
async function beginFeatures(projectId: string): Answer {
  const reason = await store.use(projectId, async record => ok(await sentBack(record)), { reload: true })
  if (!reason.ok) return reason
  return store.change(projectId, record => {
    const refused = refuse(record)
    if (refused) return refused
    if (record.step) return takeStep(driver, record, record.step)
    if (phaseOf(record) === 'review' && stoppedBeforeReview(record)) return retry(projectId)
    return phaseOf(record) === 'not_started' || newestRun(record)?.status === 'queued'
      ? begin(record, inputsOf(record), reason.data)
      : store.reply(record)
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
