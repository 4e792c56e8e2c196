/** Pictures that were sent, as the window shows them. Each is asked for once, and those seen lately are at hand. */
import { useEffect, useState } from 'react'
import { isImageFile } from '../../../../main/core/bridge/team'
import type { FileAttachment, MessageAttachment } from '../../../../main/team/records'
import { ask } from '../../../ui/data'

const PREVIEW_CACHE_CAP = 32

type Picture = Pick<FileAttachment, 'fileId' | 'name' | 'contentType'>

/** By the file's id, the first to have come first. */
const previewCache = new Map<string, string>()
const previewInflight = new Map<string, Promise<string | null>>()

function rememberPreview(fileId: string, dataUrl: string) {
  if (previewCache.size >= PREVIEW_CACHE_CAP && !previewCache.has(fileId)) {
    previewCache.delete(previewCache.keys().next().value!)
  }
  previewCache.set(fileId, dataUrl)
}

/** Null when there is none to be had now; it is asked for again the next time. */
function loadPreview(conversationId: string, { fileId, name, contentType }: Picture) {
  const known = previewCache.get(fileId)
  if (known) return Promise.resolve(known)
  const underway = previewInflight.get(fileId)
  if (underway) return underway
  const request = ask(() =>
    window.plovin!.team.filePreview(conversationId, { fileId, name, contentType }),
  ).then(answer => {
    previewInflight.delete(fileId)
    if (!answer.ok) return null
    rememberPreview(fileId, answer.data)
    return answer.data
  })
  previewInflight.set(fileId, request)
  return request
}

type Preview = { state: 'none' | 'loading' | 'failed' } | { state: 'loaded'; src: string }

/** "none": it is no picture. */
export function useImagePreview(conversationId: string, attachment: MessageAttachment): Preview {
  const picture = attachment.kind === 'file' && isImageFile(attachment) ? attachment : null
  const fileId = picture?.fileId ?? null
  const [loaded, setLoaded] = useState<{ fileId: string; src: string | null } | null>(null)
  // biome-ignore lint/correctness/useExhaustiveDependencies: the id stands for the whole file
  useEffect(() => {
    if (!picture) return
    let current = true
    void loadPreview(conversationId, picture).then(src => {
      if (current) setLoaded({ fileId: picture.fileId, src })
    })
    return () => {
      current = false
    }
  }, [conversationId, fileId])
  if (!fileId) return { state: 'none' }
  const known = loaded?.fileId === fileId ? loaded.src : (previewCache.get(fileId) ?? undefined)
  if (known === undefined) return { state: 'loading' }
  return known === null ? { state: 'failed' } : { state: 'loaded', src: known }
}
