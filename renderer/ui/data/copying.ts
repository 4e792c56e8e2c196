/** Puts a text on the clipboard, and tells for a moment that it is there. */
import { useState } from 'react'
import { useLater } from './timers'

/** For so long "Copied" is shown. */
const COPIED_SHOWN_MS = 2000

export function useCopied() {
  /** Counted, so that each copy begins the time anew. Back at 0, nothing is said any more. */
  const [copies, setCopies] = useState(0)
  useLater(copies, COPIED_SHOWN_MS, () => setCopies(0))

  /** For what the main process has put on the clipboard. */
  const tellCopied = () => setCopies(last => last + 1)

  /** Answers false when the clipboard refuses. */
  async function copy(text: string) {
    try {
      await navigator.clipboard.writeText(text)
      tellCopied()
      return true
    } catch {
      return false
    }
  }
  return { copied: copies > 0, copy, tellCopied }
}
