// Finds what agents and image models have already made. It is written into the checkout at once, so that nobody has to pay for it
// again when the application ends before it was of use.
//
// A direction is one of the three logos that the user chooses from (A, B and C), and its mark is the picture that was drawn for it.

import { device } from '../../../core/device'
import { readBytesInside, writeInside } from '../../../git'
import { digestOf } from '../../common/documents'
import { DIRECTION_IDS, IDENTITY_FILE, markFile, parseIdentity, renderProposal } from './document'
import type { IdentityInputs, IdentityStep, Progress, Stage03Memory, Turn } from './memory'
import type { DirectionId } from './records'

export function checkoutFolder({ checkout }: Stage03Memory): string {
  if (!checkout) throw new Error('The project has no checkout here.')
  return checkout.path
}

/** Null: there is no such file, or it is empty. */
async function readFilled(record: Stage03Memory, path: string): Promise<Uint8Array | null> {
  const content = await readBytesInside(checkoutFolder(record), path)
  return content?.length ? content : null
}

export async function writeMark(record: Stage03Memory, id: DirectionId, png: Uint8Array): Promise<void> {
  await writeInside(checkoutFolder(record), markFile(id), png)
  // It counts as new even if it is the very picture that was there before the turn.
  delete record.turn?.old[markFile(id)]
}

export async function removeMark(record: Stage03Memory, id: DirectionId): Promise<void> {
  delete record.step?.marks?.[id]
  await writeInside(checkoutFolder(record), markFile(id), null)
}

export const wantedIds = (scope: DirectionId | null): readonly DirectionId[] =>
  scope ? [scope] : DIRECTION_IDS

/** Where the next turn writes its files, and the digests of those that an earlier turn has left there. */
export async function stateBeforeTurn(record: Stage03Memory): Promise<Pick<Turn, 'device' | 'old'>> {
  const old: Turn['old'] = {}
  for (const path of [IDENTITY_FILE, ...DIRECTION_IDS.map(markFile)]) {
    const content = await readFilled(record, path)
    if (content) old[path] = digestOf(content)
  }
  return { device: device(), old }
}

/** A file that the last turn has written. Null: it hasn't, or it worked on another computer, and the file here is an earlier one. */
async function readNew(record: Stage03Memory, path: string): Promise<Uint8Array | null> {
  if (record.turn?.device !== device()) return null
  const content = await readFilled(record, path)
  return content && digestOf(content) !== record.turn.old[path] ? content : null
}

/** The mark that was drawn for the present generation, as PNG. Null: there is none yet, or only an earlier one. */
export async function newMark(record: Stage03Memory, id: DirectionId): Promise<Uint8Array | null> {
  const keptMark = record.step?.marks?.[id]
  return keptMark ? Buffer.from(keptMark, 'base64') : readNew(record, markFile(id))
}

/**
 * Keeps the new marks with the request, until somebody tries it again. They can't stay in the folder, where other stages may work
 * next.
 */
export async function keepMarks(record: Stage03Memory, { scope }: IdentityInputs): Promise<void> {
  const marks: IdentityStep['marks'] = {}
  for (const id of wantedIds(scope)) {
    const png = await newMark(record, id)
    if (png) marks[id] = Buffer.from(png).toString('base64')
  }
  if (record.step) record.step.marks = marks
}

/** The user's own logo, for which a brand is completed, counts as direction A, and needs no mark. */
const parseProposal = (text: string, { task, scope }: IdentityInputs) =>
  parseIdentity(text, task === 'directions' ? scope : 'A', { needMark: task === 'directions' })

/**
 * The text of identity.json for the commit: the agent's own file as long as it says what the record knows, and otherwise a new one. The
 * agent may have written it on another computer.
 */
export async function proposalText(record: Stage03Memory, inputs: IdentityInputs): Promise<string | null> {
  const bytes = await readFilled(record, IDENTITY_FILE)
  const text = bytes && new TextDecoder().decode(bytes)
  const proposal = record.progress?.proposal
  if (!proposal) return text
  const isSame = text !== null && JSON.stringify(parseProposal(text, inputs)) === JSON.stringify(proposal)
  return isSame ? text : renderProposal(proposal)
}

/** The proposal of a turn that was cut off by the user, or by the end of the application. Null: it had written none that is of use. */
export async function findLeftProposal(
  record: Stage03Memory,
  inputs: IdentityInputs,
): Promise<Omit<Progress, 'drawn'> | null> {
  const { task, scope } = inputs
  const { turn } = record
  const bytes = turn && (await readNew(record, IDENTITY_FILE))
  if (!bytes) return null

  const proposal = parseProposal(new TextDecoder().decode(bytes), inputs)
  // Marks that are missing can be drawn one by one. But without a single one, ChatGPT's turn had hardly begun.
  if (task === 'directions' && turn.engine === 'chatgpt') {
    const marks = await Promise.all(wantedIds(scope).map(id => newMark(record, id)))
    if (!marks.some(Boolean)) return null
  }
  return proposal && { proposal, engine: turn.engine }
}
