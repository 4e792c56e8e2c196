// What agents and image models have made lies in the checkout from the moment that it is there: whatever ends the application
// then, none of it is paid for twice.

import { device } from '../../../core/device'
import { readBytesInside, writeInside } from '../../../git'
import { digestOf } from '../../common/documents'
import { DIRECTION_IDS, IDENTITY_FILE, markFile, parseIdentity, renderProposal } from './document'
import type { Asked, IdentityStep, Progress, Stage03Memory, Turn } from './memory'
import type { DirectionId } from './records'

/** The checkout's folder. */
export function folderOf({ checkout }: Stage03Memory): string {
  if (!checkout) throw new Error('The project has no checkout here.')
  return checkout.path
}

/** An empty file is none. */
async function read(record: Stage03Memory, path: string): Promise<Uint8Array | null> {
  const content = await readBytesInside(folderOf(record), path)
  return content?.length ? content : null
}

export async function writeMark(record: Stage03Memory, id: DirectionId, png: Uint8Array): Promise<void> {
  await writeInside(folderOf(record), markFile(id), png)
  // Also when it looks like the one from before.
  delete record.turn?.old[markFile(id)]
}

export async function removeMark(record: Stage03Memory, id: DirectionId): Promise<void> {
  delete record.step?.marks?.[id]
  await writeInside(folderOf(record), markFile(id), null)
}

export const wantedIds = (scope: DirectionId | null): readonly DirectionId[] =>
  scope ? [scope] : DIRECTION_IDS

/** What stands in the files of an earlier turn, by their digests: the next one's are others. */
export async function beforeTurn(record: Stage03Memory): Promise<Pick<Turn, 'device' | 'old'>> {
  const old: Turn['old'] = {}
  for (const path of [IDENTITY_FILE, ...DIRECTION_IDS.map(markFile)]) {
    const content = await read(record, path)
    if (content) old[path] = digestOf(content)
  }
  return { device: device(), old }
}

/** Only where the turn was: another computer has the files of whatever it has seen last. */
async function readNew(record: Stage03Memory, path: string): Promise<Uint8Array | null> {
  if (record.turn?.device !== device()) return null
  const content = await read(record, path)
  return content && digestOf(content) !== record.turn.old[path] ? content : null
}

/** Null: there is none yet, or only the one from before. */
export async function newMark(record: Stage03Memory, id: DirectionId): Promise<Uint8Array | null> {
  const kept = record.step?.marks?.[id]
  return kept ? Buffer.from(kept, 'base64') : readNew(record, markFile(id))
}

/** Until the step goes on. */
export async function keepMarks(record: Stage03Memory, { scope }: Asked): Promise<void> {
  const marks: IdentityStep['marks'] = {}
  for (const id of wantedIds(scope)) {
    const png = await newMark(record, id)
    if (png) marks[id] = Buffer.from(png).toString('base64')
  }
  if (record.step) record.step.marks = marks
}

const parse = (text: string, { task, scope }: Asked) =>
  parseIdentity(text, task === 'directions' ? scope : 'A', { needMark: task === 'directions' })

/** The agent's own file, where it is still there: it may have been written on another computer, or put away. */
export async function proposalText(record: Stage03Memory, asked: Asked): Promise<string | null> {
  const written = await read(record, IDENTITY_FILE)
  const text = written && new TextDecoder().decode(written)
  const made = record.progress?.proposal
  const isIts = text && JSON.stringify(parse(text, asked)) === JSON.stringify(made)
  return made && !isIts ? renderProposal(made) : text
}

/** What is left of a turn that was ended by the user, or by the end of the application. */
export async function leftProposal(
  record: Stage03Memory,
  asked: Asked,
): Promise<Omit<Progress, 'drawn'> | null> {
  const { task, scope } = asked
  const { turn } = record
  const written = turn && (await readNew(record, IDENTITY_FILE))
  if (!written) return null
  const isDrawn = task === 'directions'
  const proposal = parse(new TextDecoder().decode(written), asked)
  // What is missing then is drawn alone. Without a single mark the turn has hardly begun.
  if (isDrawn && turn.engine === 'chatgpt') {
    const marks = await Promise.all(wantedIds(scope).map(id => newMark(record, id)))
    if (!marks.some(Boolean)) return null
  }
  return proposal && { proposal, engine: turn.engine }
}
