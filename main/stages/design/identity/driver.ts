// Stage 03 gives the product its visual identity: an agent proposes directions, each gets a mark, the user picks one and
// edits it, and the logos and the styleguide are what is handed on. A complete brand kit needs no agent.

import { replaceFile } from '../../../core/replace-file'
import { commitFiles, readStageFile, type StageFile, type Tree } from '../../../git'
import { ownVersions } from '../../../pipeline'
import { getArtifactContent } from '../../../session'
import type { Artifact, Run, RunLogChunk } from '../../../session/records'
import { settle } from '../../common/decisions'
import { fileOf, upload } from '../../common/documents'
import type { Drive } from '../../common/drive'
import { line } from '../../common/log'
import { pad2, targetOf } from '../../common/record'
import { finish } from '../../common/runs'
import { resume, type StepDriver } from '../../common/steps'
import { stageStore } from '../../common/store'
import type { StageStore } from '../../common/store-types'
import { traceMark } from '../logos'
import { renderBrief } from './brief'
import {
  BRAND_DIR,
  directionDir,
  IDENTITY_DIR,
  IDENTITY_FILE,
  lockTokens,
  markFile,
  type ProposedDirection,
  recordOf,
} from './document'
import { generateImage } from './drawing'
import { directionForLog, kitForLog } from './logos-once'
import {
  type Asked,
  approves,
  blank,
  deliverablesOf,
  directionsShown,
  featuresDoc,
  filePath,
  fold,
  isSaved,
  type Progress,
  paceMs,
  place,
  type Stage03Memory,
  selectedOf,
  shownDirections,
  view,
  waits,
} from './memory'
import { asItIs, ownDirection } from './own-brand'
import { beforeTurn, leftProposal, newMark, placeOf, removeMark, wantedIds, writeMark } from './paid-for'
import type { IdentityBrief, LogoDirection } from './records'

import { ENGINE_PRODUCT, type EngineChoice, proposeIdentity, resolveEngine } from './turn'

export const store: StageStore<'visual_identity', Stage03Memory> = stageStore<
  'visual_identity',
  Stage03Memory
>({
  kind: 'visual_identity',
  name: 'Visual identity',
  busy: 'The visual identity is still being generated.',
  blank,
  place,
  fold,
  keep: ({ missingRepository, noImages, error, runs }, loaded) => ({
    missingRepository,
    // Until somebody has begun after all.
    ...(noImages && runs.length === loaded.runs.length && { noImages, error }),
  }),
  loaded: resume,
  paceMs,
  view,
  waits,
  approves,
  approvedFiles: r =>
    Promise.all(
      Object.values(r.artifacts)
        .filter(({ fileName }) => DELIVERABLES.includes(fileName))
        .map(artifact => fileOf(filePath(artifact.fileName), artifact)),
    ),
})

const DELIVERABLES = ['logo.svg', 'logo-mono.svg', 'logo-inverse.svg', 'styleguide.md']

export const driver: StepDriver<'visual_identity', Stage03Memory> = {
  store,
  fits: r => !directionsShown(r).length,
  async work(r, drive, tree) {
    const { run, say, signal } = drive
    await settle(r)
    if (r.isDue) store.log(r, run, await makeDirections(r, drive, tree))
    const [first] = directionsShown(r)
    if (r.stage.gateMode !== 'approval' && first && !selectedOf(r) && !signal.aborted) {
      // The gate opens by itself, and what goes on must not look as if nobody had chosen it.
      const decision = { kind: 'select', directionId: first.id }
      store.log(r, run, [line.event({ type: 'decision', decision })])
    }
    say('Saving the logo and styleguide.md…')
    await saveDeliverables(r, run, `Run #${run.number}`)
    say('Committing…')
    // The stage's branch tells of a commit that fails, and the next one takes it along.
    await commitFiles(targetOf(r), { ...generationMessage(r), run }, await generatedFiles(r)).catch(() => {})
    const durationMs = Date.now() - Date.parse(r.working?.since ?? '')
    store.log(r, run, [line.event({ type: 'finished', durationMs })])
    await finish(store, r, run, { costUsd: r.costs[run.number] ?? 0, outputs: versionsOf(r) })
  },
}

export const versionsOf = (r: Stage03Memory) =>
  ownVersions(
    r.stage.number,
    DELIVERABLES.map(name => r.artifacts[name]),
  )

// ── The directions ───────────────────────────────────────────────────────────────────────────────────────────────

/** Gives the lines that put the new directions on show, in place of those before: all at once, or none. */
async function makeDirections(r: Stage03Memory, drive: Drive, tree: Tree): Promise<RunLogChunk[]> {
  const { asked } = r
  if (!asked) throw new Error('Nobody has said yet what the identity is for.')
  await writeFiles(r, brandFiles(r, asked))
  const proposal =
    asked.task === 'as_is' && asked.kit ? asItIs(asked.kit) : (await proposed(r, drive, tree, asked)).proposal
  const directions: LogoDirection[] = []
  for (const direction of proposal.directions)
    directions.push(
      asked.task !== 'directions' && asked.kit
        ? ownDirection(asked.kit, direction)
        : await withMark(r, drive, direction),
    )
  const scope = asked.task === 'directions' ? asked.scope : null
  const brief = completed(asked.brief, proposal.brief)
  return [
    line.event({
      type: 'generated',
      scope,
      ids: directions.map(({ id }) => id),
      brief,
      samples: proposal.samples,
    }),
    ...directions.flatMap(item => {
      const { lines, direction } = directionForLog(item, r.logos)
      return [...lines, line.event({ type: 'direction', item: direction })]
    }),
  ]
}

const completed = (brief: IdentityBrief, found: Progress['proposal']['brief']): IdentityBrief => ({
  ...brief,
  category: brief.category || found.category,
  audience: brief.audience || found.audience,
  tone: brief.tone.length ? brief.tone : found.tone,
})

/** What an agent proposes. It is asked once, however often the rest has to be tried. */
async function proposed(r: Stage03Memory, drive: Drive, tree: Tree, asked: Asked): Promise<Progress> {
  if (r.progress) {
    restate(r, drive.run, asked, { engine: asked.engine, note: asked.engineNote })
    return r.progress
  }
  const left = await leftProposal(r, asked)
  if (left) {
    restate(r, drive.run, asked, { engine: asked.engine, note: asked.engineNote })
    return keepProposal(r, drive.run, left)
  }
  drive.say('Checking ChatGPT…')
  const choice = await resolveEngine(r, drive.env)
  restate(r, drive.run, asked, choice)
  drive.say(`Reading SPEC.md and ${featuresDoc(r)}…`)
  const [spec, product] = await Promise.all([textOf(r.spec), textOf(r.product)])
  const task = asked.task === 'complete' ? 'complete' : 'directions'
  const turn = { engine: choice.engine, ...(await beforeTurn(r)) }
  store.log(r, drive.run, [line.event({ type: 'asking', ...turn })])
  const inputs = {
    brief: asked.brief,
    spec,
    product,
    current: shownDirections(r),
    scope: task === 'directions' ? asked.scope : null,
    feedback: asked.feedback,
    kit: asked.kit,
    task,
    featuresDoc: featuresDoc(r),
  } as const
  const { proposal, choice: last } = await proposeIdentity(store, r, drive, tree, choice, inputs)
  return keepProposal(r, drive.run, { proposal, engine: last.engine })
}

function keepProposal(r: Stage03Memory, run: Run, progress: Omit<Progress, 'drawn'>): Progress {
  store.log(r, run, [line.event({ type: 'proposal', ...progress })])
  return { ...progress, drawn: {} }
}

/** In a new run, or when somebody else works on it, the log says again what was asked for. */
function restate(
  r: Stage03Memory,
  run: Run,
  asked: Asked,
  { engine, note }: Pick<EngineChoice, 'engine' | 'note'>,
): void {
  if (asked.run === run.number && asked.engine === engine) return
  const { run: _, ...inputs } = asked
  const { lines, kit } = kitForLog(asked.kit, r.logos)
  const again = { ...inputs, kit, engine, engineNote: note, again: true }
  store.log(r, run, [...lines, line.event({ type: 'inputs', ...again })])
}

async function textOf(artifact: Artifact | null) {
  if (!artifact) return null
  const { id, fileName: name, currentVersion: version } = artifact
  const content = await getArtifactContent(id)
  if (!content.ok) throw new Error(`Couldn’t read ${name}: ${content.error.message}`)
  return { name, version, content: content.data }
}

/** What was drawn before, also by a process that has ended, is used. */
async function withMark(
  r: Stage03Memory,
  { run, say, signal }: Drive,
  proposal: ProposedDirection,
): Promise<LogoDirection> {
  const { id, markPrompt, markColors } = proposal
  const drawn = r.progress?.drawn[id]
  if (drawn) return drawn
  let png = await newMark(r, id)
  let by: LogoDirection['imageBy'] = r.progress?.engine === 'chatgpt' ? 'chatgpt' : 'plovin_platform'
  let model: string | null = null
  if (!png) {
    say(`Drawing mark ${id} with the Plovin Platform…`)
    const image = await generateImage(markPrompt, { signal })
    signal.throwIfAborted()
    if (!image.ok) throw new Error(`Mark ${id}: ${image.error}`)
    png = image.png
    by = 'plovin_platform'
    model = image.model
    await writeMark(r, id, png)
  }
  say(`Vectorizing mark ${id}…`)
  const traced = await traceMark(png, markColors, signal)
  if (!traced) {
    await removeMark(r, id)
    throw new Error(
      `Mark ${id} came back without a clear symbol on a plain background. Try again to redraw it.`,
    )
  }
  const tokens = lockTokens(proposal.tokens, r.asked?.kit ?? null)
  const item = recordOf({ ...proposal, tokens }, traced, by, model)
  store.log(r, run, [line.event({ type: 'mark', item })])
  return item
}

// ── Files ────────────────────────────────────────────────────────────────────────────────────────────────────────

async function writeFiles(r: Stage03Memory, files: readonly StageFile[]): Promise<void> {
  for (const { path, content } of files) if (content !== null) replaceFile(await placeOf(r, path), content)
}

/** The user's own logos, where the agent can look at them. */
function brandFiles({ step }: Stage03Memory, { kit }: Asked): StageFile[] {
  const { logo, logoDark } = kit ?? {}
  return [
    ...(logo ? [{ path: `${BRAND_DIR}/logo.svg`, content: logo.svg }] : []),
    ...(logoDark ? [{ path: `${BRAND_DIR}/logo-dark.svg`, content: logoDark.svg }] : []),
    ...(step?.uploads ?? []).map(({ name, ext, base64 }) => ({
      path: `${BRAND_DIR}/${name}-upload${ext}`,
      content: Buffer.from(base64, 'base64'),
    })),
  ]
}

/** All that the newest generation has made. */
async function generatedFiles(r: Stage03Memory): Promise<StageFile[]> {
  const { asked } = r
  if (!asked) return identityFiles(r)
  const isDrawn = asked.task === 'directions'
  const ids = isDrawn ? wantedIds(asked.scope) : (['A'] as const)
  const own = shownDirections(r).filter(({ id }) => ids.includes(id))
  const proposal = asked.task !== 'as_is' && (await readStageFile(targetOf(r), IDENTITY_FILE))
  // One that was drawn on another computer isn't here, and the one from before is no longer right.
  const marks = isDrawn
    ? await Promise.all(ids.map(async id => ({ path: markFile(id), content: await newMark(r, id) })))
    : []
  return [
    { path: filePath('brief.md'), content: renderBrief(asked.brief) },
    ...(proposal ? [{ path: IDENTITY_FILE, content: proposal }] : []),
    ...brandFiles(r, asked),
    ...marks,
    ...own.flatMap(({ id, svg }) => [
      { path: `${directionDir(id)}/logo.svg`, content: svg.color },
      { path: `${directionDir(id)}/logo-mono.svg`, content: svg.mono },
      { path: `${directionDir(id)}/logo-inverse.svg`, content: svg.inverse },
    ]),
    ...identityFiles(r),
  ]
}

/** What is handed on. */
export const identityFiles = (r: Stage03Memory): StageFile[] =>
  deliverablesOf(r).map(({ fileName, content }) => ({ path: `${IDENTITY_DIR}/${fileName}`, content }))

/** Uploads what the service has otherwise, whoever has put it there. */
export async function saveDeliverables(r: Stage03Memory, run: Run, note: string): Promise<void> {
  for (const file of deliverablesOf(r)) {
    if (isSaved(r, file)) continue
    const { fileName, content, type, sha256, bytes } = file
    const artifact = await upload(r, r.artifacts[fileName] ?? null, {
      file: fileName,
      content,
      type,
      note,
      run,
    })
    r.artifacts = { ...r.artifacts, [fileName]: artifact }
    const { id: artifactId, currentVersion: version } = artifact
    store.log(r, run, [line.event({ type: 'artifact', file: fileName, artifactId, version, sha256, bytes })])
  }
}

function generationMessage(r: Stage03Memory): { subject: string; body: string } {
  const { asked, progress, generations } = r
  const by = ENGINE_PRODUCT[progress?.engine ?? asked?.engine ?? 'claude_code']
  const verb = generations > 1 ? 'regenerate' : 'generate'
  const done = {
    as_is: 'use the brand kit as it is',
    complete: `complete the brand kit (${by})`,
    directions: asked?.scope
      ? `regenerate logo direction ${asked.scope} (${by})`
      : `${verb} three logo directions (${by})`,
  }
  const body = [asked?.feedback, `Brand: ${asked?.brief.brandName ?? r.project.name}`]
  return {
    subject: `docs(stage-${pad2(r.stage.number)}): ${done[asked?.task ?? 'directions']}`,
    body: body.filter(Boolean).join('\n\n'),
  }
}
