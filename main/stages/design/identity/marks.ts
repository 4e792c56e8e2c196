// Gets a proposed direction its mark: the one that is there already, or one that is drawn now, as shapes.

import { Failed } from '../../../core/result'
import type { Tree } from '../../../git'
import type { Drive } from '../../common/drive'
import { eventLine } from '../event-line'
import { traceMark } from '../logos'
import type { ProposedDirection } from './document'
import { canDraw, generateImage, NO_IMAGES, NOBODY_DRAWS } from './drawing'
import { resolveEngine } from './engines'
import type { Asked, Stage03Memory } from './memory'
import { newMark, removeMark, writeMark } from './paid-for'
import { propose } from './propose'
import type { LogoDirection } from './records'
import { recordOf } from './render-logos'
import { store } from './store'
import { lockTokens } from './tokens'

type Drawn = Pick<LogoDirection, 'imageBy' | 'imageModel'> & { proposal: ProposedDirection; png: Uint8Array }

/** What was drawn before, also by a process that has ended, is used. */
export async function withMark(
  record: Stage03Memory,
  drive: Drive,
  tree: Tree,
  asked: Asked,
  proposed: ProposedDirection,
): Promise<LogoDirection> {
  const { id } = proposed
  const { run, say, signal } = drive
  const known = record.progress?.drawn[id]
  if (known) return known
  const { proposal, png, imageBy, imageModel } =
    (await foundMark(record, proposed)) ??
    (await drawnByPlatform(record, drive, proposed)) ??
    (await drawnByChatGpt(record, drive, tree, asked, proposed))
  say(`Vectorizing mark ${id}…`)
  const traced = await traceMark(png, proposal.markColors, signal)
  if (!traced) {
    await removeMark(record, id)
    throw new Error(
      `Mark ${id} came back without a clear symbol on a plain background. Try again to redraw it.`,
    )
  }
  const tokens = lockTokens(proposal.tokens, asked.kit)
  const item = recordOf({ ...proposal, tokens }, traced, imageBy, imageModel)
  store.log(record, run, [eventLine({ type: 'mark', item })])
  return item
}

async function foundMark(record: Stage03Memory, proposal: ProposedDirection): Promise<Drawn | null> {
  const png = await newMark(record, proposal.id)
  const imageBy = record.progress?.engine === 'chatgpt' ? 'chatgpt' : 'plovin_platform'
  return png && { proposal, png, imageBy, imageModel: null }
}

/** Null: it has no model for it. */
async function drawnByPlatform(
  record: Stage03Memory,
  { say, signal }: Drive,
  proposal: ProposedDirection,
): Promise<Drawn | null> {
  const { id, markPrompt } = proposal
  const can = await canDraw()
  if (!can.ok && can.error.code === NO_IMAGES) return null
  say(`Drawing mark ${id} with the Plovin Platform…`)
  const image = await generateImage(markPrompt, { signal })
  // One that arrives at the last moment is paid for.
  if (image.ok) await writeMark(record, id, image.png)
  signal.throwIfAborted()
  if (!image.ok && image.isMissing) return null
  if (!image.ok) throw new Error(`Mark ${id}: ${image.error}`)
  return { proposal, png: image.png, imageBy: 'plovin_platform', imageModel: image.model }
}

/** Where the platform can't, ChatGPT goes over this direction once more. It doesn't draw without a turn of its own. */
async function drawnByChatGpt(
  record: Stage03Memory,
  drive: Drive,
  tree: Tree,
  asked: Asked,
  proposed: ProposedDirection,
): Promise<Drawn> {
  const choice = await resolveEngine(record, drive.env, { draws: true, platformDraws: false })
  if (choice.engine !== 'chatgpt') throw new Failed(NOBODY_DRAWS)
  const { id } = proposed
  const { proposal } = await propose(record, drive, tree, choice, asked, {
    current: [proposed],
    scope: id,
    feedback: 'Its mark is missing. Draw it, and leave everything else as it is.',
  })
  const png = await newMark(record, id)
  if (!png) throw new Error(`ChatGPT finished without drawing mark ${id}.`)
  return { proposal: proposal.directions[0] ?? proposed, png, imageBy: 'chatgpt', imageModel: null }
}
