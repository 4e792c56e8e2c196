/**
 * Lists that are kept in the browser's storage, one for each conversation: what still has to be sent. They survive a
 * reload of the window, and belong to the user and workspace in which they were begun.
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

/**
 * Answers a function that finds a conversation's list. `revive` says what becomes of the items after a reload: whatever
 * the window was doing with them has ended.
 */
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
  /**
   * The items in memory, and the text that the storage had for them. They are only read from the storage, and revived, if
   * somebody else has changed that text.
   */
  let current: { text: string | null; items: readonly Item[] } = { text: null, items: NONE }

  function get() {
    const text = readText(name)
    if (text !== current.text) current = { text, items: revive(listOf(jsonIn(text ?? '')) as Item[]) }
    return current.items
  }
  return {
    get,
    change(next) {
      const items = next(get())
      writeText(name, items.length ? JSON.stringify(items) : null)
      current = { text: readText(name), items }
      for (const listener of [...listeners]) listener()
    },
    subscribe(listener) {
      listeners.add(listener)
      return () => listeners.delete(listener)
    },
  }
}

export const useKeptList = <Item>(list: KeptList<Item>) => useSyncExternalStore(list.subscribe, list.get)

function readText(name: string): string | null {
  try {
    return localStorage.getItem(name)
  } catch {
    return null
  }
}

function writeText(name: string, text: string | null) {
  try {
    keepForGood(name, text)
  } catch {
    // Without storage, the list lasts as long as the window.
  }
}
