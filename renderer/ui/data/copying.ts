/** Puts a text on the clipboard, and tells for a moment that it is there. */
import { useEffect, useState } from 'react'

const SHOWN_MS = 2000

export function useCopied() {
  const [copied, setCopied] = useState(0)
  useEffect(() => {
    if (!copied) return
    const timer = setTimeout(() => setCopied(0), SHOWN_MS)
    return () => clearTimeout(timer)
  }, [copied])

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
