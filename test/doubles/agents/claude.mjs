// Claude Code: its version, its sign-in, and its turns. It prints what the real one prints, but opens no browser and
// asks no server: whoever signs in is let in at once, or with the right code.

import { existsSync, readdirSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { claudeTurn } from './claude-turn.mjs'
import { readLine } from './input.mjs'

const SUBSCRIPTION = { authMethod: 'claude.ai', apiProvider: 'firstParty', subscriptionType: 'max' }
const SIGN_IN_PAGE = 'https://claude.ai/oauth/authorize?code=true&client_id=double'

/**
 * State: `version`, `account` (null: signed out), `asksForCode` (the sign-in waits until "code-from-page" is pasted).
 * Its turns keep `sessions` and `spent` there.
 */
export default async function claude({ args, folder, state }) {
  const { version = '2.1.358', account = SUBSCRIPTION, asksForCode = false } = state.get()
  const [first, second] = args
  if (first === '--version') return void console.log(`${version} (Claude Code)`)

  if (first === 'auth' && second === 'status') {
    console.log(JSON.stringify({ loggedIn: Boolean(account), ...account }, null, 2))
    return account ? 0 : 1
  }

  if (first === 'auth' && second === 'login') {
    console.log('Opening browser to sign in…')
    console.log(`If the browser didn't open, visit: ${SIGN_IN_PAGE}`)
    if (asksForCode && (await readLine()) !== 'code-from-page') {
      console.error('Login failed: invalid code')
      return 1
    }
    state.set({ account: args.includes('--console') ? { authMethod: 'console' } : SUBSCRIPTION })
    return void console.log('Login successful.')
  }

  if (first === '-p') return claudeTurn({ args, folder, state, version, commands: slashCommands() })
  console.error(`error: unknown command '${args.join(' ')}'`)
  return 1
}

/** One that it always has, and those that it finds in the user's home folder. */
function slashCommands() {
  const folder = join(homedir(), '.claude', 'commands')
  const files = existsSync(folder) ? readdirSync(folder) : []
  return ['init', ...files.map(file => file.replace(/\.md$/, ''))]
}
