// Makes the logo directions that the user chooses from: an agent proposes them, and each gets its mark. Whatever was made before
// a stop is used, also when the application has ended since, or when another computer made it.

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
import { currentDirections, type IdentityInputs, type Progress, type Stage03Memory, tokensOf } from './memory'
import { ownDirection, proposalFromKit } from './own-brand'
import { findLeftProposal, keepMarks, stateBeforeTurn } from './paid-for'
import { propose } from './propose'
import type { BrandKit, IdentityBrief, LogoDirection } from './records'
import { store } from './store'
import { fontsOf } from './tokens'

/** Gives the log's lines that put the new directions in place of those before. They are written together, so never one without the rest. */
export async function makeDirections(
  record: Stage03Memory,
  inputs: IdentityInputs,
  drive: Drive,
  tree: Tree,
): Promise<RunLogChunk[]> {
  // What is to be taken as it is needs no agent.
  const proposal =
    inputs.task === 'as_is' && inputs.kit
      ? proposalFromKit(inputs.kit)
      : (await findOrAskProposal(record, drive, tree, inputs)).proposal

  const directions: LogoDirection[] = []
  const ownFonts = peoplesFonts(record, inputs.kit)
  for (const direction of proposal.directions) {
    // Only the task "directions" has marks drawn. In the others, the user's own logo stays.
    const item =
      inputs.task !== 'directions' && inputs.kit
        ? ownDirection(inputs.kit, direction)
        : await withMark(record, drive, tree, inputs, direction)
    directions.push({ ...item, ...(ownFonts.length > 0 && { ownFonts }) })
  }

  const scope = inputs.task === 'directions' ? inputs.scope : null
  const brief = completeBrief(inputs.brief, proposal.brief)
  return [
    eventLine({
      type: 'generated',
      scope,
      ids: directions.map(({ id }) => id),
      brief,
      samples: proposal.samples,
    }),
    ...directions.flatMap(item => {
      // `lines` has the logos that the log doesn't know yet. The event only names them.
      const { lines, direction } = directionForLog(item, record.logos)
      return [...lines, eventLine({ type: 'direction', item: direction })]
    }),
  ]
}

/**
 * The typefaces that people have chosen, in their kit or by editing a direction: agents see the present directions, and keep their
 * fonts. The styleguide must not say of these that they are on Google Fonts.
 */
function peoplesFonts(record: Stage03Memory, kit: BrandKit | null): string[] {
  const typed = currentDirections(record).flatMap(direction => {
    const { tokens: proposed, ownFonts = [] } = direction
    const { headingFont, bodyFont } = tokensOf(record, direction)
    const proposedFonts = [proposed.headingFont, proposed.bodyFont]
    return [...ownFonts, ...[headingFont, bodyFont].filter(family => !proposedFonts.includes(family))]
  })
  return [...new Set([...fontsOf(kit), ...typed])]
}

/** What the user has left open, the agent has found out. */
const completeBrief = (brief: IdentityBrief, agentsBrief: Progress['proposal']['brief']): IdentityBrief => ({
  ...brief,
  category: brief.category || agentsBrief.category,
  audience: brief.audience || agentsBrief.audience,
  tone: brief.tone.length ? brief.tone : agentsBrief.tone,
})

/** An agent is paid for one proposal only, however often the marks have to be tried. */
async function findOrAskProposal(
  record: Stage03Memory,
  drive: Drive,
  tree: Tree,
  inputs: IdentityInputs,
): Promise<Progress> {
  if (record.progress) {
    // Another computer has begun: from now on, the new marks lie in this one's checkout.
    if (record.turn?.device !== device()) await noteTurn(record, drive.run, record.progress.engine)
    return record.progress
  }
  const leftProposal = await findLeftProposal(record, inputs)
  if (leftProposal) return keepProposal(record, drive.run, leftProposal)

  drive.say('Checking ChatGPT…')
  const choice = await resolveEngine(record, drive.env, { draws: inputs.task === 'directions' })
  logInputsAgain(record, drive.run, choice)
  await noteTurn(record, drive.run, choice.engine)
  const { proposal, choice: finalChoice } = await propose(record, drive, tree, choice, inputs)
  return keepProposal(record, drive.run, { proposal, engine: finalChoice.engine })
}

/**
 * After a failure: keeps what was made for "Try again", and puts the folder's files back as they were, since other stages may work there
 * next.
 */
export async function keepForRetry(
  record: Stage03Memory,
  run: Run,
  inputs: IdentityInputs,
  filesBeforeRun: FilesBefore,
): Promise<void> {
  const paidProposal = record.progress ?? (await findLeftProposal(record, inputs))
  if (paidProposal && !record.progress) keepProposal(record, run, paidProposal)
  if (paidProposal && inputs.task === 'directions') await keepMarks(record, inputs)
  await filesBeforeRun.putBack()
  if (paidProposal) await noteTurn(record, run, paidProposal.engine)
}

/** Notes in the log who works on which computer, and which files lie there from before. */
async function noteTurn(record: Stage03Memory, run: Run, engine: EngineChoice['engine']): Promise<void> {
  store.log(record, run, [line.event({ type: 'asking', engine, ...(await stateBeforeTurn(record)) })])
}

function keepProposal(record: Stage03Memory, run: Run, progress: Omit<Progress, 'drawn'>): Progress {
  store.log(record, run, [eventLine({ type: 'proposal', ...progress })])
  return { ...progress, drawn: {} }
}

/** Each run's log says what was asked for, and who works on it. So it is said again in a new run, or when another agent goes on. */
export function logInputsAgain(
  record: Stage03Memory,
  run: Run,
  { engine, note }: Pick<EngineChoice, 'engine' | 'note'>,
): void {
  if (!record.inputs || (record.inputs.run === run.number && record.inputs.engine === engine)) return
  const { run: _, ...inputs } = record.inputs
  const { lines, kit } = kitForLog(inputs.kit, record.logos)
  const repeatedInputs = { ...inputs, kit, engine, engineNote: note, again: true }
  store.log(record, run, [...lines, eventLine({ type: 'inputs', ...repeatedInputs })])
}
