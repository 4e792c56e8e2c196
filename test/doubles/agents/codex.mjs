// The Codex CLI: its version, its sign-in in the browser or with a one-time code, the short prompt that a connection
// test sends, and its turns. Nobody has to open the browser: the sign-in always succeeds at once.

import { writeFileSync } from 'node:fs'
import { setTimeout as wait } from 'node:timers/promises'
import { codexTurn } from './codex-turn.mjs'
import { optionOf } from './input.mjs'

/** What `codex login status` says of each kind of account. */
const STATUS = {
  ChatGPT: 'Logged in using ChatGPT',
  'API key': 'API key configured - sk-doubl***45678\nAuthentication is checked when you send a request.',
}

/** State: `version`, `account` ("ChatGPT", "API key"; null: signed out). */
export default async function codex({ args, folder, state }) {
  const { version = '0.177.3', account = 'ChatGPT' } = state.get()
  const [first, second] = args
  if (first === '--version') return void console.log(`codex-cli ${version}`)

  if (first === 'login' && second === 'status') {
    console.error(STATUS[account] ?? 'Not logged in')
    return account ? 0 : 1
  }
  if (first === 'login') return signIn(state, { withCode: second === '--device-auth' })

  if (first === 'exec' && args.includes('-o')) return answerTestPrompt(args)
  if (first === 'exec') return codexTurn({ folder })
  console.error(`error: unrecognized subcommand '${args.join(' ')}'`)
  return 2
}

async function signIn(state, { withCode }) {
  // Whoever signs in is signed out until it has succeeded.
  state.set({ account: null })
  if (withCode) {
    console.log('Open this link in your browser (and sign in):\n   https://auth.openai.com/codex/device.')
    await wait(50)
    console.log('Enter this one-time code:\n   ABCD-12345')
  } else {
    console.error('Starting local login server on http://localhost:1455.')
    console.error('If your browser did not open, navigate to this URL to authenticate:\n')
    console.error('https://auth.openai.com/oauth/authorize?redirect_uri=http%3A%2F%2Flocalhost%3A1455')
  }
  state.set({ account: 'ChatGPT' })
  console.error('Successfully logged in')
}

/** The answer also goes into the file that the option `-o` names. */
function answerTestPrompt(args) {
  const text = /Reply with exactly the text (\S+)/.exec(args.at(-1))?.[1] ?? 'Hello.'
  console.error('model: gpt-6\nsession id: 019a-double\n--------\ntokens used\n1,234')
  writeFileSync(optionOf(args, '-o'), text)
  console.log(text)
}
