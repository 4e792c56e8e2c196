// Gemini CLI: signed in to Google by its first run, which asks before it opens the browser.

import { existsSync, mkdirSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { geminiTurn } from './gemini-turn.mjs'
import { optionOf, readLine } from './input.mjs'

/** State: `version`. Whether it is signed in stands in its own folder, as with the real one. */
export default async function gemini({ args, folder, state }) {
  const { version = '0.72.0' } = state.get()
  if (args[0] === '--version') return void console.log(version)
  if (optionOf(args, '--approval-mode') === 'yolo') {
    console.error('YOLO mode is enabled. All tool calls will be automatically approved.')
  }
  const own = join(process.env.GEMINI_CLI_HOME || homedir(), '.gemini')
  const accounts = join(own, 'google_accounts.json')
  if (process.env.GOOGLE_GENAI_USE_GCA === 'true' && !existsSync(accounts)) {
    if (process.env.NO_BROWSER) {
      console.error('Manual authorization is required but the current session is non-interactive.')
      return 41
    }
    process.stdout.write('Opening authentication page in your browser. Do you want to continue? [Y/n]: ')
    if ((await readLine()) !== 'y') {
      console.error('Authentication cancelled')
      return 41
    }
    mkdirSync(own, { recursive: true })
    writeFileSync(accounts, JSON.stringify({ active: 'ana@example.com', old: [] }))
    console.log('')
  }
  return geminiTurn({ args, folder, state })
}
