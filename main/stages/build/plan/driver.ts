// Stage 05 turns the approved features into a build plan: an agent splits them into phases, the user curates these, and
// Build-plan.md says what came out.

import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { plural } from '../../../../common/amounts'
import { AGENT_PRODUCT, type AgentTurnResult, FILE_TOOLS } from '../../../agents'
import { ok } from '../../../core/result'
import { commitFiles, readStageFile, type Tree, writeInside } from '../../../git'
import { isStageDone, ownVersions } from '../../../pipeline'
import { getArtifactContent, inDrive, inWorkspace, listIterations } from '../../../session'
import type { Project, Run } from '../../../session/records'
import { commitDecisions } from '../../common/decisions'
import {
  type DocumentText,
  digestOf,
  fileOf,
  readDocument,
  stampOf,
  uploadDocument,
} from '../../common/documents'
import type { Drive } from '../../common/drive'
import { line } from '../../common/log'
import { exportToVault } from '../../common/obsidian'
import { askAndRead, promptsOf, type SecondAttempt, unreadable } from '../../common/once-more'
import { elsewhereOf, newestRun, pad2, targetOf } from '../../common/record'
import { retryNote } from '../../common/retries'
import { completeRun, stoppedBeforeReview } from '../../common/runs'
import { resumeStep, type StepDriver } from '../../common/steps'
import { stageStore } from '../../common/store'
import type { StageStore } from '../../common/store-types'
import { type Ask, converse } from '../../common/turn'
import { parseFeatureTexts } from '../../definition'
import { keepBegun } from './begun'
import { changesOf, isGranted, textsAt, withChanges } from './changes'
import {
  approves,
  blank,
  DOCUMENT,
  documentOf,
  featuresDoc,
  featuresOf,
  fold,
  isOfNewestFeatures,
  phaseOf,
  planOf,
  type Stage05Memory,
  takeArtifacts,
  view,
  waits,
} from './memory'
import { parsePlan } from './parse'
import { begunPhases, handOnPlan, whyNotApprovable } from './phases'
import { PLAN_FILE, renderPlanJson } from './plan-file'
import { generatePrompt, type Planning, planIteration, planProtocol } from './prompts'
import type { BegunPhase, Change, CuratedPlan } from './records'
import { parseScope } from './scope'

const SPECS = '.vask/specs'
const DOCUMENT_PATH = `${SPECS}/${DOCUMENT}`
const LONGEST_REASON = 500

export const store: StageStore<'phase_breakdown', Stage05Memory> = stageStore<
  'phase_breakdown',
  Stage05Memory
>({
  kind: 'phase_breakdown',
  name: 'Phase breakdown',
  busy: 'The build phases are still being planned.',
  blank,
  takeArtifacts,
  async load(record) {
    await readBegun(record)
    if (!record.product?.currentVersion) return ok(null)
    const text = await getArtifactContent(record.product.id)
    if (text.ok) record.scope = parseScope(text.data)
    return text
  },
  refresh: readBegun,
  fold,
  keepOnReload: ({ missingRepository }) => ({ missingRepository }),
  onLoaded(record) {
    resumeStep(record)
    if (phaseOf(record) === 'review') record.error ??= stoppedBeforeReview(record)
    void handOnIfMissing(record)
  },
  view,
  waits,
  approves,
  approvedFiles: async record => [
    ...(record.buildPlan ? [await fileOf(DOCUMENT_PATH, record.buildPlan)] : []),
    ...(isOfNewestFeatures(record) ? planFiles(record).filter(({ path }) => path === PLAN_FILE) : []),
  ],
})

export const driver: StepDriver<'phase_breakdown', Stage05Memory> = {
  store,
  fits: record => !record.base,
  async work(record, drive, tree) {
    const { run, say, signal } = drive
    await commitDecisions(record)
    if (record.isPlanDue) await generate(record, drive, tree)
    say(`Saving ${DOCUMENT}…`)
    await savePlan(record, run, `Run #${run.number}`)
    say('Committing…')
    // The stage's branch tells of a commit that fails, and the next one takes it along.
    const wording = { ...generationMessage(record), run }
    await commitFiles(targetOf(record), wording, planFiles(record), { isGenerated: true }).catch(() => {})
    const holdReasons = [...holdReasonsOf(record), ...(await whyNotApprovable(record))]
    await store.seeOwnCommits(record)
    const isHeld = holdReasons.length > 0 || record.ownCommits.length > 0
    if (record.stage.gateMode !== 'approval' && !isHeld && !signal.aborted) {
      // The next stage begins as soon as the gate opens.
      say('Creating the build phases…')
      store.log(record, run, (await handOnPlan(record, run)).lines)
    }
    const outputs = ownVersions(record.stage.number, [record.buildPlan])
    await completeRun(store, record, run, { costUsd: record.costs[run.number] ?? 0, outputs, holdReasons })
  },
}

/** Whatever depends on them reads them anew. */
async function readBegun(record: Stage05Memory): Promise<void> {
  record.begun = await begunPhases(record.project.id).catch(() => record.begun)
}

const handingOn = new WeakMap<Stage05Memory, Promise<void>>()

/**
 * The application ended right behind the approval, or the service was away: without its phases the next stage can't begin.
 * Nobody has asked for it, so a failure says nothing, and the next to look at the stage tries again.
 */
export function handOnIfMissing(record: Stage05Memory): Promise<void> {
  const run = newestRun(record)
  const isWanted =
    record.base &&
    !record.isHandedOn &&
    isStageDone(record.stage) &&
    !record.stage.carried &&
    !elsewhereOf(record)
  if (!run || !isWanted) return Promise.resolve()
  const sending = async () => {
    const { taken, lines } = await handOnPlan(record, run)
    if (taken) store.log(record, run, lines)
    handingOn.delete(record)
  }
  const sent = handingOn.get(record) ?? inWorkspace(record.workspaceId, () => inDrive(null, sending))
  handingOn.set(record, sent)
  return sent
}

// ── The agent’s plan ─────────────────────────────────────────────────────────────────────────────────────────────

async function generate(record: Stage05Memory, drive: Drive, tree: Tree): Promise<void> {
  const spec = record.product ? null : record.spec
  const name = featuresDoc(record)
  const names = [record.product ? name : spec && 'SPEC.md', record.design && 'DESIGN.md'].filter(Boolean)
  if (!names.length) throw new Error(`There is no approved ${name}, SPEC.md or DESIGN.md to plan from.`)
  drive.say(`Reading ${names.join(' and ')}…`)
  const [product = null, design = null, specText = null] = await Promise.all(
    [record.product, record.design, spec].map(document => readDocument(document)),
  )
  if (product) record.scope = parseScope(product.content)
  const path = join(tree.path, PLAN_FILE)
  const before = await stampOf(path)
  const begun = await begunPhases(record.project.id)
  const basis = await basisOf(record.project)
  const changes = product ? await changesSince(record, product, begun) : []
  const builtFrom = record.handedOnPlan?.designVersion
  const isRedesigned = Boolean(changes.length && design && builtFrom && design.version > builtFrom)
  const scope = [...record.scope, ...changes]
  await askAndRead(
    (again, onAnswer) =>
      askForPlan(
        record,
        drive,
        tree,
        { product, design, spec: specText, begun, changes, isRedesigned, ...basis },
        again,
        onAnswer,
      ),
    async ({ engine }: AgentTurnResult) => {
      const isWritten = (await stampOf(path)) !== before
      const text = isWritten ? await readStageFile(targetOf(record), PLAN_FILE) : null
      if (text === null) throw new Error(`${AGENT_PRODUCT[engine]} finished without writing ${PLAN_FILE}.`)
      const read = parsePlan(text, scope, begun.length)
      if (!read) throw unreadable(PLAN_FILE, text, 'a build plan')
      const plan = withChanges(
        keepBegun(read, begun, scope, record.handedOnPlan?.extra),
        changes,
        isRedesigned,
      )
      store.log(record, drive.run, [line.event({ type: 'plan', plan })])
      // What the agent has written there is nobody's edit of the plan.
      for (const { path, content } of planFiles(record)) {
        if (path === PLAN_FILE) await writeInside(tree.path, path, content)
      }
    },
  )
}

/** The next stage builds what it was handed on: what has another text since, and is begun, isn't built as it reads now. */
async function changesSince(
  { product, scope, handedOnPlan: handedOn }: Stage05Memory,
  { content, version }: DocumentText,
  begun: readonly BegunPhase[],
): Promise<Change[]> {
  if (!begun.length || !scope.length || !product || !handedOn?.productVersion) return []
  const before = await textsAt({ ...product, currentVersion: version }, handedOn.productVersion, content)
  return changesOf({ before, now: parseFeatureTexts(content) }, scope, begun, handedOn.extra)
}

/** Iterations that were given up may have left code, but nothing that is in use. */
async function basisOf(project: Project): Promise<Pick<Planning, 'iteration' | 'isUnreleased'>> {
  const iteration = planIteration(project)
  const listed = iteration === null ? null : await listIterations(project.id)
  const isUnreleased =
    listed?.ok === true && !listed.data.some(each => each.number < project.iteration && each.shippedAt)
  return { iteration: isUnreleased ? null : iteration, isUnreleased }
}

function askForPlan(
  record: Stage05Memory,
  drive: Drive,
  tree: Tree,
  known: Pick<
    Planning,
    'product' | 'design' | 'spec' | 'begun' | 'changes' | 'isRedesigned' | 'iteration' | 'isUnreleased'
  >,
  again: SecondAttempt | null,
  onAnswer: Ask['onAnswer'],
) {
  const screens = known.product || known.spec ? [] : ['.vask/design/screens.json']
  const readable = [`${SPECS}/SPEC.md`, `${SPECS}/architecture.md`, ...screens]
  const whole = generatePrompt({
    ...known,
    features: record.scope,
    current: planOf(record),
    feedback: record.newestRequest?.feedback ?? null,
    files: readable.filter(path => existsSync(join(tree.path, path))),
    stages: record.project.stages,
    premise: record.project.premise || record.project.description,
    featuresDoc: featuresDoc(record),
  })
  const ask = {
    purpose: 'plan',
    activity: ({ name }: { name: string }) => `${name} is reading the inputs…`,
    integrations: 'spec',
    ...promptsOf(whole, again),
    tools: FILE_TOOLS,
    appendSystemPrompt: planProtocol(featuresDoc(record)),
  } as const
  return converse(store, record, drive, tree, () => ask, {
    conversation: again?.conversation,
    onAnswer,
    retried: notice => line.tool(retryNote(notice)),
  })
}

/** Why even an automatic gate must wait for a person. */
function holdReasonsOf(record: Stage05Memory): string[] {
  const unplanned = unplannedOf(record)
  const missing = plural(unplanned.length, 'feature isn’t', 'features aren’t')
  const unbuilt = planOf(record)?.assumptions.filter(each => !each.confirmed && isGranted(each)) ?? []
  return [
    ...(unplanned.length ? [`${missing} in any phase: ${unplanned.join(', ')}`] : []),
    ...unbuilt.map(({ text }) => `Not confirmed yet: ${text}`),
  ].map(reason => reason.slice(0, LONGEST_REASON))
}

/** By name. */
export function unplannedOf(record: Stage05Memory): string[] {
  const features = featuresOf(record)
  return (planOf(record)?.unplanned ?? []).flatMap(
    id => features.find(feature => feature.id === id)?.name ?? id,
  )
}

export const planSize = ({ phases, weeks }: CuratedPlan): string => `${phases.length} phases, ${weeks} weeks`

function generationMessage(record: Stage05Memory): { subject: string; body: string | null } {
  const plan = planOf(record)
  const verb = record.planCount > 1 ? 'regenerate' : 'plan'
  return {
    subject: `docs(stage-${pad2(record.stage.number)}): ${verb} the build phases (${plan ? planSize(plan) : ''})`,
    body: record.newestRequest?.feedback ?? null,
  }
}

// ── The plan’s files ─────────────────────────────────────────────────────────────────────────────────────────────

/** As they stand in the repository, once there is a plan. */
export function planFiles(record: Stage05Memory): { path: string; content: string }[] {
  const plan = planOf(record)
  const content = documentOf(record, plan)
  if (!plan || content === null) return []
  return [
    { path: PLAN_FILE, content: renderPlanJson(plan, featuresOf(record)) },
    { path: DOCUMENT_PATH, content },
  ]
}

/** Uploads the document when the service has another text. */
export async function savePlan(record: Stage05Memory, run: Run, note: string): Promise<void> {
  const content = documentOf(record)
  if (content === null) return
  const sha256 = digestOf(content)
  if (record.buildPlan?.checksum === sha256) return
  record.buildPlan = await uploadDocument(record, record.buildPlan, { file: DOCUMENT, content, note, run })
  const { id: artifactId, currentVersion: version } = record.buildPlan
  store.log(record, run, [line.event({ type: 'artifact', file: DOCUMENT, artifactId, version, sha256 })])
  void exportToVault(store, record, run, [{ file: DOCUMENT, content }])
}
