/** The pictures of the screens, by the ids of their frames: asked for again when there are new ones. */
import { useEffect, useState } from 'react'

export type Thumbnails = Readonly<Record<string, string>>

export function useThumbnails(projectId: string, version: number): Thumbnails {
  const [thumbnails, setThumbnails] = useState<Thumbnails>({})
  // biome-ignore lint/correctness/useExhaustiveDependencies: another version is other pictures
  useEffect(() => {
    let current = true
    window.plovin!.stage04.thumbnails(projectId).then(
      answer => {
        if (current && answer.ok) setThumbnails(answer.data)
      },
      () => {},
    )
    return () => {
      current = false
    }
  }, [projectId, version])
  return thumbnails
}
