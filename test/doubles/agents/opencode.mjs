// OpenCode: its version and its turns. It has no account of its own, so there is nothing to sign in to.

import { openCodeTurn } from './opencode-turn.mjs'

/** State: `version`. Its turns keep `sessions` there. */
export default function opencode({ args, folder, state }) {
  const { version = '1.19.5' } = state.get()
  if (args[0] === '--version') return void console.log(version)
  if (args[0] === 'run') return openCodeTurn({ args, folder, state })
  console.error(`Unknown arguments: ${args.join(' ')}`)
  return 1
}
