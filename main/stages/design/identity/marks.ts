// Gets a proposed direction its mark: the picture that is there already, or one that is drawn now, traced into vector shapes.

import { Failed } from '../../../core/result'
import type { Tree } from '../../../git'
import type { Drive } from '../../common/drive'
import { eventLine } from '../event-line'
import { traceMark } from '../logos'
import type { ProposedDirection } from './document'
import { checkImageModels, generateImage, NO_IMAGES, NOBODY_DRAWS } from './drawing'
import { resolveEngine } from './engines'
import type { IdentityInputs, Stage03Memory } from './memory'
import { newMark, removeMark, writeMark } from './paid-for'
import { propose } from './propose'
import type { LogoDirection } from './records'
import { recordOf } from './render-logos'
import { store } from './store'
import { lockTokens } from './tokens'

type DrawnMark = Pick<LogoDirection, 'imageBy' | 'imageModel'> & {
  proposal: ProposedDirection
  png: Uint8Array
}

/** A mark that was drawn before is used, also when the application has ended since: it is paid for. */
export async function withMark(
  record: Stage03Memory,
  drive: Drive,
  tree: Tree,
  inputs: IdentityInputs,
  proposedDirection: ProposedDirection,
): Promise<LogoDirection> {
  const { id } = proposedDirection
  const { run, say, signal } = drive
  const drawnEarlier = record.progress?.drawn[id]
  if (drawnEarlier) return drawnEarlier

  const { proposal, png, imageBy, imageModel } =
    (await findMark(record, proposedDirection)) ??
    (await drawWithPlatform(record, drive, proposedDirection)) ??
    (await drawWithChatGpt(record, drive, tree, inputs, proposedDirection))

  say(`Vectorizing mark ${id}…`)
  const traced = await traceMark(png, proposal.markColors, signal)
  if (!traced) {
    await removeMark(record, id)
    throw new Error(
      `Mark ${id} came back without a clear symbol on a plain background. Try again to redraw it.`,
    )
  }
  const tokens = lockTokens(proposal.tokens, inputs.kit)
  const item = recordOf({ ...proposal, tokens }, traced, imageBy, imageModel)
  store.log(record, run, [eventLine({ type: 'mark', item })])
  return item
}

/** The picture that a turn or a run before this one has left in the checkout. */
async function findMark(record: Stage03Memory, proposal: ProposedDirection): Promise<DrawnMark | null> {
  const png = await newMark(record, proposal.id)
  const imageBy = record.progress?.engine === 'chatgpt' ? 'chatgpt' : 'plovin_platform'
  return png && { proposal, png, imageBy, imageModel: null }
}

/** Null: the platform has no model that draws. */
async function drawWithPlatform(
  record: Stage03Memory,
  { say, signal }: Drive,
  proposal: ProposedDirection,
): Promise<DrawnMark | null> {
  const { id, markPrompt } = proposal
  const imageModels = await checkImageModels()
  if (!imageModels.ok && imageModels.error.code === NO_IMAGES) return null
  say(`Drawing mark ${id} with the Plovin Platform…`)
  const image = await generateImage(markPrompt, { signal })
  // An image that arrives right after a stop is kept, too: it is paid for.
  if (image.ok) await writeMark(record, id, image.png)
  signal.throwIfAborted()
  if (!image.ok && image.hasNoModel) return null
  if (!image.ok) throw new Error(`Mark ${id}: ${image.error}`)
  return { proposal, png: image.png, imageBy: 'plovin_platform', imageModel: image.model }
}

/** Where the platform can't draw, ChatGPT does. That takes a turn, in which it goes over this direction once more. */
async function drawWithChatGpt(
  record: Stage03Memory,
  drive: Drive,
  tree: Tree,
  inputs: IdentityInputs,
  direction: ProposedDirection,
): Promise<DrawnMark> {
  const choice = await resolveEngine(record, drive.env, { draws: true, platformDraws: false })
  if (choice.engine !== 'chatgpt') throw new Failed(NOBODY_DRAWS)
  const { id } = direction
  const { proposal } = await propose(record, drive, tree, choice, inputs, {
    current: [direction],
    scope: id,
    feedback: 'Its mark is missing. Draw it, and leave everything else as it is.',
  })
  const png = await newMark(record, id)
  if (!png) throw new Error(`ChatGPT finished without drawing mark ${id}.`)
  return { proposal: proposal.directions[0] ?? direction, png, imageBy: 'chatgpt', imageModel: null }
}
