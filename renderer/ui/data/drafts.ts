/**
 * What the user has typed and not sent yet. It outlives a mistaken click, a reload and a restart, and goes when it is
 * set back to what it began as.
 */
import { useCallback, useEffect, useState } from 'react'
import { DRAFTS, keepForGood } from './kept-texts'
import { apiCacheScope } from './response-cache'

/** Where it is kept, for the user and workspace of this moment. */
export const draftName = (key: string) => `${DRAFTS}${apiCacheScope()}.${key}`

function read<T>(name: string, initial: T): T {
  try {
    const text = localStorage.getItem(name)
    return text === null ? initial : JSON.parse(text)
  } catch {
    return initial
  }
}

function write<T>(name: string, value: T, initial: T) {
  try {
    keepForGood(name, value === initial ? null : JSON.stringify(value))
  } catch {
    // Without storage the draft lasts as long as its screen.
  }
}

type Listener = (name: string, value: unknown) => void
/** Every part of the window that shows a draft. */
const holders = new Set<Listener>()

/** A draft that another part of the window may be showing. */
export const keptDraft = <T>(key: string): T | null => read<T | null>(draftName(key), null)

/** The draft has been taken, or is given up. */
export function dropDraft(key: string) {
  const name = draftName(key)
  write(name, null, null)
  for (const tell of holders) tell(name, null)
}

/** `initial` is a plain value: a text, a number, or null for a draft that isn't begun. */
export function useDraft<T>(key: string, initial: T): [T, (next: T) => void] {
  const name = draftName(key)
  const [held, setHeld] = useState(() => ({ name, value: read(name, initial) }))
  const current = held.name === name ? held : { name, value: read(name, initial) }
  if (current !== held) setHeld(current)
  useEffect(() => {
    const follow: Listener = (changed, value) => {
      if (changed === name) setHeld({ name, value: (value ?? initial) as T })
    }
    holders.add(follow)
    return () => {
      holders.delete(follow)
    }
  }, [name, initial])
  const change = useCallback(
    (value: T) => {
      write(name, value, initial)
      setHeld({ name, value })
      for (const tell of holders) tell(name, value)
    },
    [name, initial],
  )
  return [current.value, change]
}
