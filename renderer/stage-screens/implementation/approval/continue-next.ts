/** Whether the next phase starts right after a merge, as the user last chose it in any project. */

const KEY = 'plovin:stage06-continue-next'

export function readContinue(): boolean {
  try {
    return localStorage.getItem(KEY) !== 'false'
  } catch {
    return true
  }
}

export function saveContinue(on: boolean) {
  try {
    localStorage.setItem(KEY, String(on))
  } catch {
    // Without storage the choice is made anew each time.
  }
}
