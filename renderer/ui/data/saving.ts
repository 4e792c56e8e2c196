/** Saves into a file of the user's: the main process asks where, and what is said of it stays for a moment. */
import { useState } from 'react'
import type { Result } from '../../../main/core/result'
import { ask } from './requests'
import { useLater } from './timers'

const SHOWN_MS = 5000

interface SaveWords {
  saved: (path: string) => string
  failed: string
}

/** `shownMs`: how long a success is told. With null it stays until somebody closes it, as a failure always does. */
export function useSaving<Name extends string>(shownMs: number | null = SHOWN_MS) {
  const [busy, setBusy] = useState<Name | null>(null)
  const [notice, setNotice] = useState<{ tone: 'success' | 'danger'; text: string } | null>(null)
  const passes = shownMs !== null && notice?.tone === 'success'
  useLater(passes && notice, shownMs ?? 0, () => setNotice(null))

  /** `request` gives the path, or null when the user wanted no file after all. */
  async function save(name: Name, request: () => Promise<Result<string | null>>, words: SaveWords) {
    setBusy(name)
    setNotice(null)
    const answer = await ask(request, words.failed)
    setBusy(null)
    if (!answer.ok) setNotice({ tone: 'danger', text: answer.error.message })
    else if (answer.data) setNotice({ tone: 'success', text: words.saved(answer.data) })
    return answer
  }
  return { busy, notice, setNotice, save }
}
