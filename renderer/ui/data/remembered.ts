/** Small choices of the user that outlive a restart. Storage may be off: then they last as long as their screen. */
import { useState } from 'react'

/** The text that is kept under `key`, and how to change it. Null: none is kept. */
export function useRemembered(key: string) {
  const [value, setValue] = useState(() => {
    try {
      return localStorage.getItem(key)
    } catch {
      return null
    }
  })
  const remember = (next: string | null) => {
    setValue(next)
    try {
      if (next === null) localStorage.removeItem(key)
      else localStorage.setItem(key, next)
    } catch {}
  }
  return [value, remember] as const
}
