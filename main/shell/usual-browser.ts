// macOS gives an address to a running instance of the user's usual browser, whichever that is. Where that browser draws
// this application's window as well, it would come back to us: so the program itself is told, which knows its usual
// instance by the profile.

import { type Command, run } from './run'

const ASK = `ObjC.import('AppKit')
function run([address]) {
  const app = $.NSWorkspace.sharedWorkspace.URLForApplicationToOpenURL($.NSURL.URLWithString(address))
  return ObjC.unwrap(app.path)
}`

/** `address` is any of the kind that is to be opened. */
const askForApplication = (address: string): Command => ({
  program: 'osascript',
  args: ['-l', 'JavaScript', '-e', ASK, address],
})

/** Null when another application takes such addresses. */
export async function usualInstance(
  url: string,
  browserProgram: () => string,
  what: string,
): Promise<Command | null> {
  const { protocol } = new URL(url)
  const example = protocol === 'mailto:' ? 'mailto:nobody@example.com' : `${protocol}//example.com`
  const { output } = await run(askForApplication(example)).catch(() => ({ output: '' }))
  const bundle = output.trim()
  const program = browserProgram()
  return bundle && program.startsWith(`${bundle}/`) ? { program, args: [what] } : null
}
