// Stage 02 turns the approved SPEC into the features of a release: an agent writes the list, the user curates it, and the
// features document says what came out.

import { join } from 'node:path'
import { AGENT_PRODUCT, type AgentTurnResult, FILE_TOOLS } from '../../../agents'
import { ok } from '../../../core/result'
import { commitFiles, readStageFile, type Tree } from '../../../git'
import { ownVersions } from '../../../pipeline'
import { listBacklog, listIterations } from '../../../session'
import type { BacklogItem, FeatureChoice, Run } from '../../../session/records'
import { settle } from '../../common/decisions'
import { digestOf, fileOf, readDocument, stampOf, upload } from '../../common/documents'
import type { Drive } from '../../common/drive'
import { line } from '../../common/log'
import { exportToVault } from '../../common/obsidian'
import { type Again, orOnceMore, promptsOf, unreadable } from '../../common/once-more'
import { pad2, targetOf } from '../../common/record'
import { retryNote } from '../../common/retries'
import { finish, SOMEBODY_STOPPED, stoppedBeforeReview } from '../../common/runs'
import { resume, type StepDriver } from '../../common/steps'
import { stageStore } from '../../common/store'
import type { StageStore } from '../../common/store-types'
import { plural } from '../../common/text'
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
  place,
  productOf,
  reservedOf,
  rowsOf,
  type Stage02Memory,
  shippedIn,
  view,
  waits,
} from './memory'
import { FEATURES_FILE, featuresProtocol, generatePrompt } from './prompts'

export const store: StageStore<'features', Stage02Memory> = stageStore<'features', Stage02Memory>({
  kind: 'features',
  name: 'Features',
  busy: 'The feature list is still being built.',
  blank,
  place,
  async load(r) {
    const [before, upcoming] = await Promise.all([shippedBefore(r), upcomingOf(r)])
    Object.assign(r, before, { upcoming })
    return ok(null)
  },
  fold,
  keep: ({ missingRepository }) => ({ missingRepository }),
  loaded(r) {
    resume(r)
    // Who has stopped it may be anybody, and the screen takes a cancel for its user's own.
    if (phaseOf(r) === 'review' && stoppedBeforeReview(r)) r.error ??= SOMEBODY_STOPPED
  },
  view,
  waits,
  approves,
  approvedFiles: async r => (r.product ? [await fileOf(productPath(r), r.product)] : []),
})

/** As the newest run was told, or as the iterations themselves say. */
async function shippedBefore(r: Stage02Memory): Promise<Pick<Stage02Memory, 'shipped' | 'isFirstRelease'>> {
  const told = r.runs.map(run => shippedIn(run.inputs?.shipped)).findLast(features => features.length)
  const iteration = iterationOf(r)
  if (told || iteration === null) return { shipped: told ?? [], isFirstRelease: false }
  const listed = await listIterations(r.project.id)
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
async function upcomingOf(r: Stage02Memory): Promise<BacklogItem[]> {
  const iteration = iterationOf(r)
  if (iteration === null || r.runs.length) return []
  const listed = await listBacklog(r.project.id)
  if (!listed.ok) return []
  return listed.data.filter(
    ({ status, targetIteration }) =>
      status === 'open' || (status === 'scheduled' && targetIteration === iteration),
  )
}

export const driver: StepDriver<'features', Stage02Memory> = {
  store,
  fits: r => !r.base.length,
  async work(r, drive, tree) {
    const { run, say } = drive
    const shipped = shippedIn(run.inputs?.shipped)
    if (shipped.length) r.shipped = shipped
    await settle(r)
    if (r.isDue) await generate(r, drive, tree)
    say(`Saving ${docName(r)}…`)
    await saveProduct(r, run, `Run #${run.number}`)
    say('Committing…')
    const list = { path: FEATURES_FILE, content: await readStageFile(targetOf(r), FEATURES_FILE) }
    // The stage's branch tells of a commit that fails, and the next one takes it along.
    const wording = { ...generationMessage(r), run }
    await commitFiles(targetOf(r), wording, [list, ...productFiles(r)], { isMade: true }).catch(() => {})
    const outputs = ownVersions(r.stage.number, [r.product])
    const featureSelection = selectionOf(r)
    await finish(store, r, run, { costUsd: r.costs[run.number] ?? 0, outputs, featureSelection })
  },
}

const LONGEST = { name: 120, description: 2000 }

/** What the iteration brings, and what waits for a later one. */
export const selectionOf = (r: Stage02Memory): FeatureChoice[] =>
  rowsOf(r).map(({ id, included, name, description, answers }) => ({
    featureId: id,
    included,
    movedToBacklog: !included,
    name: name.trim().slice(0, LONGEST.name),
    description: description.trim().slice(0, LONGEST.description),
    ...(answers && { answers }),
  }))

async function generate(r: Stage02Memory, drive: Drive, tree: Tree): Promise<void> {
  if (!r.spec) throw new Error('Stage 01 has no SPEC.md yet.')
  drive.say(`Reading SPEC.md v${r.spec.currentVersion}…`)
  const { content: spec } = await readDocument(r.spec)
  const path = join(tree.path, FEATURES_FILE)
  const before = await stampOf(path)
  await orOnceMore(
    (again, onAnswer) => askForFeatures(r, drive, tree, spec, again, onAnswer),
    async ({ engine }: AgentTurnResult) => {
      const isWritten = (await stampOf(path)) !== before
      const text = isWritten ? await readStageFile(targetOf(r), FEATURES_FILE) : null
      if (text === null) {
        throw new Error(`${AGENT_PRODUCT[engine]} finished without writing ${FEATURES_FILE}.`)
      }
      const list = parseFeatures(text, reservedOf(r))
      if (!list) throw unreadable(FEATURES_FILE, text, 'a feature list')
      store.log(r, drive.run, [
        line.event({ type: 'generated', summary: list.summary, count: list.features.length }),
        ...list.features.map(item => line.event({ type: 'feature', item })),
      ])
    },
  )
}

function askForFeatures(
  r: Stage02Memory,
  drive: Drive,
  tree: Tree,
  spec: string,
  again: Again | null,
  onAnswer: Ask['onAnswer'],
) {
  const rows = rowsOf(r)
  const iteration = r.isFirstRelease ? null : iterationOf(r)
  const whole = generatePrompt({
    spec,
    specVersion: r.spec?.currentVersion ?? 1,
    inputs: inputsOf(r),
    current: rows.length ? rows : null,
    feedback: r.asked?.feedback ?? null,
    backlog: backlogOf(drive.run),
    shipped: r.shipped,
    iteration,
  })
  const ask = {
    purpose: 'features',
    integrations: 'spec',
    ...promptsOf(whole, again),
    tools: FILE_TOOLS,
    appendSystemPrompt: featuresProtocol(deltaOf(iteration, r.shipped)),
  } as const
  return converse(store, r, drive, tree, () => ask, {
    conversation: again?.conversation,
    onAnswer,
    retried: notice => line.tool(retryNote(notice)),
  })
}

function generationMessage(r: Stage02Memory): { subject: string; body: string } {
  const { instructions, targetRelease } = inputsOf(r)
  const verb = r.generations > 1 ? 'regenerate' : 'generate'
  const body = [
    r.asked?.feedback,
    instructions && `Instructions: ${instructions}`,
    `Target release: ${targetRelease}`,
  ]
  return {
    subject: `docs(stage-${pad2(r.stage.number)}): ${verb} the feature list (${plural(r.base.length, 'feature')})`,
    body: body.filter(Boolean).join('\n\n'),
  }
}

// ── The features document ────────────────────────────────────────────────────────────────────────────────────────

const productPath = (r: Stage02Memory) => `.vask/specs/${docFile(r)}`

/** As it stands in the repository, once there is a list. */
export function productFiles(r: Stage02Memory, content = productOf(r)): { path: string; content: string }[] {
  return content === null ? [] : [{ path: productPath(r), content }]
}

/** Uploads the document when the list has changed it. */
export async function saveProduct(r: Stage02Memory, run: Run, note: string): Promise<void> {
  const content = productOf(r)
  if (content === null) return
  const sha256 = digestOf(content)
  if (r.product && r.saved === sha256) return
  const file = docName(r)
  // The document may have been stored just before something broke.
  if (r.product?.checksum !== sha256) r.product = await upload(r, r.product, { file, content, note, run })
  const { id: artifactId, currentVersion: version } = r.product
  store.log(r, run, [line.event({ type: 'artifact', file, artifactId, version, sha256 })])
  void exportToVault(store, r, run, [{ file, content }])
}
