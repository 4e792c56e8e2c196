/**
 * What a conversation still has to send: it outlives another conversation, a lost connection and a reload of the window,
 * and belongs to the user and workspace in which it was begun.
 */

import { useSyncExternalStore } from 'react'
import { jsonIn, listOf } from '../../../common/json'
import { draftName } from '../../ui/data/drafts'
import { keepForGood } from '../../ui/data/kept-texts'

interface KeptList<Item> {
  get: () => readonly Item[]
  change: (next: (items: readonly Item[]) => readonly Item[]) => void
  subscribe: (listener: () => void) => () => void
}

/** `revive` gives what is left of the items when the window that was busy with them is gone. */
export function keptLists<Item>(kind: string, revive: (items: Item[]) => Item[]) {
  const lists = new Map<string, KeptList<Item>>()
  return (conversationId: string): KeptList<Item> => {
    const name = draftName(`${kind}.${conversationId}`)
    const list = lists.get(name) ?? keptList(name, revive)
    lists.set(name, list)
    return list
  }
}

const NONE: readonly never[] = []

function keptList<Item>(name: string, revive: (items: Item[]) => Item[]): KeptList<Item> {
  const listeners = new Set<() => void>()
  /** Read anew only when the storage holds something else: of what happens now, it knows nothing. */
  let known: { text: string | null; items: readonly Item[] } = { text: null, items: NONE }

  function get() {
    const text = stored(name)
    if (text !== known.text) known = { text, items: revive(listOf(jsonIn(text ?? '')) as Item[]) }
    return known.items
  }
  return {
    get,
    change(next) {
      const items = next(get())
      store(name, items.length ? JSON.stringify(items) : null)
      known = { text: stored(name), items }
      for (const listener of [...listeners]) listener()
    },
    subscribe(listener) {
      listeners.add(listener)
      return () => listeners.delete(listener)
    },
  }
}

export const useKeptList = <Item>(list: KeptList<Item>) => useSyncExternalStore(list.subscribe, list.get)

function stored(name: string): string | null {
  try {
    return localStorage.getItem(name)
  } catch {
    return null
  }
}

function store(name: string, text: string | null) {
  try {
    keepForGood(name, text)
  } catch {
    // Without storage it lasts as long as the window.
  }
}
