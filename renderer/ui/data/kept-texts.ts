/**
 * Texts that outlive everything, as what the user has typed. The main process keeps them beside the browser's storage,
 * which loses its last seconds when the browser is ended.
 */
import { SELECTED_PROJECT } from '../../../common/projects'
import { keepText } from './response-cache'

export const DRAFTS = 'plovin.draft.1.'
/** Whether a name in the browser's storage is one of the texts that the main process keeps, too. */
const isKeptHere = (name: string) => name.startsWith(DRAFTS) || name.startsWith(SELECTED_PROJECT)

/** Keeps a text in both places; null removes it. Throws where the browser has no storage. */
export function keepForGood(name: string, text: string | null) {
  window.plovin?.keepText(name, text)
  if (text === null) localStorage.removeItem(name)
  else keepText(name, text)
}

/** Brings the browser's storage in step with what the main process has kept. To be done before any screen reads a text. */
export async function restoreTexts(): Promise<void> {
  try {
    const keptTexts = await window.plovin!.keptTexts()
    const namesHere = Object.keys(localStorage).filter(isKeptHere)
    if (!keptTexts) {
      // Nothing was ever written there, as after a crash right behind the first text: from now on the main process has them, too.
      for (const name of namesHere) window.plovin!.keepText(name, localStorage.getItem(name))
    } else {
      for (const name of namesHere) {
        if (!(name in keptTexts)) localStorage.removeItem(name)
      }
      for (const [name, text] of Object.entries(keptTexts)) {
        if (localStorage.getItem(name) !== text) keepText(name, text)
      }
    }
  } catch {
    // Then the texts are as the browser has kept them.
  }
}
