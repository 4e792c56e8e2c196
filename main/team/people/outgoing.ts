// Checks a message before it is sent. Names and notes that are too long are cut. Anything else that the service wouldn't take is refused.

import { randomUUID } from 'node:crypto'
import { z } from 'zod'
import { formatCount } from '../../../common/amounts'
import { LONGEST, MOST_ATTACHMENTS } from '../../../common/limits'
import { MOST_STAGES } from '../../../common/pipelines'
import { ID } from '../../core/ids'
import { fail, ok, type Result } from '../../core/result'
import type { NewMessage } from '../records'

/** In characters, of a file's type. */
const LONGEST_TYPE = 100

/**
 * Trimming and the check for emptiness come before the cut, so blank text fails while long text is
 * shortened and passes. With a limit of 200, a text of 250 characters keeps its first 200.
 */
const upTo = (length: number) =>
  z
    .string()
    .trim()
    .min(1)
    .transform(text => text.slice(0, length))
const Id = z.string().regex(ID)
const Positive = z.int().positive()
/**
 * A blank note or one that isn't a string becomes undefined here, so it can't make the whole
 * attachment invalid.
 */
const note = upTo(LONGEST.attachmentNote).optional().catch(undefined)

/**
 * An unknown kind or a missing field fails the parse. Keys that aren't listed for a kind are
 * dropped.
 */
const Attachment = z.discriminatedUnion('kind', [
  z.object({
    kind: z.literal('artifact'),
    artifactId: Id,
    version: Positive.optional().catch(undefined),
    note,
  }),
  z.object({ kind: z.literal('stage'), projectId: Id, stageNumber: Positive.max(MOST_STAGES), note }),
  z.object({
    kind: z.literal('file'),
    fileId: Id,
    name: upTo(LONGEST.fileName),
    contentType: upTo(LONGEST_TYPE),
    sizeBytes: Positive,
  }),
])

const invalid = (message: string) => fail('validation_failed', message)

export function cleanMessage(input: unknown): Result<NewMessage> {
  const fields = (input ?? {}) as Record<keyof NewMessage, unknown>
  const text = typeof fields.text === 'string' ? fields.text.trim() : ''
  if (text.length > LONGEST.message) {
    return invalid(`Keep the message under ${formatCount(LONGEST.message)} characters.`)
  }

  const attachedItems = Array.isArray(fields.attachments) ? fields.attachments : []
  // Counted before the items are parsed, so six broken ones are refused for their number.
  if (attachedItems.length > MOST_ATTACHMENTS) {
    return invalid(`Attach at most ${MOST_ATTACHMENTS} items to a message.`)
  }
  const attachments = z.array(Attachment).safeParse(attachedItems)
  if (!attachments.success) {
    return invalid('One of the attachments isn’t valid anymore. Remove it and try again.')
  }
  if (!text && !attachedItems.length) return invalid('Write a message or attach something.')

  const { clientId } = fields
  // The sender's id is kept if it fits, so a message sent again carries the same one. "short" has
  // five characters and is replaced by a UUID.
  const hasClientId = typeof clientId === 'string' && /^[\w-]{8,64}$/.test(clientId)
  return ok({ text, attachments: attachments.data, clientId: hasClientId ? clientId : randomUUID() })
}
