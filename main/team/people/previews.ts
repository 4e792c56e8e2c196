// Makes the pictures that a conversation shows. They are made small enough for the window, and kept for when they are looked at again.

import { isImageFile } from '../../core/bridge/team'
import { isId } from '../../core/ids'
import { fail, ok, type Result } from '../../core/result'
import { getBytes, orNoTeam, path } from '../../session'
import type { FileAttachment } from '../records'
import { typeOf } from './file-types'

const PREVIEW_CAP = 32
/** Pictures with more bytes are made smaller: they would slow the window down. */
const LARGE_BYTES = 500 * 1024
/** In pixels. */
const LONGEST_SIDE = 1600
/** Seconds that making a picture smaller may take. */
const PATIENCE_S = 10

/** The previews by the files' ids, the oldest first. */
const previews = new Map<string, Promise<Result<string>>>()

/** Answers a data URL. It may only be used in an `<img>`, because there a script in an SVG can't run. */
export async function filePreview(
  conversationId: string,
  file: Pick<FileAttachment, 'fileId' | 'name' | 'contentType'>,
): Promise<Result<string>> {
  const { fileId } = file ?? {}
  if (!isId(conversationId) || !isId(fileId)) return fail('validation_failed', 'Unknown file.')
  const name = String(file.name ?? '')
  const contentType = String(file.contentType ?? '')
  if (!isImageFile({ name, contentType })) return fail('validation_failed', 'That file isn’t an image.')

  const keptPreview = previews.get(fileId)
  if (keptPreview) return keptPreview
  return keepPreviewOf(fileId, async () => {
    const read = await orNoTeam(getBytes(path`/team/conversations/${conversationId}/files/${fileId}`))
    return read.ok ? ok(await dataUrl(imageType(contentType) ?? typeOf(name), read.data)) : read
  })
}

/** Keeps the preview of a picture that was just uploaded, so that it needn't be fetched. */
export function keepPreview(fileId: string, contentType: string, bytes: Uint8Array): void {
  if (imageType(contentType)) void keepPreviewOf(fileId, async () => ok(await dataUrl(contentType, bytes)))
}

function keepPreviewOf(fileId: string, make: () => Promise<Result<string>>): Promise<Result<string>> {
  const preview = make()
  previews.set(fileId, preview)
  for (const oldest of [...previews.keys()].slice(0, -PREVIEW_CAP)) previews.delete(oldest)
  void preview.then(({ ok }) => {
    if (!ok) previews.delete(fileId)
  })
  return preview
}

const imageType = (type: string) => (/^image\/[\w.+-]+$/i.test(type) ? type : null)

async function dataUrl(type: string, bytes: Uint8Array): Promise<string> {
  const small = bytes.byteLength > LARGE_BYTES ? await scaleDown(bytes) : null
  const base64 = Buffer.from(small ?? bytes).toString('base64')
  return `data:${small ? 'image/webp' : type};base64,${base64}`
}

/** Null: the format can't be read here. The window may still know it. */
async function scaleDown(bytes: Uint8Array): Promise<Uint8Array | null> {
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
