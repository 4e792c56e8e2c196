// The Codex CLI: its sign-in in the browser and with a one-time code, its test prompt, and its turns.

import { writeFileSync } from 'node:fs'
import { setTimeout as wait } from 'node:timers/promises'
import { codexTurn } from './codex-turn.mjs'

const ACCOUNT = {
  ChatGPT: 'Logged in using ChatGPT',
  'API key': 'API key configured - sk-doubl***45678\nAuthentication is checked when you send a request.',
}

/** State: `version`, `account` ("ChatGPT", "API key"; null: signed out). */
export default async function codex({ args, folder, state }) {
  const { version = '0.177.3', account = 'ChatGPT' } = state.get()
  const [first, second] = args
  if (first === '--version') return void console.log(`codex-cli ${version}`)
  if (first === 'login' && second === 'status') {
    console.error(ACCOUNT[account] ?? 'Not logged in')
    return account ? 0 : 1
  }
  if (first === 'login') {
    // Before anybody has opened the page.
    state.set({ account: null })
    if (second === '--device-auth') {
      console.log('Open this link in your browser (and sign in):\n   https://auth.openai.com/codex/device.')
      await wait(50)
      console.log('Enter this one-time code:\n   ABCD-12345')
    } else {
      console.error('Starting local login server on http://localhost:1455.')
      console.error('If your browser did not open, navigate to this URL to authenticate:\n')
      console.error('https://auth.openai.com/oauth/authorize?redirect_uri=http%3A%2F%2Flocalhost%3A1455')
    }
    state.set({ account: 'ChatGPT' })
    return void console.error('Successfully logged in')
  }
  if (first === 'exec' && args.includes('-o')) {
    const text = /Reply with exactly the text (\S+)/.exec(args.at(-1))?.[1] ?? 'Hello.'
    console.error('model: gpt-6\nsession id: 019a-double\n--------\ntokens used\n1,234')
    writeFileSync(args[args.indexOf('-o') + 1], text)
    return void console.log(text)
  }
  if (first === 'exec') return codexTurn({ folder })
  console.error(`error: unrecognized subcommand '${args.join(' ')}'`)
  return 2
}
