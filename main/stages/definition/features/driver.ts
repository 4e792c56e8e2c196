// Stage 02 turns the approved SPEC into the features of a release: an agent writes the list, the user curates it, and the
// features document says what came out.

import { join } from 'node:path'
import {
  AGENT_NAME,
  AGENT_PRODUCT,
  type AgentTurnResult,
  chooseAgent,
  stageIntegrations,
} from '../../../agents'
import type { Env } from '../../../core/platform'
import { replaceFile } from '../../../core/replace-file'
import { commitStage, placeInside, readInside } from '../../../git'
import { ownVersions } from '../../../pipeline'
import { getArtifactContent, listIterations } from '../../../session'
import type { Run, RunLogChunk } from '../../../session/records'
import { settle } from '../../common/decisions'
import { digestOf, stampOf, upload } from '../../common/documents'
import { line } from '../../common/log'
import { exportToVault } from '../../common/obsidian'
import { retryNote } from '../../common/retries'
import { review } from '../../common/runs'
import { pad2, targetOf } from '../../common/stage-record'
import { isLeftOpen, resume, type StepDriver, tell } from '../../common/steps'
import { type StageStore, stageStore } from '../../common/store'
import { turn } from '../../common/turn'
import type { Job } from '../../common/work'
import { parseFeatures } from './fields'
import { deltaOf } from './list'
import {
  backlogOf,
  blank,
  docFile,
  docName,
  fold,
  inputsOf,
  iterationOf,
  place,
  productOf,
  reservedOf,
  rowsOf,
  type Stage02Memory,
  shippedIn,
  view,
} from './memory'
import { FEATURES_FILE, featuresProtocol, generatePrompt } from './prompts'
import type { ShippedFeature, Stage02View } from './records'

const TOOLS = 'Read,Write,Edit,Glob,Grep'

export const store: StageStore<Stage02Memory, Stage02View> = stageStore<Stage02Memory, Stage02View>({
  kind: 'features',
  name: 'Features',
  blank,
  place,
  async load(r) {
    r.shipped = await shippedBefore(r)
    return resume(store, r, fold)
  },
  keep: ({ missingRepository }) => ({ missingRepository }),
  unsettled: isLeftOpen,
  view,
})

/** As the newest run was told, or as the iterations themselves say. */
async function shippedBefore(r: Stage02Memory): Promise<ShippedFeature[]> {
  const told = r.runs.map(run => shippedIn(run.inputs?.shipped)).findLast(features => features.length)
  const iteration = iterationOf(r)
  if (told || iteration === null) return told ?? []
  const listed = await listIterations(r.project.id)
  if (!listed.ok) return []
  return listed.data
    .filter(({ number }) => number < iteration)
    .sort((one, other) => one.number - other.number)
    .flatMap(({ number, features }) => shippedIn(features, number))
}

export const driver: StepDriver<Stage02Memory, Stage02View> = {
  store,
  fold,
  unsaved: 'Couldn’t save to the run log',
  fits: r => !r.base.length,
  async work(r, run, job, env) {
    const shipped = shippedIn(run.inputs?.shipped)
    if (shipped.length) r.shipped = shipped
    await settle(r)
    if (r.isDue) await tell(driver, r, run, await generate(r, run, job, env))
    job.say(`Saving ${docName(r)}…`)
    await saveProduct(r, run, `Run #${run.number}`)
    job.say('Committing…')
    await commitStage(targetOf(r), { ...generationMessage(r), run }, { env })
    const outputs = ownVersions(r.stage.number, [r.product])
    await review(store, r, run, { costUsd: r.costs[run.number] ?? 0, outputs })
  },
}

/** Gives the lines that make the agent's list the new one. */
async function generate(r: Stage02Memory, run: Run, job: Job, env: Env): Promise<RunLogChunk[]> {
  if (!r.spec) throw new Error('Stage 01 has no SPEC.md yet.')
  job.say(`Reading SPEC.md v${r.spec.currentVersion}…`)
  const spec = await getArtifactContent(r.spec.id)
  if (!spec.ok) throw new Error(`Couldn’t read SPEC.md: ${spec.error.message}`)
  const checkout = targetOf(r).checkout.path
  const path = join(checkout, FEATURES_FILE)
  const before = await stampOf(path)
  const { engine } = await askAgent(r, run, job, env, spec.data)
  const text = (await stampOf(path)) === before ? null : await readInside(checkout, FEATURES_FILE)
  if (text === null) throw new Error(`${AGENT_PRODUCT[engine]} finished without writing ${FEATURES_FILE}.`)
  const list = parseFeatures(text, reservedOf(r))
  if (!list) throw new Error(`${FEATURES_FILE} isn’t a feature list Plovin can read.`)
  return [
    line.event({ type: 'generated', summary: list.summary, count: list.features.length }),
    ...list.features.map(item => line.event({ type: 'feature', item })),
  ]
}

async function askAgent(
  r: Stage02Memory,
  run: Run,
  job: Job,
  env: Env,
  spec: string,
): Promise<AgentTurnResult> {
  const { project, stage, shipped } = r
  const cwd = targetOf(r).checkout.path
  const agent = await chooseAgent(null, env, stage.tools)
  const name = AGENT_NAME[agent.engine]
  const integrations = await stageIntegrations({ project, stage, cwd, env, purpose: 'spec' })
  job.say(`${name} is reading the SPEC…`)
  const rows = rowsOf(r)
  const iteration = iterationOf(r)
  const prompt = generatePrompt({
    spec,
    specVersion: r.spec?.currentVersion ?? 1,
    inputs: inputsOf(r),
    current: rows.length ? rows : null,
    feedback: r.asked?.feedback ?? null,
    backlog: backlogOf(run),
    shipped,
    iteration,
  })
  try {
    const options = integrations.apply({
      agent,
      cwd,
      prompt,
      sessionId: null,
      env,
      tools: TOOLS,
      record: { runId: run.id, purpose: 'features' },
      appendSystemPrompt: featuresProtocol(deltaOf(iteration, shipped)),
    })
    return await turn(driver, r, run, job, options, {
      writing: `${name} is writing…`,
      retried: notice => line.tool(retryNote(notice)),
    })
  } finally {
    await integrations.dispose()
  }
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
    subject: `docs(stage-${pad2(r.stage.number)}): ${verb} the feature list (${r.base.length} features)`,
    body: body.filter(Boolean).join('\n\n'),
  }
}

// ── The features document ────────────────────────────────────────────────────────────────────────────────────────

export async function writeProduct(r: Stage02Memory, content = productOf(r)): Promise<void> {
  if (content === null || !r.checkout) return
  const { path: dir, display } = r.checkout
  replaceFile(await placeInside({ dir, display }, `.vask/specs/${docFile(r)}`), content)
}

/** Uploads the document when the list has changed it. */
export async function saveProduct(r: Stage02Memory, run: Run, note: string): Promise<void> {
  const content = productOf(r)
  if (content === null) return
  await writeProduct(r, content)
  const sha256 = digestOf(content)
  if (r.product && r.saved === sha256) return
  const file = docName(r)
  // It may have been stored just before something broke.
  if (r.product?.checksum !== sha256) r.product = await upload(r, r.product, { file, content, note, run })
  const { id: artifactId, currentVersion: version } = r.product
  await tell(driver, r, run, [line.event({ type: 'artifact', file, artifactId, version, sha256 })])
  void exportToVault(store, r, run, [{ file, content }], fold)
}
