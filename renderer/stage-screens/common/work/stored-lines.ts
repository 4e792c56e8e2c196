/** What an agent or a check has printed, where the stage’s view doesn’t bring it along. */
import { useEffect, useEffectEvent, useState } from 'react'

/** Another key means that there is more to read, or something else. Nothing is asked for without one. */
export function useStoredLines<Line>(key: string | null, load: () => Promise<readonly Line[]>) {
  const [known, setKnown] = useState<{ key: string; lines: readonly Line[] } | null>(null)
  const read = useEffectEvent(async (isCurrent: () => boolean) => {
    if (key === null) return
    const lines = await load()
    if (isCurrent()) setKnown({ key, lines })
  })
  // biome-ignore lint/correctness/useExhaustiveDependencies: another key is other output
  useEffect(() => {
    let current = true
    void read(() => current)
    return () => {
      current = false
    }
  }, [key])
  const there = known !== null && known.key === key
  return { lines: there ? known.lines : NONE, loading: key !== null && !there }
}

const NONE: readonly never[] = []
