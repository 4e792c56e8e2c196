/**
 * Texts that outlive everything, as what the user has typed. The main process keeps them beside the browser's storage,
 * which loses its last seconds when the browser is ended.
 */
import { SELECTED_PROJECT } from '../../../common/projects'
import { keepText } from './response-cache'

export const DRAFTS = 'plovin.draft.1.'
const isOurs = (name: string) => name.startsWith(DRAFTS) || name.startsWith(SELECTED_PROJECT)

/** Null: there is none anymore. Throws without storage. */
export function keepForGood(name: string, text: string | null) {
  window.plovin?.keepText(name, text)
  if (text === null) localStorage.removeItem(name)
  else keepText(name, text)
}

/** Before any screen looks for them. */
export async function restoreTexts(): Promise<void> {
  try {
    const kept = await window.plovin!.keptTexts()
    const here = Object.keys(localStorage).filter(isOurs)
    // An earlier version has left them to the browser alone.
    if (!kept) {
      for (const name of here) window.plovin!.keepText(name, localStorage.getItem(name))
    } else {
      for (const name of here) {
        if (!(name in kept)) localStorage.removeItem(name)
      }
      for (const [name, text] of Object.entries(kept)) {
        if (localStorage.getItem(name) !== text) keepText(name, text)
      }
    }
  } catch {
    // The browser's own are there.
  }
}
