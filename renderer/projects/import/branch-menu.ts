/** The menu of branches below their field: whether it is open, which branches it lists, and what the keys do in it. */
import { type KeyboardEvent, useState } from 'react'
import { MAX_ROWS } from './repository-picker'

const KEY_STEPS: Partial<Record<string, number>> = { ArrowDown: 1, ArrowUp: -1 }

interface BranchMenuOptions {
  /** What stands in the field. */
  value: string
  onChange: (branch: string) => void
  /** Null while they aren't known. Then the menu doesn't open. */
  branches: readonly string[] | null
  disabled: boolean
}

export function useBranchMenu({ value, onChange, branches, disabled }: BranchMenuOptions) {
  const [isWanted, setWanted] = useState(false)
  // The menu lists all branches until the user types.
  const [isFiltering, setFiltering] = useState(false)
  const [activeIndex, setActiveIndex] = useState(0)

  const isOpen = isWanted && branches !== null && !disabled
  const typed = value.trim().toLowerCase()
  const matches = (branches ?? []).filter(branch => !isFiltering || branch.toLowerCase().includes(typed))
  const rows = matches.slice(0, MAX_ROWS)

  const close = () => setWanted(false)

  function showAll() {
    const currentIndex = (branches ?? []).slice(0, MAX_ROWS).indexOf(value)
    setFiltering(false)
    setActiveIndex(Math.max(0, currentIndex))
    setWanted(true)
  }

  function pick(branch: string) {
    onChange(branch)
    setWanted(false)
    setFiltering(false)
  }

  function type(text: string) {
    onChange(text)
    setFiltering(true)
    setActiveIndex(0)
    setWanted(true)
  }

  /** Answers whether the key did something in the menu. */
  function takeKey(key: string): boolean {
    const step = KEY_STEPS[key]
    if (step) {
      if (isOpen) setActiveIndex(Math.min(rows.length - 1, Math.max(0, activeIndex + step)))
      else showAll()
      return true
    }
    if (!isOpen) return false

    if (key === 'Escape') {
      close()
      return true
    }
    if (key !== 'Enter') return false
    const branch = rows[activeIndex]
    if (branch) pick(branch)
    return true
  }

  function onKeyDown(event: KeyboardEvent) {
    // Otherwise the key would also close the dialog, or move the cursor.
    if (takeKey(event.key)) event.preventDefault()
  }

  return {
    isOpen,
    rows,
    /** With those that have no room among the rows. */
    matchCount: matches.length,
    activeIndex,
    setActiveIndex,
    showAll,
    close,
    pick,
    type,
    onKeyDown,
  }
}
