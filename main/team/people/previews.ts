// Pictures as a conversation shows them: small enough for the window, and at hand when they are looked at again.

import { isImageFile } from '../../core/bridge/team'
import { isId } from '../../core/ids'
import { fail, ok, type Result } from '../../core/result'
import { getBytes, orNoTeam, path } from '../../session'
import type { FileAttachment } from '../records'
import { typeOf } from './file-types'

const PREVIEW_CAP = 32
/** Larger ones would hold up the window. */
const LARGE = 500 * 1024
const LONGEST_SIDE = 1600
const PATIENCE_S = 10

/** By the file's id, the first to have come first. */
const previews = new Map<string, Promise<Result<string>>>()

/** A data address, for an `<img>` only: there, what a drawing brings along can't run. */
export async function filePreview(
  conversationId: string,
  file: Pick<FileAttachment, 'fileId' | 'name' | 'contentType'>,
): Promise<Result<string>> {
  const { fileId } = file ?? {}
  if (!isId(conversationId) || !isId(fileId)) return fail('validation_failed', 'Unknown file.')
  const name = String(file.name ?? '')
  const contentType = String(file.contentType ?? '')
  if (!isImageFile({ name, contentType })) return fail('validation_failed', 'That file isn’t an image.')
  const known = previews.get(fileId)
  if (known) return known
  return keep(fileId, async () => {
    const read = await orNoTeam(getBytes(path`/team/conversations/${conversationId}/files/${fileId}`))
    return read.ok ? ok(await dataUrl(imageType(contentType) ?? typeOf(name), read.data)) : read
  })
}

/** What was just sent from here needn't be fetched. */
export function keepPreview(fileId: string, contentType: string, bytes: Uint8Array): void {
  if (imageType(contentType)) void keep(fileId, async () => ok(await dataUrl(contentType, bytes)))
}

function keep(fileId: string, make: () => Promise<Result<string>>): Promise<Result<string>> {
  const made = make()
  previews.set(fileId, made)
  for (const oldest of [...previews.keys()].slice(0, -PREVIEW_CAP)) previews.delete(oldest)
  void made.then(({ ok }) => ok || previews.delete(fileId))
  return made
}

const imageType = (type: string) => (/^image\/[\w.+-]+$/i.test(type) ? type : null)

async function dataUrl(type: string, bytes: Uint8Array): Promise<string> {
  const small = bytes.byteLength > LARGE ? await scaled(bytes) : null
  return `data:${small ? 'image/webp' : type};base64,${Buffer.from(small ?? bytes).toString('base64')}`
}

/** Null when it is none of the formats that can be read here: the window may still know it. */
async function scaled(bytes: Uint8Array): Promise<Uint8Array | null> {
  try {
    const { default: sharp } = await import('sharp')
    return await sharp(bytes, { animated: true })
      .timeout({ seconds: PATIENCE_S })
      .autoOrient()
      .resize(LONGEST_SIDE, LONGEST_SIDE, { fit: 'inside', withoutEnlargement: true })
      .webp({ effort: 2 })
      .toBuffer()
  } catch {
    return null
  }
}
