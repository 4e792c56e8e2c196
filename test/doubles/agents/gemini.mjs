// Gemini CLI: its version, and its turns. It has no command for signing in: as with the real one, the first run does
// it, and asks before it opens the browser. No browser opens here, and whoever agrees is signed in.

import { existsSync, mkdirSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { geminiTurn } from './gemini-turn.mjs'
import { optionOf, readLine } from './input.mjs'

/** What it ends with when nobody is signed in. */
const NOT_SIGNED_IN = 41

/** State: `version`. Whether somebody is signed in stands in its own folder, as with the real one. */
export default async function gemini({ args, folder, state }) {
  const { version = '0.72.0' } = state.get()
  if (args[0] === '--version') return void console.log(version)
  if (optionOf(args, '--approval-mode') === 'yolo') {
    console.error('YOLO mode is enabled. All tool calls will be automatically approved.')
  }

  const ownFolder = join(process.env.GEMINI_CLI_HOME || homedir(), '.gemini')
  const accounts = join(ownFolder, 'google_accounts.json')
  const usesGoogleAccount = process.env.GOOGLE_GENAI_USE_GCA === 'true'
  if (usesGoogleAccount && !existsSync(accounts)) {
    if (process.env.NO_BROWSER) {
      console.error('Manual authorization is required but the current session is non-interactive.')
      return NOT_SIGNED_IN
    }
    process.stdout.write('Opening authentication page in your browser. Do you want to continue? [Y/n]: ')
    if ((await readLine()) !== 'y') {
      console.error('Authentication cancelled')
      return NOT_SIGNED_IN
    }
    mkdirSync(ownFolder, { recursive: true })
    writeFileSync(accounts, JSON.stringify({ active: 'ana@example.com', old: [] }))
    console.log('')
  }
  return geminiTurn({ args, folder, state })
}
