// Makes the directions of a generation: an agent proposes them, and each gets its mark. Whatever was made before a stop, also
// by a process that has ended or on another computer, is used.

import { device } from '../../../core/device'
import type { Tree } from '../../../git'
import { getArtifactContent } from '../../../session'
import type { Artifact, Run, RunLogChunk } from '../../../session/records'
import type { Drive } from '../../common/drive'
import { line } from '../../common/log'
import { eventLine } from '../event-line'
import { traceMark } from '../logos'
import { lockTokens, type ProposedDirection, recordOf } from './document'
import { generateImage } from './drawing'
import { directionForLog, kitForLog } from './logos-once'
import { type Asked, featuresDoc, type Progress, type Stage03Memory, shownDirections } from './memory'
import { asItIs, ownDirection } from './own-brand'
import { beforeTurn, leftProposal, newMark, removeMark, writeMark } from './paid-for'
import type { IdentityBrief, LogoDirection } from './records'
import { store } from './store'
import { type EngineChoice, proposeIdentity, resolveEngine } from './turn'

/** Gives the lines that put the new directions on show, in place of those before: all at once, or none. */
export async function makeDirections(
  r: Stage03Memory,
  asked: Asked,
  drive: Drive,
  tree: Tree,
): Promise<RunLogChunk[]> {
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
    eventLine({
      type: 'generated',
      scope,
      ids: directions.map(({ id }) => id),
      brief,
      samples: proposal.samples,
    }),
    ...directions.flatMap(item => {
      const { lines, direction } = directionForLog(item, r.logos)
      return [...lines, eventLine({ type: 'direction', item: direction })]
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
    // What is drawn from now on lies here.
    if (r.turn?.device !== device()) await noteTurn(r, drive.run, r.progress.engine)
    return r.progress
  }
  const left = await leftProposal(r, asked)
  if (left) return keepProposal(r, drive.run, left)
  drive.say('Checking ChatGPT…')
  const choice = await resolveEngine(r, drive.env, { draws: asked.task === 'directions' })
  restate(r, drive.run, choice)
  const names = [r.spec && 'SPEC.md', r.product && featuresDoc(r)].filter(Boolean)
  if (names.length) drive.say(`Reading ${names.join(' and ')}…`)
  const [spec, product] = await Promise.all([textOf(r.spec), textOf(r.product)])
  const task = asked.task === 'complete' ? 'complete' : 'directions'
  await noteTurn(r, drive.run, choice.engine)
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

async function noteTurn(r: Stage03Memory, run: Run, engine: EngineChoice['engine']): Promise<void> {
  store.log(r, run, [line.event({ type: 'asking', engine, ...(await beforeTurn(r)) })])
}

function keepProposal(r: Stage03Memory, run: Run, progress: Omit<Progress, 'drawn'>): Progress {
  store.log(r, run, [eventLine({ type: 'proposal', ...progress })])
  return { ...progress, drawn: {} }
}

/** In a new run, or when somebody else works on it, the log says again what was asked for. */
export function restate(
  r: Stage03Memory,
  run: Run,
  { engine, note }: Pick<EngineChoice, 'engine' | 'note'>,
): void {
  if (!r.asked || (r.asked.run === run.number && r.asked.engine === engine)) return
  const { run: _, ...inputs } = r.asked
  const { lines, kit } = kitForLog(inputs.kit, r.logos)
  const again = { ...inputs, kit, engine, engineNote: note, again: true }
  store.log(r, run, [...lines, eventLine({ type: 'inputs', ...again })])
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
    // One that arrives at the last moment is paid for.
    if (image.ok) await writeMark(r, id, image.png)
    signal.throwIfAborted()
    if (!image.ok) throw new Error(`Mark ${id}: ${image.error}`)
    png = image.png
    by = 'plovin_platform'
    model = image.model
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
  store.log(r, run, [eventLine({ type: 'mark', item })])
  return item
}
