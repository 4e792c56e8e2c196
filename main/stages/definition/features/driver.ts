// Stage 02 turns the approved SPEC into the features of a release. An agent writes a list of them, the user edits it,
// and the result is written into the features document (PRODUCT.md). Here stand the stage's store, and what a run of it
// does.

import { join } from 'node:path'
import { plural } from '../../../../common/amounts'
import { AGENT_PRODUCT, type AgentTurnResult, FILE_TOOLS } from '../../../agents'
import { ok } from '../../../core/result'
import { commitFiles, readStageFile, type Tree } from '../../../git'
import { ownVersions } from '../../../pipeline'
import { getArtifactContent, getFeatureInputs, listIterations } from '../../../session'
import type { FeatureChoice, Run, RunInputs } from '../../../session/records'
import { commitDecisions } from '../../common/decisions'
import { digestOf, fileOf, readDocument, stampOf, uploadDocument } from '../../common/documents'
import type { Drive } from '../../common/drive'
import { line } from '../../common/log'
import { exportToVault } from '../../common/obsidian'
import { askAndRead, promptsOf, type SecondAttempt, unreadable } from '../../common/once-more'
import { pad2, targetOf } from '../../common/record'
import { retryNote } from '../../common/retries'
import { completeRun, SOMEBODY_STOPPED, stoppedBeforeReview } from '../../common/runs'
import { resumeStep, type StepDriver } from '../../common/steps'
import { stageStore } from '../../common/store'
import type { StageStore } from '../../common/store-types'
import { type Ask, converse } from '../../common/turn'
import { parseFeatures } from './fields'
import { deltaOf } from './list'
import {
  approves,
  backlogOf,
  blank,
  docFileName,
  docName,
  fold,
  inputsOf,
  iterationOf,
  phaseOf,
  productOf,
  readShipped,
  reservedIdsOf,
  rowsOf,
  type Stage02Memory,
  takeArtifacts,
  view,
  waits,
} from './memory'
import { decisionsIn } from './own-document'
import { FEATURES_FILE, featuresProtocol, generatePrompt } from './prompts'

export const store: StageStore<'features', Stage02Memory> = stageStore<'features', Stage02Memory>({
  kind: 'features',
  name: 'Features',
  busy: 'The feature list is still being built.',
  blank,
  takeArtifacts,
  async load(record) {
    await readProduct(record)
    return ok(null)
  },
  fold,
  keepOnReload: ({ missingRepository }) => ({ missingRepository }),
  onLoaded(record) {
    // What had failed, or was cut off when the application ended, is offered to go on with.
    resumeStep(record)
    // Anybody may have stopped the run. The screen shows an error that says "canceled" as the user's own doing.
    if (phaseOf(record) === 'review' && stoppedBeforeReview(record)) record.error ??= SOMEBODY_STOPPED
  },
  view,
  waits,
  approves,
  approvedFiles: async record => (record.product ? [await fileOf(productPath(record), record.product)] : []),
})

/**
 * Reads what earlier iterations have released and built. A run is given that when it starts. Before the first one, the
 * service tells what it will be given.
 */
async function readProduct(record: Stage02Memory): Promise<void> {
  for (const { inputs } of record.runs) takeProduct(record, inputs)
  const iteration = iterationOf(record)
  if (iteration === null || record.shipped.length) return

  const [upcoming, iterations] = await Promise.all([
    record.runs.length ? null : getFeatureInputs(record.project.id),
    listIterations(record.project.id),
  ])
  if (upcoming?.ok) {
    takeProduct(record, upcoming.data)
    record.upcomingBacklog = upcoming.data.backlog
  }
  record.isFirstRelease =
    iterations.ok && !iterations.data.some(({ number, shippedAt }) => number < iteration && shippedAt)
}

/** Takes over what the run is given of the product. A run of the first iteration is given nothing. */
function takeProduct(record: Stage02Memory, { shipped, built }: Partial<RunInputs> = {}): void {
  if (shipped?.length) record.shipped = readShipped(shipped)
  if (built) record.built = readShipped(built)
}

// ── What a run does ──────────────────────────────────────────────────────────────────────────────────────────────

export const driver: StepDriver<'features', Stage02Memory> = {
  store,
  // Only the first list may be made in a run that is open already. Each further one gets a run of its own.
  fits: record => !record.base.length,
  async work(record, drive, tree) {
    const { run, say } = drive
    takeProduct(record, run.inputs)
    await commitDecisions(record)
    if (record.isListDue) await generate(record, drive, tree)

    say(`Saving ${docName(record)}…`)
    await saveProduct(record, run, `Run #${run.number}`)

    say('Committing…')
    const list = { path: FEATURES_FILE, content: await readStageFile(targetOf(record), FEATURES_FILE) }
    const files = [list, ...productFiles(record)]
    const message = { ...generationMessage(record), run }
    // A commit may fail: the state of the stage's branch tells the user, and the next commit takes the files along.
    await commitFiles(targetOf(record), message, files, { isGenerated: true }).catch(() => {})

    const outputs = ownVersions(record.stage.number, [record.product])
    const featureSelection = selectionOf(record)
    await completeRun(store, record, run, {
      costUsd: record.costs[run.number] ?? 0,
      outputs,
      featureSelection,
    })
  },
}

/** In characters, as the service takes them. */
const LONGEST = { name: 120, description: 2000 }

/** For the service: which features the release brings, and which ones go to the backlog. */
export const selectionOf = (record: Stage02Memory): FeatureChoice[] =>
  rowsOf(record).map(({ id, included, name, description, answers }) => ({
    featureId: id,
    included,
    movedToBacklog: !included,
    name: name.trim().slice(0, LONGEST.name),
    description: description.trim().slice(0, LONGEST.description),
    ...(answers && { answers }),
  }))

/** Has the agent write the feature list, and puts it into the log. */
async function generate(record: Stage02Memory, drive: Drive, tree: Tree): Promise<void> {
  if (!record.spec) throw new Error('Stage 01 has no SPEC.md yet.')
  drive.say(`Reading SPEC.md v${record.spec.currentVersion}…`)
  const { content: spec } = await readDocument(record.spec)

  const path = join(tree.path, FEATURES_FILE)
  const stampBefore = await stampOf(path)
  const readList = async ({ engine }: AgentTurnResult) => {
    const isWritten = (await stampOf(path)) !== stampBefore
    const text = isWritten ? await readStageFile(targetOf(record), FEATURES_FILE) : null
    if (text === null) {
      throw new Error(`${AGENT_PRODUCT[engine]} finished without writing ${FEATURES_FILE}.`)
    }
    const list = parseFeatures(text, reservedIdsOf(record))
    if (!list) throw unreadable(FEATURES_FILE, text, 'a feature list')
    store.log(record, drive.run, [
      line.event({ type: 'generated', summary: list.summary, count: list.features.length }),
      ...list.features.map(item => line.event({ type: 'feature', item })),
    ])
  }

  await askAndRead(
    (second, onAnswer) => askForFeatures(record, drive, tree, { spec, second, onAnswer }),
    readList,
  )
}

interface FeatureRequest {
  /** The text of SPEC.md. */
  spec: string
  /** Null: this is the first attempt. */
  second: SecondAttempt | null
  onAnswer: Ask['onAnswer']
}

function askForFeatures(
  record: Stage02Memory,
  drive: Drive,
  tree: Tree,
  { spec, second, onAnswer }: FeatureRequest,
) {
  const features = rowsOf(record)
  const iteration = record.isFirstRelease ? null : iterationOf(record)
  const wholeTask = generatePrompt({
    spec,
    specVersion: record.spec?.currentVersion ?? 1,
    inputs: inputsOf(record),
    current: features.length ? features : null,
    feedback: record.lastRequest?.feedback ?? null,
    backlog: backlogOf(drive.run),
    shipped: record.shipped,
    built: record.built,
    iteration,
  })
  const ask = {
    purpose: 'features',
    integrations: 'spec',
    ...promptsOf(wholeTask, second),
    tools: FILE_TOOLS,
    appendSystemPrompt: featuresProtocol(deltaOf(iteration, record.shipped)),
  } as const
  return converse(store, record, drive, tree, () => ask, {
    conversation: second?.conversation,
    onAnswer,
    retried: notice => line.tool(retryNote(notice)),
  })
}

/** The message of the commit that brings a new list. */
function generationMessage(record: Stage02Memory): { subject: string; body: string } {
  const { instructions, targetRelease } = inputsOf(record)
  const verb = record.listCount > 1 ? 'regenerate' : 'generate'
  const count = plural(record.base.length, 'feature')
  const body = [
    record.lastRequest?.feedback,
    instructions && `Instructions: ${instructions}`,
    `Target release: ${targetRelease}`,
  ]
  return {
    subject: `docs(stage-${pad2(record.stage.number)}): ${verb} the feature list (${count})`,
    body: body.filter(Boolean).join('\n\n'),
  }
}

// ── The features document ────────────────────────────────────────────────────────────────────────────────────────

const productPath = (record: Stage02Memory) => `.vask/specs/${docFileName(record)}`

/** The features document as a file of the repository. Empty as long as there is no list. */
export function productFiles(
  record: Stage02Memory,
  content = productOf(record),
): { path: string; content: string }[] {
  return content === null ? [] : [{ path: productPath(record), content }]
}

/**
 * The text of a version that somebody has uploaded: that version is the one that is approved, so it must be the one
 * that is merged. Undefined: the newest version is the stage's own.
 */
export async function uploadedText({ product, savedChecksum }: Stage02Memory): Promise<string | undefined> {
  if (!product || product.checksum === savedChecksum) return undefined
  const uploaded = await getArtifactContent(product.id)
  if (!uploaded.ok) throw new Error(uploaded.error.message)
  return uploaded.data
}

/** Has the list follow the document that somebody has uploaded, if there is one. */
async function followUploaded(record: Stage02Memory, run: Run): Promise<void> {
  const text = await uploadedText(record)
  if (text === undefined || !record.product) return
  const builtIds = [...record.shipped, ...record.built].map(({ id }) => id)
  const decisions = decisionsIn(text, rowsOf(record), builtIds)
  if (!decisions.length) return

  store.log(
    record,
    run,
    decisions.map(decision => line.event({ type: 'decision', decision })),
  )
  // The list has nothing that is still to be saved: their document stays the newest.
  const { id: artifactId, currentVersion: version } = record.product
  const sha256 = digestOf(productOf(record) ?? '')
  store.log(record, run, [
    line.event({ type: 'artifact', file: docName(record), artifactId, version, sha256 }),
  ])
}

/**
 * Uploads the features document, unless it was already uploaded as it is now. `note` says in the list of versions what
 * is new.
 */
export async function saveProduct(record: Stage02Memory, run: Run, note: string): Promise<void> {
  const content = productOf(record)
  if (content === null) return
  const sha256 = digestOf(content)
  if (record.product && record.savedChecksum === sha256) return followUploaded(record, run)

  const file = docName(record)
  // An earlier attempt may have uploaded it, and failed before it could write that into the log.
  if (record.product?.checksum !== sha256) {
    record.product = await uploadDocument(record, record.product, { file, content, note, run })
  }

  const { id: artifactId, currentVersion: version } = record.product
  store.log(record, run, [line.event({ type: 'artifact', file, artifactId, version, sha256 })])
  void exportToVault(store, record, run, [{ file, content }])
}
