// What the real programs say of themselves and of their accounts, read as the integrations read it.

import { spawnSync } from 'node:child_process'
import { mkdirSync } from 'node:fs'
import { delimiter, dirname, join } from 'node:path'
import { expect, test } from 'vitest'
import { testTools } from '../../main/integrations/for-tests'
import { codex } from '../../main/integrations/tools/codex'
import { gemini } from '../../main/integrations/tools/gemini'

const PATH = [process.env.PLOVIN_REAL_AGENTS, dirname(process.execPath), '/usr/bin', '/bin'].join(delimiter)

test('Codex is signed in with an API key', async () => {
  const tools = testTools()
  const env = { ...tools.env, PATH, CODEX_HOME: join(tools.home, '.codex') }
  mkdirSync(env.CODEX_HOME)
  expect((await codex.detect(env)).auth.state).toBe('signed_out')
  spawnSync('codex', ['login', '--with-api-key'], { env, input: 'sk-of-nobody-0123456789-abcdefghij\n' })
  expect(await codex.detect(env)).toMatchObject({
    state: 'ready',
    auth: { state: 'signed_in', label: 'API key', detail: 'Logged in using an API key' },
  })
})

test('Gemini CLI is found, however long it takes to start', async () => {
  const tools = testTools()
  const env = { ...tools.env, PATH, GEMINI_API_KEY: 'k' }
  expect(await gemini.detect(env)).toMatchObject({ state: 'ready', auth: { label: 'Gemini API key' } })
})
