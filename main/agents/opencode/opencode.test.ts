/*
 * Checks the OpenCode engine at two levels. The first tests call configFor directly and compare
 * the switches, permissions and prices it derives from a stage's rules. The others run whole turns
 * through runAgentTurn against test doubles, where planTurn scripts what happens in a turn whose
 * prompt matches, and turns, calls, events and shown tell afterwards what took place. Those
 * records add up over a test, so later expectations count the earlier turns as well.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { CODER, startOllama } from '../../../test/doubles/ollama'
import { saveSetup } from '../../connectors/ollama/save'
import { loadConfig, setConfig } from '../../core/config'
import { testAgents } from '../for-tests'
import { runAgentTurn } from '../run-turn'
import type { TurnOptions } from '../turn'
import { configFor } from './config'

const agent = { engine: 'opencode', reason: null } as const

interface Config {
  tools: object
  permission: { bash: object }
  /**
   * Optional because configFor leaves the key out altogether when no server is configured.
   */
  mcp?: object
  provider: { plovin: object }
}

const configOf = (options: Partial<TurnOptions>) => {
  // Has to come before configFor, which asks for the gateway's address while it builds the
  // provider block.
  setConfig(loadConfig({ PLOVIN_B2C_URL: 'http://platform' }))
  // One cache price is missing on purpose, so that the fallback to the input price shows.
  const pricing = { input: 1, output: 2, cacheRead: null, cacheWrite: 3 }
  const spec = { provider: 'plovin_platform', model: 'm1', pricing } as const
  return configFor({ cwd: '/c', prompt: '', sessionId: null, env: {}, ...options }, spec, '/t/i.md') as Config
}

test('the rules of a stage become switches that are off for everything else', () => {
  const mcpServers = {
    pen_dev: { command: '/opt/pen', args: ['-a'], env: { A: '1' } },
    web: { type: 'http', url: 'u' },
  }
  const config = configOf({
    tools: 'Task*,Read,WebSearch,WebFetch,Bash',
    allowedTools: ['Bash(npm test:*)', 'Bash(ls)', 'mcp__pen_dev__execute', 'mcp__web', 'mcp__other'],
    disallowedTools: ['Bash(npm test)', 'WebFetch', 'mcp__pen_dev__browser'],
    mcpConfig: JSON.stringify({ mcpServers }),
  })
  // Denials are applied last: webfetch is first switched on by the list of tools and then off
  // again. A denied command such as "npm test" leaves bash itself on, since the permissions deal
  // with single commands.
  expect(config.tools).toEqual({
    '*': false,
    todowrite: true,
    read: true,
    webfetch: false,
    bash: true,
    pen_dev_execute: true,
    'web_*': true,
    pen_dev_browser: false,
  })
  // "Bash(npm test:*)" and "Bash(npm test)" both come down to the key "npm test *". The denial is
  // written second and replaces the permission.
  expect(config.permission.bash).toEqual({ '*': 'deny', 'npm test *': 'deny', 'ls *': 'allow' })
  expect(config.mcp).toEqual({
    pen_dev: { type: 'local', command: ['/opt/pen', '-a'], environment: { A: '1' }, enabled: true },
    web: { type: 'remote', url: 'u', oauth: false, enabled: true },
  })
  // cacheRead is null, so cache_read takes the input price of 1, while cache_write keeps its own
  // 3.
  expect(config.provider.plovin).toMatchObject({
    options: { baseURL: 'http://platform/v1', apiKey: '{env:PLOVIN_API_TOKEN}' },
    models: { m1: { cost: { input: 1, output: 2, cache_read: 1, cache_write: 3 } } },
  })
  expect(configOf({ tools: 'WebSearch' })).toMatchObject({ tools: { '*': false } })
  expect(configOf({ allowedTools: ['Bash'] }).permission.bash).toEqual({ '*': 'allow' })
  expect(configOf({})).not.toHaveProperty('mcp')
})

test('its file tools stay out of git’s folder, and away from links that lead out', () => {
  // The second name begins with a character that OpenCode would expand to the home folder, so the
  // rule has to come out as "?HOME".
  const links = { linksOut: ['notes', '$HOME'] }
  const { permission } = configOf({ tools: 'Read,Edit,Grep', ...links }) as unknown as {
    permission: Record<string, unknown>
  }
  // Only a part is compared, because on macOS the edit rules list further spellings of git's
  // folder.
  expect(permission).toMatchObject({
    read: { '*': 'allow', notes: 'deny', 'notes/*': 'deny', '?HOME': 'deny', '?HOME/*': 'deny' },
    edit: { '*': 'allow', '.git/*': 'deny', '*/.git/*': 'deny', notes: 'deny', 'notes/*': 'deny' },
    grep: 'deny',
    glob: 'deny',
  })
  // Rules for files appear only for tools that are switched on, and searching is denied only when
  // a link leads out.
  expect(configOf({ tools: 'Grep', ...links }).permission).not.toHaveProperty('edit')
  expect(configOf({ tools: 'Read,Grep' }).permission).not.toHaveProperty('grep')
})

// The last column is the path that the error must name, or null where the turn may start. One key
// is written with a JSON escape, so searching the raw text for it wouldn't be enough, and the
// command that merely mentions a plugin shows that the word alone stops nothing.
test.each([
  ['.opencode/plugins/a.ts', 'x', '.opencode/plugins'],
  ['.opencode/plugin/a.js', 'x', '.opencode/plugin'],
  ['opencode.json', '{ "\\u0070lugin": ["./a.js"] }', 'opencode.json'],
  ['.opencode/opencode.jsonc', '{ "plugins": ["a"] }', '.opencode/opencode.jsonc'],
  ['.opencode/commands/a.md', 'A plugin', null],
  ['opencode.json', '{ "instructions": ["a.md"] }', null],
])('doesn’t start where it would run programs of the repository: %s %s', async (file, content, named) => {
  const agents = await testAgents(['opencode'])
  mkdirSync(dirname(join(agents.cwd, file)), { recursive: true })
  writeFileSync(join(agents.cwd, file), content)
  const { error } = await runAgentTurn(agents.turn('Build', { agent }))
  expect(error).toEqual(named && expect.stringContaining(`the plugins that the repository brings (${named})`))
  // Zero turns prove that the refusal comes before the agent is given the prompt.
  expect(agents.turns()).toHaveLength(named ? 0 : 1)
})

test('the user’s own settings stay out of a turn, and their commands and instructions come along', async () => {
  const agents = await testAgents(['opencode'])
  const put = (path: string, text: string) => {
    mkdirSync(dirname(join(agents.home, path)), { recursive: true })
    writeFileSync(join(agents.home, path), text)
  }
  const asks = JSON.stringify({ permission: { bash: 'ask' }, mcp: { own: { enabled: true } } })
  for (const folder of ['.config/opencode', '.opencode']) put(`${folder}/opencode.json`, asks)
  put('.config/opencode/commands/vask-start.md', 'Ask $ARGUMENTS')
  put('.claude/CLAUDE.md', 'Be kind.')
  put('.config/git/config', '[user]\n\tname = Ana\n')
  agents.planTurn(/vask-start/, [
    { run: 'cat "$XDG_CONFIG_HOME/opencode/AGENTS.md"; git config user.name' },
    { run: 'ls "$XDG_CONFIG_HOME/opencode/commands"' },
  ])
  const env = { ...agents.env, OPENCODE_PERMISSION: '{"bash":"ask"}', OPENCODE_CONFIG: '/own.json' }
  const result = await runAgentTurn(agents.turn('/vask:start Shop', { agent, env }))
  expect(result).toMatchObject({ ok: true, error: null })
  // Neither the "ask" permission nor the user's own server has reached the turn, whether from the
  // two files or from the variables.
  expect(agents.turns()[0]?.settings).toEqual({})
  const outputs = agents.events.flatMap(({ tool_use_result }) => tool_use_result ?? [])
  // CLAUDE.md arrives under the name AGENTS.md, as there is no AGENTS.md to take first. It ends
  // without a line break, so the name from the linked git settings follows directly.
  expect(outputs).toEqual([
    expect.objectContaining({ stdout: 'Be kind.Ana\n' }),
    expect.objectContaining({ stdout: 'vask-start.md\n' }),
  ])
})

test('gets a new key when the old one is refused, and a new conversation when the old one is broken', async () => {
  const agents = await testAgents(['opencode'])
  const keys = () => agents.calls().map(({ env }) => (env as Record<string, string>).PLOVIN_API_TOKEN)
  agents.planTurn(/Build/, [{ fail: 'Unknown key', status: 401 }])
  expect(await runAgentTurn(agents.turn('Build', { agent }))).toMatchObject({
    ok: true,
    model: 'OpenCode · m1',
  })
  expect(keys()).toEqual(['gateway-key-1', 'gateway-key-2'])

  // The message marks the session as broken, which calls for a new one instead of a new key.
  agents.planTurn(/Build/, [
    { printError: 'x level=ERROR  no such column: y\n' },
    { fail: 'Unexpected server error' },
  ])
  const { sessionId } = await runAgentTurn(agents.turn('Begin', { agent }))
  const renewed = await runAgentTurn(agents.turn('Build', { agent, sessionId }))
  expect(renewed).toMatchObject({ ok: true, costUsd: 0.00002, costUnknown: false })
  // In order: the refused turn, its repetition, "Begin", the attempt to resume that session, and
  // the fresh start without an id.
  expect(agents.turns().map(({ sessionId }) => sessionId)).toEqual([
    undefined,
    undefined,
    undefined,
    sessionId,
    undefined,
  ])

  // Here a command has already run before the key is refused, so the turn ends with the error.
  agents.planTurn(/Build/, [{ run: 'echo' }, { fail: 'Unknown key', status: 403 }])
  const late = await runAgentTurn(agents.turn('Build', { agent }))
  expect(late.error).toBe('The Plovin Platform rejected the AI gateway key.')
})

test('the next provider takes over, and both are named when it can’t either', async () => {
  const agents = await testAgents(['opencode'])
  const ollama = await startOllama(join(agents.folder, 'models.jsonl'))
  onTestFinished(() => ollama.close())
  ollama.key = 'key-of-ollama'
  const { signal } = new AbortController()
  await saveSetup({ url: ollama.url, key: ollama.key, fallback: true }, signal)
  const down = { fail: 'Overloaded', status: 503 }
  agents.planTurn(/Build/, [down])
  const taken = await runAgentTurn(agents.turn('Build', { agent }))
  expect(taken).toMatchObject({ ok: true, model: `OpenCode · ollama/${CODER.name}` })
  expect(agents.shown()).toEqual([
    'Plovin Platform couldn’t run this turn (Overloaded) — continuing on Ollama.',
    'Done.',
  ])
  expect(agents.calls().at(-1)?.env).toMatchObject({ PLOVIN_OLLAMA_API_KEY: ollama.key })

  // Two plans for the same prompt are used up one after the other: the first by the platform, the
  // second by Ollama.
  agents.planTurn(/Build/, [down])
  agents.planTurn(/Build/, [{ fail: 'fetch failed' }])
  expect((await runAgentTurn(agents.turn('Build', { agent }))).error).toBe(
    'Overloaded — Ollama couldn’t take over: Ollama didn’t answer: fetch failed',
  )
  // A 400 is neither a server error nor among the codes that blame the provider, so Ollama isn't
  // asked.
  agents.planTurn(/Build/, [{ fail: 'The prompt is too long', status: 400 }])
  expect((await runAgentTurn(agents.turn('Build', { agent }))).error).toBe('The prompt is too long')
  // Two turns for each of the first two runs and one for the last.
  expect(agents.turns()).toHaveLength(5)

  await saveSetup({ fallback: false }, signal)
  // The JSON after the message is cut off and replaced by the status.
  agents.planTurn(/Build/, [{ fail: 'Bad Gateway: {"type":"error","error":{"code":502}}', status: 502 }])
  expect((await runAgentTurn(agents.turn('Build', { agent }))).error).toBe('Bad Gateway (502)')
})

test('runs a command of the pack as one of its own, and nothing that its arguments hold', async () => {
  const agents = await testAgents(['opencode'])
  const command = (prompt: string) => runAgentTurn(agents.turn(prompt, { agent }))
  expect((await command('/vask:plan:phase x')).error).toMatch(/the VASK CLI isn’t installed/)
  const commands = join(agents.home, '.config/opencode/commands')
  mkdirSync(commands, { recursive: true })
  writeFileSync(join(commands, 'vask-plan-phase.md'), 'Plan it.')
  // The added spaces break up "!`" and "@", with which OpenCode would run a command or include a
  // file.
  expect(await command('/vask:plan:phase  build !`rm -rf x` it, see @~/key')).toMatchObject({ ok: true })
  expect(await command('/vask:plan:phase')).toMatchObject({ ok: true })
  expect(agents.turns().map(({ prompt }) => prompt)).toEqual([
    '/vask-plan-phase build ! `rm -rf x` it, see @ ~/key',
    '/vask-plan-phase ',
  ])
})
