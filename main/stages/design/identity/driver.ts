// Stage 03 gives the product its visual identity: an agent proposes directions, each gets a mark, the user picks one and
// edits it, and the logos and the styleguide are what is handed on. A complete brand kit needs no agent.

import { failureOf } from '../../../core/result'
import { commitFiles, type StageFile, type Tree, writeInside } from '../../../git'
import { ownVersions } from '../../../pipeline'
import type { Run } from '../../../session/records'
import { commitDecisions } from '../../common/decisions'
import { uploadDocument } from '../../common/documents'
import type { Drive } from '../../common/drive'
import { line } from '../../common/log'
import { pad2, targetOf } from '../../common/record'
import { closeFailedRun, completeRun } from '../../common/runs'
import type { StepDriver } from '../../common/steps'
import { QUITTING } from '../../common/work'
import { eventLine } from '../event-line'
import { filesBefore } from '../files-before'
import { brandFiles, formerBrandFiles } from './brand-files'
import { renderBrief } from './brief'
import { keepForRetry, logInputsAgain, makeDirections } from './directions'
import { DIRECTION_IDS, directionDir, IDENTITY_FILE, markFile } from './document'
import { NO_IMAGES } from './drawing'
import { ENGINE_PRODUCT } from './engines'
import {
  currentDirections,
  DELIVERABLES,
  deliverablesOf,
  filePath,
  type IdentityInputs,
  isSaved,
  type Stage03Memory,
  selectedOf,
  shownDirections,
} from './memory'
import { newMark, proposalText, wantedIds } from './paid-for'
import { store } from './store'

export const driver: StepDriver<'visual_identity', Stage03Memory> = {
  store,
  // Directions that are to take the place of others get a run of their own.
  fits: record => !currentDirections(record).length,
  async work(record, drive, tree) {
    const { run, say, signal } = drive
    await commitDecisions(record)
    const { inputs } = record
    if (inputs) logInputsAgain(record, run, { engine: inputs.engine, note: inputs.engineNote })
    if (record.areDirectionsDue && record.inputs) await generateDirections(record, record.inputs, drive, tree)

    const [first] = currentDirections(record)
    if (record.stage.gateMode !== 'approval' && first && !selectedOf(record) && !signal.aborted) {
      // The gate opens by itself, and what goes on must not look as if nobody had chosen it.
      const decision = { kind: 'select', directionId: first.id }
      store.log(record, run, [eventLine({ type: 'decision', decision })])
    }

    say('Saving the logo and styleguide.md…')
    const uploadError = await saveDeliverables(record, run, `Run #${run.number}`).then(
      () => null,
      error => error,
    )

    // Also after a failed upload: the files must not lie uncommitted in the folder.
    say('Committing…')
    const files = await generatedFiles(record)
    // A commit that fails is shown with the stage's branch, and the next one takes its files along.
    await commitFiles(targetOf(record), { ...generationMessage(record), run }, files).catch(() => {})
    if (uploadError) throw uploadError

    const durationMs = Date.now() - Date.parse(record.working?.since ?? '')
    store.log(record, run, [line.event({ type: 'finished', durationMs })])
    await completeRun(store, record, run, {
      costUsd: record.costs[run.number] ?? 0,
      outputs: versionsOf(record),
    })
  },
}

async function generateDirections(
  record: Stage03Memory,
  inputs: IdentityInputs,
  drive: Drive,
  tree: Tree,
): Promise<void> {
  const { run, signal } = drive
  const brand = brandFiles(record, inputs)
  const agentPaths = [filePath('brief.md'), IDENTITY_FILE, ...DIRECTION_IDS.map(markFile)]
  const earlierFiles = await filesBefore(tree.path, [...agentPaths, ...brand.map(({ path }) => path)])
  try {
    for (const { path, content } of brand) await writeInside(tree.path, path, content)
    store.log(record, run, await makeDirections(record, inputs, drive, tree))
  } catch (error) {
    // When the application quits there is no time for it: the next start goes on from the files in the folder.
    if (signal.reason !== QUITTING) await keepForRetry(record, run, inputs, earlierFiles)
    if (!signal.aborted && failureOf(error).code === NO_IMAGES) {
      record.noImages = true
      // A failed run would keep the stage in the pipeline, and a pipeline without it is one of the ways on.
      await closeFailedRun(store, record, run, failureOf(error), { hasBegun: false })
    }
    throw error
  }
}

export const versionsOf = (record: Stage03Memory) =>
  ownVersions(
    record.stage.number,
    DELIVERABLES.map(name => record.artifacts[name]),
  )

// ── Files ────────────────────────────────────────────────────────────────────────────────────────────────────────

/** All that the newest generation has made, and the deletion of what it has replaced. */
async function generatedFiles(record: Stage03Memory): Promise<StageFile[]> {
  const { inputs } = record
  if (!inputs) return identityFiles(record)

  // With a brand kit no mark is drawn: the user's own logo is direction A, and the only one.
  const areMarksDrawn = inputs.task === 'directions'
  const ids = areMarksDrawn ? wantedIds(inputs.scope) : (['A'] as const)
  const madeNow = shownDirections(record).filter(({ id }) => ids.includes(id))
  const proposal = inputs.task !== 'as_is' && (await proposalText(record, inputs))
  // A mark that was drawn on another computer isn't here. Its file is deleted then (`content: null`): it shows an earlier mark.
  const marks = areMarksDrawn
    ? await Promise.all(ids.map(async id => ({ path: markFile(id), content: await newMark(record, id) })))
    : []
  const brand = brandFiles(record, inputs)

  return [
    { path: filePath('brief.md'), content: renderBrief(inputs.brief) },
    ...(proposal ? [{ path: IDENTITY_FILE, content: proposal }] : []),
    ...brand,
    ...formerDirectionFiles(record, { areMarksDrawn }),
    ...(await formerBrandFiles(record, inputs, brand)),
    ...marks,
    ...madeNow.flatMap(({ id, svg }) => [
      { path: `${directionDir(id)}/logo.svg`, content: svg.color },
      { path: `${directionDir(id)}/logo-mono.svg`, content: svg.mono },
      { path: `${directionDir(id)}/logo-inverse.svg`, content: svg.inverse },
    ]),
    ...identityFiles(record),
  ]
}

/** Deletes the files of directions that the user can't choose any more: whoever finds them would take them for the product's. */
function formerDirectionFiles(
  record: Stage03Memory,
  { areMarksDrawn }: { areMarksDrawn: boolean },
): StageFile[] {
  const currentIds = currentDirections(record).map(({ id }) => id)
  const formerIds = DIRECTION_IDS.filter(id => !currentIds.includes(id))
  const logos = DELIVERABLES.filter(name => name.endsWith('.svg'))
  return [
    ...formerIds.flatMap(id => logos.map(name => `${directionDir(id)}/${name}`)),
    ...(areMarksDrawn ? formerIds : DIRECTION_IDS).map(markFile),
  ].map(path => ({ path, content: null }))
}

/** The files that later stages read: the selected direction's logos and the styleguide. */
export const identityFiles = (record: Stage03Memory): StageFile[] =>
  deliverablesOf(record).map(({ fileName, content }) => ({ path: filePath(fileName), content }))

/** Uploads each of them that differs from the service's copy, also when a colleague has uploaded that. */
export async function saveDeliverables(record: Stage03Memory, run: Run, note: string): Promise<void> {
  for (const file of deliverablesOf(record)) {
    if (isSaved(record, file)) continue
    const { fileName, content, type, sha256, bytes } = file
    const artifact = await uploadDocument(record, record.artifacts[fileName] ?? null, {
      file: fileName,
      content,
      type,
      note,
      run,
    })
    record.artifacts = { ...record.artifacts, [fileName]: artifact }
    const { id: artifactId, currentVersion: version } = artifact
    store.log(record, run, [
      line.event({ type: 'artifact', file: fileName, artifactId, version, sha256, bytes }),
    ])
  }
}

function generationMessage(record: Stage03Memory): { subject: string; body: string } {
  const { inputs, progress, generations } = record
  const by = ENGINE_PRODUCT[progress?.engine ?? inputs?.engine ?? 'claude_code']
  const verb = generations > 1 ? 'regenerate' : 'generate'
  const summaries = {
    as_is: 'use the brand kit as it is',
    complete: `complete the brand kit (${by})`,
    directions: inputs?.scope
      ? `regenerate logo direction ${inputs.scope} (${by})`
      : `${verb} three logo directions (${by})`,
  }
  const body = [inputs?.feedback, `Brand: ${inputs?.brief.brandName ?? record.project.name}`]
  return {
    subject: `docs(stage-${pad2(record.stage.number)}): ${summaries[inputs?.task ?? 'directions']}`,
    body: body.filter(Boolean).join('\n\n'),
  }
}
