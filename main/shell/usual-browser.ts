// macOS gives an address to any running instance of the user's usual browser. When the same browser draws this
// application's windows, that may be our own instance. So its program is started with the address: it finds the instance
// that the user browses with, by the profile.

import { type Command, run } from './run'

const ASK_SCRIPT = `ObjC.import('AppKit')
function run([address]) {
  const app = $.NSWorkspace.sharedWorkspace.URLForApplicationToOpenURL($.NSURL.URLWithString(address))
  return ObjC.unwrap(app.path)
}`

/** Asks macOS for the application that opens addresses such as this one. */
const askForApplication = (address: string): Command => ({
  program: 'osascript',
  args: ['-l', 'JavaScript', '-e', ASK_SCRIPT, address],
})

/**
 * The command that opens `target` in the user's usual browser: the address `url`, or a file that leads there when it is
 * secret. Null when another application than the browser of our windows takes addresses like `url`.
 */
export async function usualInstance(
  url: string,
  browserProgram: () => string,
  target: string,
): Promise<Command | null> {
  // The address itself may be a secret, and stands in no command line.
  const { protocol } = new URL(url)
  const example = protocol === 'mailto:' ? 'mailto:nobody@example.com' : `${protocol}//example.com`
  const { output } = await run(askForApplication(example)).catch(() => ({ output: '' }))
  const bundle = output.trim()
  const program = browserProgram()
  return bundle && program.startsWith(`${bundle}/`) ? { program, args: [target] } : null
}
