// Taking the focus from other applications, which only macOS needs to be asked for.

import type { Browser } from './browser/browser'
import { run } from './run'

const SCRIPT = `
ObjC.import('AppKit')
function run([pid]) {
  const app = $.NSRunningApplication.runningApplicationWithProcessIdentifier(Number(pid))
  app.activateWithOptions($.NSApplicationActivateIgnoringOtherApps)
}`

export function createFocus(browser: Browser): () => Promise<void> {
  return async () => {
    const pid = browser.pid()
    if (process.platform !== 'darwin' || !pid) return
    await run({ program: 'osascript', args: ['-l', 'JavaScript', '-e', SCRIPT, String(pid)] }).catch(() => {})
  }
}
