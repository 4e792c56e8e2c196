// Makes the directions of a generation: an agent proposes them, and each gets its mark. Whatever was made before a stop, also
// by a process that has ended or on another computer, is used.

import { device } from '../../../core/device'
import type { Tree } from '../../../git'
import type { Run, RunLogChunk } from '../../../session/records'
import type { Drive } from '../../common/drive'
import { line } from '../../common/log'
import { eventLine } from '../event-line'
import type { FilesBefore } from '../files-before'
import { type EngineChoice, resolveEngine } from './engines'
import { directionForLog, kitForLog } from './logos-once'
import { withMark } from './marks'
import { type Asked, directionsShown, type Progress, type Stage03Memory, tokensOf } from './memory'
import { asItIs, ownDirection } from './own-brand'
import { beforeTurn, keepMarks, leftProposal } from './paid-for'
import { propose } from './propose'
import type { BrandKit, IdentityBrief, LogoDirection } from './records'
import { store } from './store'
import { fontsOf } from './tokens'

/** Gives the lines that put the new directions on show, in place of those before: all at once, or none. */
export async function makeDirections(
  record: Stage03Memory,
  asked: Asked,
  drive: Drive,
  tree: Tree,
): Promise<RunLogChunk[]> {
  const proposal =
    asked.task === 'as_is' && asked.kit
      ? asItIs(asked.kit)
      : (await proposed(record, drive, tree, asked)).proposal
  const directions: LogoDirection[] = []
  const ownFonts = broughtFonts(record, asked.kit)
  for (const direction of proposal.directions) {
    const item =
      asked.task !== 'directions' && asked.kit
        ? ownDirection(asked.kit, direction)
        : await withMark(record, drive, tree, asked, direction)
    directions.push({ ...item, ...(ownFonts.length > 0 && { ownFonts }) })
  }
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
      const { lines, direction } = directionForLog(item, record.logos)
      return [...lines, eventLine({ type: 'direction', item: direction })]
    }),
  ]
}

/** The typefaces that people have chosen, also in what was on show: an agent keeps what it sees there. */
function broughtFonts(record: Stage03Memory, kit: BrandKit | null): string[] {
  const typed = directionsShown(record).flatMap(direction => {
    const { tokens: proposed, ownFonts = [] } = direction
    const { headingFont, bodyFont } = tokensOf(record, direction)
    const known = [proposed.headingFont, proposed.bodyFont]
    return [...ownFonts, ...[headingFont, bodyFont].filter(family => !known.includes(family))]
  })
  return [...new Set([...fontsOf(kit), ...typed])]
}

const completed = (brief: IdentityBrief, found: Progress['proposal']['brief']): IdentityBrief => ({
  ...brief,
  category: brief.category || found.category,
  audience: brief.audience || found.audience,
  tone: brief.tone.length ? brief.tone : found.tone,
})

/** What an agent proposes. It is asked once, however often the rest has to be tried. */
async function proposed(record: Stage03Memory, drive: Drive, tree: Tree, asked: Asked): Promise<Progress> {
  if (record.progress) {
    // What is drawn from now on lies here.
    if (record.turn?.device !== device()) await noteTurn(record, drive.run, record.progress.engine)
    return record.progress
  }
  const left = await leftProposal(record, asked)
  if (left) return keepProposal(record, drive.run, left)
  drive.say('Checking ChatGPT…')
  const choice = await resolveEngine(record, drive.env, { draws: asked.task === 'directions' })
  restate(record, drive.run, choice)
  await noteTurn(record, drive.run, choice.engine)
  const { proposal, choice: last } = await propose(record, drive, tree, choice, asked)
  return keepProposal(record, drive.run, { proposal, engine: last.engine })
}

/** After a failure: what was made waits for "Try again", and the folder, where others may work next, is as it was. */
export async function putAway(
  record: Stage03Memory,
  run: Run,
  asked: Asked,
  before: FilesBefore,
): Promise<void> {
  const made = record.progress ?? (await leftProposal(record, asked))
  if (made && !record.progress) keepProposal(record, run, made)
  if (made && asked.task === 'directions') await keepMarks(record, asked)
  await before.putBack()
  if (made) await noteTurn(record, run, made.engine)
}

async function noteTurn(record: Stage03Memory, run: Run, engine: EngineChoice['engine']): Promise<void> {
  store.log(record, run, [line.event({ type: 'asking', engine, ...(await beforeTurn(record)) })])
}

function keepProposal(record: Stage03Memory, run: Run, progress: Omit<Progress, 'drawn'>): Progress {
  store.log(record, run, [eventLine({ type: 'proposal', ...progress })])
  return { ...progress, drawn: {} }
}

/** In a new run, or when somebody else works on it, the log says again what was asked for. */
export function restate(
  record: Stage03Memory,
  run: Run,
  { engine, note }: Pick<EngineChoice, 'engine' | 'note'>,
): void {
  if (!record.asked || (record.asked.run === run.number && record.asked.engine === engine)) return
  const { run: _, ...inputs } = record.asked
  const { lines, kit } = kitForLog(inputs.kit, record.logos)
  const again = { ...inputs, kit, engine, engineNote: note, again: true }
  store.log(record, run, [...lines, eventLine({ type: 'inputs', ...again })])
}
