/** Loads the pictures that were sent in conversations. The last ones stay in memory, so that they are shown at once. */
import { isImageFile } from '../../../../main/core/bridge/team'
import type { Result } from '../../../../main/core/result'
import type { FileAttachment, MessageAttachment } from '../../../../main/team/records'
import { ask, useApi } from '../../../ui/data'

/** How many pictures stay in memory. */
const PREVIEW_CACHE_CAP = 32

type Picture = Pick<FileAttachment, 'fileId' | 'name' | 'contentType'>

/** The pictures as data URLs, by the file's id. The oldest entry comes first. */
const previewCache = new Map<string, string>()

function rememberPreview(fileId: string, dataUrl: string) {
  if (previewCache.size >= PREVIEW_CACHE_CAP && !previewCache.has(fileId)) {
    previewCache.delete(previewCache.keys().next().value!)
  }
  previewCache.set(fileId, dataUrl)
}

/** Failures aren't remembered: such a picture is asked for again the next time. */
async function loadPreview(
  conversationId: string,
  { fileId, name, contentType }: Picture,
): Promise<Result<string>> {
  const cached = previewCache.get(fileId)
  if (cached) return { ok: true, data: cached }

  const answer = await ask(() =>
    window.plovin!.team.filePreview(conversationId, { fileId, name, contentType }),
  )
  if (answer.ok) rememberPreview(fileId, answer.data)
  return answer
}

type Preview = { state: 'none' | 'loading' | 'failed' } | { state: 'loaded'; src: string }

/** The state "none" means that the attachment is no picture. */
export function useImagePreview(conversationId: string, attachment: MessageAttachment): Preview {
  const picture = attachment.kind === 'file' && isImageFile(attachment) ? attachment : null
  const { data, loading } = useApi(
    'team.filePreview',
    picture && (() => loadPreview(conversationId, picture)),
    [conversationId, picture?.fileId],
    { keep: false },
  )
  if (!picture) return { state: 'none' }

  const src = data ?? previewCache.get(picture.fileId)
  return src ? { state: 'loaded', src } : { state: loading ? 'loading' : 'failed' }
}
