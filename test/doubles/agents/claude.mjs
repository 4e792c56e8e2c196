// Claude Code: its sign-in, its test prompt, and the commands that it finds in its home folder.

import { existsSync, readdirSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { readLine } from './input.mjs'

const ACCOUNT = { authMethod: 'claude.ai', apiProvider: 'firstParty', subscriptionType: 'max' }
const SIGN_IN = 'https://claude.ai/oauth/authorize?code=true&client_id=double'

const print = event => console.log(JSON.stringify(event))

/** State: `version`, `account` (null: signed out), `asksForCode` (the sign-in waits for a pasted code). */
export default async function claude({ args, state }) {
  const { version = '2.1.358', account = ACCOUNT, asksForCode = false } = state.get()
  const [first, second] = args
  if (first === '--version') return void console.log(`${version} (Claude Code)`)
  if (first === 'auth' && second === 'status') {
    console.log(JSON.stringify({ loggedIn: Boolean(account), ...account }, null, 2))
    return account ? 0 : 1
  }
  if (first === 'auth' && second === 'login') {
    console.log('Opening browser to sign in…')
    console.log(`If the browser didn't open, visit: ${SIGN_IN}`)
    if (asksForCode && (await readLine()) !== 'code-from-page') {
      console.error('Login failed: invalid code')
      return 1
    }
    state.set({ account: args.includes('--console') ? { authMethod: 'console' } : ACCOUNT })
    return void console.log('Login successful.')
  }
  if (first === '-p') return answer(args.at(-1), version)
  console.error(`error: unknown command '${args.join(' ')}'`)
  return 1
}

function answer(prompt, version) {
  const session = { session_id: '0f1e2d3c-0000-4000-8000-000000000000' }
  const model = 'claude-sonnet-5'
  const commands = join(homedir(), '.claude', 'commands')
  const own = existsSync(commands) ? readdirSync(commands).map(file => file.replace(/\.md$/, '')) : []
  const start = { ...session, model, claude_code_version: version, slash_commands: ['init', ...own] }
  print({ type: 'system', subtype: 'init', ...start })
  const text = /Reply with exactly the text (\S+)/.exec(prompt)?.[1] ?? 'Hello.'
  const usage = {
    input_tokens: 1200,
    cache_creation_input_tokens: 30,
    cache_read_input_tokens: 4,
    output_tokens: 6,
  }
  const message = { id: 'msg_1', model, content: [{ type: 'text', text }], usage }
  print({ type: 'assistant', parent_tool_use_id: null, message })
  const cost = { duration_ms: 9, total_cost_usd: 0.0123 }
  print({ type: 'result', subtype: 'success', is_error: false, result: text, ...cost, ...session, usage })
}
