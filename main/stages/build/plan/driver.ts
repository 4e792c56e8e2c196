// Makes the build plan of stage 05 out of the approved features: an agent splits them into phases, and the user edits these
// until they are approved as Build-plan.md.

import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { plural } from '../../../../common/amounts'
import { AGENT_PRODUCT, type AgentTurnResult, FILE_TOOLS } from '../../../agents'
import { ok } from '../../../core/result'
import { commitFiles, readStageFile, type Tree, writeInside } from '../../../git'
import { isStageDone, ownVersions } from '../../../pipeline'
import { getArtifactContent, inDrive, inWorkspace, listPhases } from '../../../session'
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
import { isReleased } from '../agent/released'
import { begunOf, keepBegun } from './begun'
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

/** In characters, of a reason why an automatic gate stays closed. */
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
    // This file names features as the newest features document does, so it can't be written for a plan from an older one.
    ...(isOfNewestFeatures(record) ? planFiles(record).filter(({ path }) => path === PLAN_FILE) : []),
  ],
})

export const driver: StepDriver<'phase_breakdown', Stage05Memory> = {
  store,
  // The first plan is made in whichever run is open. Each later one gets a run of its own.
  fits: record => !record.base,
  async work(record, drive, tree) {
    const { run, say, signal } = drive
    await commitDecisions(record)
    if (record.isPlanDue) await generate(record, drive, tree)
    say(`Saving ${DOCUMENT}…`)
    await savePlan(record, run, `Run #${run.number}`)
    say('Committing…')
    const message = { ...generationMessage(record), run }
    // A failure is noted on the stage's branch, and the next commit takes the files along.
    await commitFiles(targetOf(record), message, planFiles(record), { isGenerated: true }).catch(() => {})

    const holdReasons = [...holdReasonsOf(record), ...(await whyNotApprovable(record))]
    // An approval also publishes what people have committed on the stage's branch themselves, so a person has to give it.
    await store.seeOwnCommits(record)
    const isHeld = holdReasons.length > 0 || record.ownCommits.length > 0
    if (record.stage.gateMode !== 'approval' && !isHeld && !signal.aborted) {
      // The gate opens by itself at the end of the run, and the next stage begins at once: it needs the phases by then.
      say('Creating the build phases…')
      store.log(record, run, (await handOnPlan(record, run)).lines)
    }
    const outputs = ownVersions(record.stage.number, [record.buildPlan])
    await completeRun(store, record, run, { costUsd: record.costs[run.number] ?? 0, outputs, holdReasons })
  },
}

/** Reads which phases are begun, and what has another name now. When the service can't be asked, the record keeps what it has. */
async function readBegun(record: Stage05Memory): Promise<void> {
  const phases = await listPhases(record.project.id)
  if (!phases.ok) return
  record.begun = begunOf(phases.data)
  record.formerNames = Object.assign({}, ...phases.data.map(({ formerNames }) => formerNames))
}

/** For each record, the attempt to hand its plan on that is under way: there is never a second one beside it. */
const handingOn = new WeakMap<Stage05Memory, Promise<void>>()

/**
 * Sends the phases of an approved plan to the service when it lacks them. That is so when the application ended right behind
 * the approval, or the service was away, and the next stage can't begin then. A failure shows nothing: the next look at the
 * stage tries again.
 */
export function handOnIfMissing(record: Stage05Memory): Promise<void> {
  const run = newestRun(record)
  const isMissing =
    record.base &&
    !record.isHandedOn &&
    isStageDone(record.stage) &&
    !record.stage.carried &&
    !elsewhereOf(record)
  if (!run || !isMissing) return Promise.resolve()

  const send = async () => {
    const { taken, lines } = await handOnPlan(record, run)
    if (taken) store.log(record, run, lines)
    handingOn.delete(record)
  }
  // With null, the requests carry no claim on a run: the one that has made the plan is over.
  const sending = handingOn.get(record) ?? inWorkspace(record.workspaceId, () => inDrive(null, send))
  handingOn.set(record, sending)
  return sending
}

// ── The agent’s plan ─────────────────────────────────────────────────────────────────────────────────────────────

/** Has an agent write the plan file, and logs what it says. */
async function generate(record: Stage05Memory, drive: Drive, tree: Tree): Promise<void> {
  // The SPEC is only read where there is no features document.
  const spec = record.product ? null : record.spec
  const featuresName = featuresDoc(record)
  const sources = [record.product ? featuresName : spec && 'SPEC.md', record.design && 'DESIGN.md'].filter(
    Boolean,
  )
  if (!sources.length) {
    throw new Error(`There is no approved ${featuresName}, SPEC.md or DESIGN.md to plan from.`)
  }
  drive.say(`Reading ${sources.join(' and ')}…`)
  const [product = null, design = null, specText = null] = await Promise.all(
    [record.product, record.design, spec].map(document => readDocument(document)),
  )
  if (product) record.scope = parseScope(product.content)

  const path = join(tree.path, PLAN_FILE)
  const stampBefore = await stampOf(path)
  const begun = await begunPhases(record.project.id)
  const basis = await basisOf(record.project)

  // What is built already may have to be changed: for features that read otherwise now, and for another design.
  const changes = product ? await changesSince(record, product, begun) : []
  const builtDesignVersion = record.handedOnPlan?.designVersion
  const isRedesigned = Boolean(
    changes.length && design && builtDesignVersion && design.version > builtDesignVersion,
  )

  const scope = [...record.scope, ...changes]
  const sourcesOfPlan = { product, design, spec: specText, begun, changes, isRedesigned, ...basis }

  const readPlan = async ({ engine }: AgentTurnResult) => {
    const isWritten = (await stampOf(path)) !== stampBefore
    const text = isWritten ? await readStageFile(targetOf(record), PLAN_FILE) : null
    if (text === null) throw new Error(`${AGENT_PRODUCT[engine]} finished without writing ${PLAN_FILE}.`)
    const agentsPlan = parsePlan(text, scope, begun.length)
    if (!agentsPlan) throw unreadable(PLAN_FILE, text, 'a build plan')
    const completePlan = keepBegun(agentsPlan, begun, scope, record.handedOnPlan?.extra)
    const plan = withChanges(completePlan, changes, { isRedesigned })
    store.log(record, drive.run, [line.event({ type: 'plan', plan })])

    // Replaces what the agent has written there, so that it isn't taken for somebody's edit of the plan.
    const planFile = planFiles(record).find(file => file.path === PLAN_FILE)
    if (planFile) await writeInside(tree.path, planFile.path, planFile.content)
  }
  await askAndRead(
    (again, onAnswer) => askForPlan(record, drive, tree, sourcesOfPlan, again, onAnswer),
    readPlan,
  )
}

/**
 * What has changed in the begun features since the plan that was handed on: they are built as that plan's documents had them.
 */
async function changesSince(
  { product, scope, handedOnPlan }: Stage05Memory,
  { content, version }: DocumentText,
  begun: readonly BegunPhase[],
): Promise<Change[]> {
  if (!begun.length || !scope.length || !product || !handedOnPlan?.productVersion) return []
  const artifact = { ...product, currentVersion: version }
  const before = await textsAt(artifact, handedOnPlan.productVersion, content)
  return changesOf({ before, now: parseFeatureTexts(content) }, scope, begun, handedOnPlan.extra)
}

/** What the new plan builds on: nothing, the code of an iteration that was given up, or a product that people use. */
async function basisOf(project: Project): Promise<Pick<Planning, 'iteration' | 'isUnreleased'>> {
  const iteration = planIteration(project)
  const isUnreleased = iteration !== null && !(await isReleased(project))
  return { iteration: isUnreleased ? null : iteration, isUnreleased }
}

type PlanSources = Pick<
  Planning,
  'product' | 'design' | 'spec' | 'begun' | 'changes' | 'isRedesigned' | 'iteration' | 'isUnreleased'
>

/** `again` is set when the agent is asked once more, because its first plan couldn't be read. */
function askForPlan(
  record: Stage05Memory,
  drive: Drive,
  tree: Tree,
  sources: PlanSources,
  again: SecondAttempt | null,
  onAnswer: Ask['onAnswer'],
) {
  const screens = sources.product || sources.spec ? [] : ['.vask/design/screens.json']
  const possibleFiles = [`${SPECS}/SPEC.md`, `${SPECS}/architecture.md`, ...screens]
  const prompt = generatePrompt({
    ...sources,
    features: record.scope,
    current: planOf(record),
    feedback: record.newestRequest?.feedback ?? null,
    files: possibleFiles.filter(path => existsSync(join(tree.path, path))),
    stages: record.project.stages,
    premise: record.project.premise || record.project.description,
    featuresDoc: featuresDoc(record),
  })
  const ask = {
    purpose: 'plan',
    activity: ({ name }: { name: string }) => `${name} is reading the inputs…`,
    integrations: 'spec',
    ...promptsOf(prompt, again),
    tools: FILE_TOOLS,
    appendSystemPrompt: planProtocol(featuresDoc(record)),
  } as const
  return converse(store, record, drive, tree, () => ask, {
    conversation: again?.conversation,
    onAnswer,
    retried: notice => line.tool(retryNote(notice)),
  })
}

/** Why even an automatic gate has to wait for a person. */
function holdReasonsOf(record: Stage05Memory): string[] {
  const reasons: string[] = []
  const unplanned = unplannedOf(record)
  if (unplanned.length) {
    const missing = plural(unplanned.length, 'feature isn’t', 'features aren’t')
    reasons.push(`${missing} in any phase: ${unplanned.join(', ')}`)
  }
  for (const assumption of planOf(record)?.assumptions ?? []) {
    if (!assumption.confirmed && isGranted(assumption)) reasons.push(`Not confirmed yet: ${assumption.text}`)
  }
  return reasons.map(reason => reason.slice(0, LONGEST_REASON))
}

/** The names of the features that stand in no phase. */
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
  const size = plan ? planSize(plan) : ''
  return {
    subject: `docs(stage-${pad2(record.stage.number)}): ${verb} the build phases (${size})`,
    body: record.newestRequest?.feedback ?? null,
  }
}

// ── The plan’s files ─────────────────────────────────────────────────────────────────────────────────────────────

/** The plan's files with their contents, as the repository gets them. None before there is a plan. */
export function planFiles(record: Stage05Memory): { path: string; content: string }[] {
  const plan = planOf(record)
  const content = documentOf(record, plan)
  if (!plan || content === null) return []
  return [
    { path: PLAN_FILE, content: renderPlanJson(plan, featuresOf(record)) },
    { path: DOCUMENT_PATH, content },
  ]
}

/** Uploads Build-plan.md, unless the service has the same text already. */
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
