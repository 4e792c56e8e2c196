/**
 * What the user has typed and not sent yet. It outlives a mistaken click, a reload and a restart, and goes when it is
 * set back to what it began as.
 */
import { useCallback, useEffect, useState } from 'react'
import { DRAFTS, keepForGood } from './kept-texts'
import { apiCacheScope } from './response-cache'

/** The name in the browser's storage. Each user has drafts of their own in each workspace. */
export const draftName = (key: string) => `${DRAFTS}${apiCacheScope()}.${key}`

function readDraft<T>(name: string, initial: T): T {
  try {
    const text = localStorage.getItem(name)
    return text === null ? initial : JSON.parse(text)
  } catch {
    return initial
  }
}

/** A draft that is as it began isn't kept. */
function writeDraft<T>(name: string, value: T, initial: T) {
  try {
    keepForGood(name, value === initial ? null : JSON.stringify(value))
  } catch {
    // Without storage the draft lasts as long as its screen.
  }
}

type Listener = (name: string, value: unknown) => void
/** Called when a draft changes, since several parts of the window may show the same one. */
const draftListeners = new Set<Listener>()

/** Reads a draft without following it. Null: there is none. */
export const keptDraft = <T>(key: string): T | null => readDraft<T | null>(draftName(key), null)

/** Removes a draft that has been sent or given up. */
export function dropDraft(key: string) {
  const name = draftName(key)
  writeDraft(name, null, null)
  for (const tell of draftListeners) tell(name, null)
}

/** As `useState`, for a draft. `initial` is a plain value: a text, a number, or null for a draft that isn't begun. */
export function useDraft<T>(key: string, initial: T): [T, (next: T) => void] {
  const name = draftName(key)
  const [draft, setDraft] = useState(() => ({ name, value: readDraft(name, initial) }))
  // Another key shows another draft at once, and not only at the next drawing.
  const current = draft.name === name ? draft : { name, value: readDraft(name, initial) }
  if (current !== draft) setDraft(current)

  useEffect(() => {
    const follow: Listener = (changed, value) => {
      if (changed === name) setDraft({ name, value: (value ?? initial) as T })
    }
    draftListeners.add(follow)
    return () => {
      draftListeners.delete(follow)
    }
  }, [name, initial])

  const change = useCallback(
    (value: T) => {
      writeDraft(name, value, initial)
      setDraft({ name, value })
      for (const tell of draftListeners) tell(name, value)
    },
    [name, initial],
  )
  return [current.value, change]
}
