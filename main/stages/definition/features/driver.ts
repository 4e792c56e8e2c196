// Stage 02 turns the approved SPEC into the features of a release: an agent writes the list, the user curates it, and the
// features document says what came out.

import { join } from 'node:path'
import { plural } from '../../../../common/amounts'
import { AGENT_PRODUCT, type AgentTurnResult, FILE_TOOLS } from '../../../agents'
import { ok } from '../../../core/result'
import { commitFiles, readStageFile, type Tree } from '../../../git'
import { ownVersions } from '../../../pipeline'
import { listBacklog, listIterations } from '../../../session'
import type { BacklogItem, FeatureChoice, Run } from '../../../session/records'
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
  docFile,
  docName,
  fold,
  inputsOf,
  iterationOf,
  phaseOf,
  productOf,
  reservedOf,
  rowsOf,
  type Stage02Memory,
  shippedIn,
  takeArtifacts,
  view,
  waits,
} from './memory'
import { FEATURES_FILE, featuresProtocol, generatePrompt } from './prompts'

export const store: StageStore<'features', Stage02Memory> = stageStore<'features', Stage02Memory>({
  kind: 'features',
  name: 'Features',
  busy: 'The feature list is still being built.',
  blank,
  takeArtifacts,
  async load(record) {
    const [before, upcoming] = await Promise.all([shippedBefore(record), upcomingOf(record)])
    Object.assign(record, before, { upcoming })
    return ok(null)
  },
  fold,
  keepOnReload: ({ missingRepository }) => ({ missingRepository }),
  onLoaded(record) {
    resumeStep(record)
    // Who has stopped it may be anybody, and the screen takes a cancel for its user's own.
    if (phaseOf(record) === 'review' && stoppedBeforeReview(record)) record.error ??= SOMEBODY_STOPPED
  },
  view,
  waits,
  approves,
  approvedFiles: async record => (record.product ? [await fileOf(productPath(record), record.product)] : []),
})

/** As the newest run was told, or as the iterations themselves say. */
async function shippedBefore(
  record: Stage02Memory,
): Promise<Pick<Stage02Memory, 'shipped' | 'isFirstRelease'>> {
  const told = record.runs.map(run => shippedIn(run.inputs?.shipped)).findLast(features => features.length)
  const iteration = iterationOf(record)
  if (told || iteration === null) return { shipped: told ?? [], isFirstRelease: false }
  const listed = await listIterations(record.project.id)
  if (!listed.ok) return { shipped: [], isFirstRelease: false }
  const released = listed.data
    .filter(({ number, shippedAt }) => number < iteration && shippedAt)
    .sort((one, other) => one.number - other.number)
  return {
    shipped: released.flatMap(({ number, features }) => shippedIn(features, number)),
    isFirstRelease: !released.length,
  }
}

/** Until a run has been given them. */
async function upcomingOf(record: Stage02Memory): Promise<BacklogItem[]> {
  const iteration = iterationOf(record)
  if (iteration === null || record.runs.length) return []
  const listed = await listBacklog(record.project.id)
  if (!listed.ok) return []
  return listed.data.filter(
    ({ status, targetIteration }) =>
      status === 'open' || (status === 'scheduled' && targetIteration === iteration),
  )
}

export const driver: StepDriver<'features', Stage02Memory> = {
  store,
  fits: record => !record.base.length,
  async work(record, drive, tree) {
    const { run, say } = drive
    const shipped = shippedIn(run.inputs?.shipped)
    if (shipped.length) record.shipped = shipped
    await commitDecisions(record)
    if (record.isDue) await generate(record, drive, tree)
    say(`Saving ${docName(record)}…`)
    await saveProduct(record, run, `Run #${run.number}`)
    say('Committing…')
    const list = { path: FEATURES_FILE, content: await readStageFile(targetOf(record), FEATURES_FILE) }
    // The stage's branch tells of a commit that fails, and the next one takes it along.
    const wording = { ...generationMessage(record), run }
    await commitFiles(targetOf(record), wording, [list, ...productFiles(record)], {
      isGenerated: true,
    }).catch(() => {})
    const outputs = ownVersions(record.stage.number, [record.product])
    const featureSelection = selectionOf(record)
    await completeRun(store, record, run, {
      costUsd: record.costs[run.number] ?? 0,
      outputs,
      featureSelection,
    })
  },
}

const LONGEST = { name: 120, description: 2000 }

/** What the iteration brings, and what waits for a later one. */
export const selectionOf = (record: Stage02Memory): FeatureChoice[] =>
  rowsOf(record).map(({ id, included, name, description, answers }) => ({
    featureId: id,
    included,
    movedToBacklog: !included,
    name: name.trim().slice(0, LONGEST.name),
    description: description.trim().slice(0, LONGEST.description),
    ...(answers && { answers }),
  }))

async function generate(record: Stage02Memory, drive: Drive, tree: Tree): Promise<void> {
  if (!record.spec) throw new Error('Stage 01 has no SPEC.md yet.')
  drive.say(`Reading SPEC.md v${record.spec.currentVersion}…`)
  const { content: spec } = await readDocument(record.spec)
  const path = join(tree.path, FEATURES_FILE)
  const before = await stampOf(path)
  await askAndRead(
    (again, onAnswer) => askForFeatures(record, drive, tree, spec, again, onAnswer),
    async ({ engine }: AgentTurnResult) => {
      const isWritten = (await stampOf(path)) !== before
      const text = isWritten ? await readStageFile(targetOf(record), FEATURES_FILE) : null
      if (text === null) {
        throw new Error(`${AGENT_PRODUCT[engine]} finished without writing ${FEATURES_FILE}.`)
      }
      const list = parseFeatures(text, reservedOf(record))
      if (!list) throw unreadable(FEATURES_FILE, text, 'a feature list')
      store.log(record, drive.run, [
        line.event({ type: 'generated', summary: list.summary, count: list.features.length }),
        ...list.features.map(item => line.event({ type: 'feature', item })),
      ])
    },
  )
}

function askForFeatures(
  record: Stage02Memory,
  drive: Drive,
  tree: Tree,
  spec: string,
  again: SecondAttempt | null,
  onAnswer: Ask['onAnswer'],
) {
  const rows = rowsOf(record)
  const iteration = record.isFirstRelease ? null : iterationOf(record)
  const whole = generatePrompt({
    spec,
    specVersion: record.spec?.currentVersion ?? 1,
    inputs: inputsOf(record),
    current: rows.length ? rows : null,
    feedback: record.asked?.feedback ?? null,
    backlog: backlogOf(drive.run),
    shipped: record.shipped,
    iteration,
  })
  const ask = {
    purpose: 'features',
    integrations: 'spec',
    ...promptsOf(whole, again),
    tools: FILE_TOOLS,
    appendSystemPrompt: featuresProtocol(deltaOf(iteration, record.shipped)),
  } as const
  return converse(store, record, drive, tree, () => ask, {
    conversation: again?.conversation,
    onAnswer,
    retried: notice => line.tool(retryNote(notice)),
  })
}

function generationMessage(record: Stage02Memory): { subject: string; body: string } {
  const { instructions, targetRelease } = inputsOf(record)
  const verb = record.generations > 1 ? 'regenerate' : 'generate'
  const body = [
    record.asked?.feedback,
    instructions && `Instructions: ${instructions}`,
    `Target release: ${targetRelease}`,
  ]
  return {
    subject: `docs(stage-${pad2(record.stage.number)}): ${verb} the feature list (${plural(record.base.length, 'feature')})`,
    body: body.filter(Boolean).join('\n\n'),
  }
}

// ── The features document ────────────────────────────────────────────────────────────────────────────────────────

const productPath = (record: Stage02Memory) => `.vask/specs/${docFile(record)}`

/** As it stands in the repository, once there is a list. */
export function productFiles(
  record: Stage02Memory,
  content = productOf(record),
): { path: string; content: string }[] {
  return content === null ? [] : [{ path: productPath(record), content }]
}

/** Uploads the document when the list has changed it. */
export async function saveProduct(record: Stage02Memory, run: Run, note: string): Promise<void> {
  const content = productOf(record)
  if (content === null) return
  const sha256 = digestOf(content)
  if (record.product && record.saved === sha256) return
  const file = docName(record)
  // The document may have been stored just before something broke.
  if (record.product?.checksum !== sha256) {
    record.product = await uploadDocument(record, record.product, { file, content, note, run })
  }
  const { id: artifactId, currentVersion: version } = record.product
  store.log(record, run, [line.event({ type: 'artifact', file, artifactId, version, sha256 })])
  void exportToVault(store, record, run, [{ file, content }])
}
