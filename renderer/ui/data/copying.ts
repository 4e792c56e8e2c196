/** Puts a text on the clipboard, and tells for a moment that it is there. */
import { useState } from 'react'
import { useLater } from './timers'

const SHOWN_MS = 2000

export function useCopied() {
  const [copied, setCopied] = useState(0)
  useLater(copied, SHOWN_MS, () => setCopied(0))

  /** The main process has put something on the clipboard. */
  const tellCopied = () => setCopied(last => last + 1)

  /** False when the clipboard refuses. */
  async function copy(text: string) {
    try {
      await navigator.clipboard.writeText(text)
      tellCopied()
      return true
    } catch {
      return false
    }
  }
  return { copied: copied > 0, copy, tellCopied }
}
