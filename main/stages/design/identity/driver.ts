// Stage 03 gives the product its visual identity: an agent proposes directions, each gets a mark, the user picks one and
// edits it, and the logos and the styleguide are what is handed on. A complete brand kit needs no agent.

import { failureOf } from '../../../core/result'
import { commitFiles, type StageFile, type Tree, writeInside } from '../../../git'
import { ownVersions } from '../../../pipeline'
import type { Run } from '../../../session/records'
import { settle } from '../../common/decisions'
import { upload } from '../../common/documents'
import type { Drive } from '../../common/drive'
import { line } from '../../common/log'
import { pad2, targetOf } from '../../common/record'
import { close, finish } from '../../common/runs'
import type { StepDriver } from '../../common/steps'
import { QUITTING } from '../../common/work'
import { eventLine } from '../event-line'
import { filesBefore } from '../files-before'
import { brandFiles, formerBrand } from './brand-files'
import { renderBrief } from './brief'
import { makeDirections, putAway, restate } from './directions'
import { DIRECTION_IDS, directionDir, IDENTITY_FILE, markFile } from './document'
import { NO_IMAGES } from './drawing'
import { ENGINE_PRODUCT } from './engines'
import {
  type Asked,
  DELIVERABLES,
  deliverablesOf,
  directionsShown,
  filePath,
  isSaved,
  type Stage03Memory,
  selectedOf,
  shownDirections,
} from './memory'
import { newMark, proposalText, wantedIds } from './paid-for'
import { store } from './store'

export const driver: StepDriver<'visual_identity', Stage03Memory> = {
  store,
  fits: record => !directionsShown(record).length,
  async work(record, drive, tree) {
    const { run, say, signal } = drive
    await settle(record)
    if (record.asked) restate(record, run, { engine: record.asked.engine, note: record.asked.engineNote })
    if (record.isDue && record.asked) await make(record, record.asked, drive, tree)
    const [first] = directionsShown(record)
    if (record.stage.gateMode !== 'approval' && first && !selectedOf(record) && !signal.aborted) {
      // The gate opens by itself, and what goes on must not look as if nobody had chosen it.
      const decision = { kind: 'select', directionId: first.id }
      store.log(record, run, [eventLine({ type: 'decision', decision })])
    }
    say('Saving the logo and styleguide.md…')
    const unsaved = await saveDeliverables(record, run, `Run #${run.number}`).then(
      () => null,
      error => error,
    )
    // What can't be uploaded now must not lie about in the folder either.
    say('Committing…')
    // The stage's branch tells of a commit that fails, and the next one takes it along.
    await commitFiles(
      targetOf(record),
      { ...generationMessage(record), run },
      await generatedFiles(record),
    ).catch(() => {})
    if (unsaved) throw unsaved
    const durationMs = Date.now() - Date.parse(record.working?.since ?? '')
    store.log(record, run, [line.event({ type: 'finished', durationMs })])
    await finish(store, record, run, { costUsd: record.costs[run.number] ?? 0, outputs: versionsOf(record) })
  },
}

async function make(record: Stage03Memory, asked: Asked, drive: Drive, tree: Tree): Promise<void> {
  const { run, signal } = drive
  const brand = brandFiles(record, asked)
  const own = [filePath('brief.md'), IDENTITY_FILE, ...DIRECTION_IDS.map(markFile)]
  const before = await filesBefore(tree.path, [...own, ...brand.map(({ path }) => path)])
  try {
    for (const { path, content } of brand) await writeInside(tree.path, path, content)
    store.log(record, run, await makeDirections(record, asked, drive, tree))
  } catch (error) {
    // At the end of the application there is no time for it: the next start finds everything in its place.
    if (signal.reason !== QUITTING) await putAway(record, run, asked, before)
    if (!signal.aborted && failureOf(error).code === NO_IMAGES) {
      record.noImages = true
      // A failed run would keep the stage in the pipeline, and a pipeline without it is one of the ways on.
      await close(store, record, run, failureOf(error), false)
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

/** All that the newest generation has made. */
async function generatedFiles(record: Stage03Memory): Promise<StageFile[]> {
  const { asked } = record
  if (!asked) return identityFiles(record)
  const isDrawn = asked.task === 'directions'
  const ids = isDrawn ? wantedIds(asked.scope) : (['A'] as const)
  const own = shownDirections(record).filter(({ id }) => ids.includes(id))
  const proposal = asked.task !== 'as_is' && (await proposalText(record, asked))
  // One that was drawn on another computer isn't here, and the one from before is no longer right.
  const marks = isDrawn
    ? await Promise.all(ids.map(async id => ({ path: markFile(id), content: await newMark(record, id) })))
    : []
  const brand = brandFiles(record, asked)
  return [
    { path: filePath('brief.md'), content: renderBrief(asked.brief) },
    ...(proposal ? [{ path: IDENTITY_FILE, content: proposal }] : []),
    ...brand,
    ...rejected(record, isDrawn),
    ...(await formerBrand(record, asked, brand)),
    ...marks,
    ...own.flatMap(({ id, svg }) => [
      { path: `${directionDir(id)}/logo.svg`, content: svg.color },
      { path: `${directionDir(id)}/logo-mono.svg`, content: svg.mono },
      { path: `${directionDir(id)}/logo-inverse.svg`, content: svg.inverse },
    ]),
    ...identityFiles(record),
  ]
}

/** Directions that aren't on show any more: whoever finds them would take them for the product's. */
function rejected(record: Stage03Memory, isDrawn: boolean): StageFile[] {
  const shown = directionsShown(record).map(({ id }) => id)
  const gone = DIRECTION_IDS.filter(id => !shown.includes(id))
  const logos = DELIVERABLES.filter(name => name.endsWith('.svg'))
  return [
    ...gone.flatMap(id => logos.map(name => `${directionDir(id)}/${name}`)),
    ...(isDrawn ? gone : DIRECTION_IDS).map(markFile),
  ].map(path => ({ path, content: null }))
}

/** What is handed on. */
export const identityFiles = (record: Stage03Memory): StageFile[] =>
  deliverablesOf(record).map(({ fileName, content }) => ({ path: filePath(fileName), content }))

/** Uploads what the service has otherwise, whoever has put it there. */
export async function saveDeliverables(record: Stage03Memory, run: Run, note: string): Promise<void> {
  for (const file of deliverablesOf(record)) {
    if (isSaved(record, file)) continue
    const { fileName, content, type, sha256, bytes } = file
    const artifact = await upload(record, record.artifacts[fileName] ?? null, {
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
  const { asked, progress, generations } = record
  const by = ENGINE_PRODUCT[progress?.engine ?? asked?.engine ?? 'claude_code']
  const verb = generations > 1 ? 'regenerate' : 'generate'
  const done = {
    as_is: 'use the brand kit as it is',
    complete: `complete the brand kit (${by})`,
    directions: asked?.scope
      ? `regenerate logo direction ${asked.scope} (${by})`
      : `${verb} three logo directions (${by})`,
  }
  const body = [asked?.feedback, `Brand: ${asked?.brief.brandName ?? record.project.name}`]
  return {
    subject: `docs(stage-${pad2(record.stage.number)}): ${done[asked?.task ?? 'directions']}`,
    body: body.filter(Boolean).join('\n\n'),
  }
}
