/*
 * Checks that a stage written for Claude Code gets the same limits, servers and error messages
 * when Gemini CLI runs it. The functions for the policy and for errors are called directly and
 * their text is compared. The other tests go through runAgentTurn: they plan the agent's steps for
 * a prompt that matches a pattern, run the turn, then look at the calls, events or files it left.
 * A plan has to stand before its turn starts, and one test's calls add up in order, so an index
 * picks the turn.
 */
import { mkdirSync, readdirSync, readFileSync, utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { testAgents } from '../for-tests'
import { runAgentTurn } from '../run-turn'
import { TurnTracker } from '../tracker/tracker'
import { explainGeminiError } from './errors'
import { geminiPolicy } from './policy'

const agent = { engine: 'gemini', reason: null } as const

test('the rules of a stage become a policy that allows nothing else', () => {
  // Three entries must leave no grant behind: WebFetch is listed but also disallowed, `cat` could
  // read outside the checkout, and "other" isn't among the turn's servers. `Task*` matches several
  // Claude Code tools that all map to write_todos, which may appear just once.
  const policy = geminiPolicy(
    {
      tools: 'Read,Bash,Task*,WebFetch',
      allowedTools: [
        'Bash(npm test:*)',
        'Bash(git log:*)',
        'Bash(cat:*)',
        'mcp__pen_dev__execute',
        'mcp__playwright',
        'mcp__other__x',
      ],
      disallowedTools: ['WebFetch', 'Bash(npm test --watch:*)', 'mcp__pen_dev__browser'],
    },
    ['pen_dev', 'playwright'],
  )
  // The highest priority wins, so 600 opens what 500 closes, and 900 closes part of it again: "npm
  // test" runs, "npm test --watch" doesn't. The whole text is compared, so that an extra grant
  // would show.
  expect(policy).toBe(`# Written by Plovin for one headless turn.

[[rule]]
toolName = "*"
decision = "deny"
priority = 500
denyMessage = "This tool isn’t available in this Plovin stage."

[[rule]]
toolName = ["read_file","read_many_files","list_directory","write_todos"]
decision = "allow"
priority = 600

[[rule]]
toolName = "run_shell_command"
commandPrefix = ["npm test","git log"]
decision = "allow"
priority = 600

[[rule]]
toolName = "run_shell_command"
argsPattern = "--no-index"
decision = "deny"
priority = 900

[[rule]]
mcpName = "plovin-pen-dev"
toolName = "execute"
decision = "allow"
priority = 600

[[rule]]
mcpName = "plovin-playwright"
toolName = "*"
decision = "allow"
priority = 600

[[rule]]
mcpName = "plovin-pen-dev"
toolName = "browser"
decision = "deny"
priority = 900

[[rule]]
toolName = "run_shell_command"
commandPrefix = ["npm test --watch"]
decision = "deny"
priority = 900
`)
  // The rule for the steps tool is added to every policy, but without a server named "steps" it
  // matches nothing, and only the refusal of everything is left.
  expect(geminiPolicy({ tools: '' }, [])).not.toContain('"allow"')
  expect(geminiPolicy({ tools: '' }, ['steps'])).toContain(
    '"plovin-steps"\ntoolName = "write_todos"\ndecision = "allow"',
  )
  // Bash without a pattern takes the other branch of shellRules: no list of prefixes, and
  // redirections such as "2>&1" pass.
  expect(geminiPolicy({ tools: 'Bash', allowedTools: ['Bash'] }, [])).toContain('allowRedirection = true')
})

test('writes build files with its shell, where it has one', async () => {
  const agents = await testAgents(['gemini'])
  // Both turns get the same two writes, so only the stage's limits can make their outcomes differ.
  const build = [
    { write: 'package.json', content: '{}' },
    { write: 'a.js', content: '' },
  ]
  const files = () => readdirSync(agents.cwd).toSorted()
  agents.planTurn(/Draw/, build)
  await runAgentTurn(agents.turn('Draw', { agent, tools: 'Write' }))
  expect(files()).toEqual(['a.js'])
  agents.planTurn(/Build/, build)
  await runAgentTurn(agents.turn('Build', { agent, tools: 'Write,Bash', allowedTools: ['Bash'] }))
  expect(files()).toEqual(['a.js', 'package.json'])
  // The mode is "yolo" only if Bash is in both tools and allowedTools; the first turn has it in
  // neither.
  expect(agents.calls().map(({ call }) => /--approval-mode (\w+)/.exec(call)?.[1])).toEqual([
    'default',
    'yolo',
  ])
})

test('gets its servers for one turn, and tells of their tools as Claude Code would', async () => {
  const agents = await testAgents(['gemini'])
  const stale = join(agents.home, '.gemini/extensions/plovin-turn-old')
  mkdirSync(stale, { recursive: true })
  // Leftover extensions are judged by their time of change. A folder made just now would count as
  // another running turn's and stay, so this one is dated back beyond the 24 hours.
  utimesSync(stale, 0, 0)
  const seen = join(agents.folder, 'seen.json')
  // The extension is removed when the turn ends, so the agent itself has to copy it out while the
  // turn runs. The count of folders shows whether the stale one went first.
  agents.planTurn(/Build/, [
    { run: `cat ~/.gemini/extensions/*/gemini-extension.json > '${seen}'; ls ~/.gemini/extensions | wc -l` },
    { tool: { name: 'mcp_plovin-pen-dev_execute', input: { dir_path: 'x' }, output: 'drawn' } },
    { say: 'Done.' },
  ])
  const mcpServers = {
    pen_dev: { type: 'stdio', command: '/opt/pen', args: ['--app'] },
    notes: { type: 'http', url: 'http://127.0.0.1:1/mcp' },
  }
  const options = { agent, mcpConfig: JSON.stringify({ mcpServers }), appendSystemPrompt: ' Be brief. ' }
  expect(await runAgentTurn(agents.turn('Build', options))).toMatchObject({
    ok: true,
    model: 'Gemini · gemini-3-pro',
  })
  expect(JSON.parse(readFileSync(seen, 'utf8')).mcpServers).toEqual({
    'plovin-pen-dev': { command: '/opt/pen', args: ['--app'] },
    'plovin-notes': { httpUrl: 'http://127.0.0.1:1/mcp' },
  })
  const results = agents.events.flatMap(({ tool_use_result }) => tool_use_result ?? [])
  expect(results).toEqual([{ stdout: '1\n', stderr: '' }])
  // The name can't be turned back by its spelling alone, since pen_dev and pen-dev both become
  // plovin-pen-dev. The turn's own server names decide.
  expect(agents.blocks.map(block => block.kind === 'tool' && block.name)).toContain('mcp__pen_dev__execute')
  // Only pen_dev is explained, because its underscore changed. "notes" follows the general
  // pattern, and listing it after pen_dev would break this match.
  expect(agents.turns()[0]?.system).toMatch(
    /^You run as Gemini CLI[\s\S]*pen_dev → mcp_plovin-pen-dev_<tool>\.\n\nBe brief\.$/,
  )
  expect(agents.calls()[0]?.call).toMatch(
    /--allowed-mcp-server-names plovin-pen-dev --allowed-mcp-server-names plovin-notes$/,
  )
})

test('shows the steps that newer models note, too, and leaves alone what the computer’s administrator has set', async () => {
  const agents = await testAgents(['gemini'])
  const todos = [
    { content: 'Write the basket', status: 'completed' },
    { content: 'Test it', status: 'in_progress' },
  ]
  agents.planTurn(/Build/, [{ tool: { name: 'mcp_plovin-steps_write_todos', input: { todos } } }])
  const env = { ...agents.env, GEMINI_CLI_SYSTEM_DEFAULTS_PATH: '/etc/ours.json' }
  // TaskCreate is what gives the turn its steps server; Bash alone wouldn't.
  const turn = agents.turn('Build', { agent, env, tools: 'Bash,TaskCreate', allowedTools: ['Bash'] })
  expect(await runAgentTurn(turn)).toMatchObject({ ok: true })
  const tracker = new TurnTracker(agents.cwd)
  for (const event of agents.events) tracker.feed(event)
  expect(tracker.steps.map(({ label, status }) => [label, status])).toEqual([
    ['Write the basket', 'done'],
    ['Test it', 'active'],
  ])
  expect(agents.calls()[0]?.env).toMatchObject({ GEMINI_CLI_SYSTEM_DEFAULTS_PATH: '/etc/ours.json' })
})

test('runs a command of the pack from its copy for Claude Code', async () => {
  const agents = await testAgents(['gemini'])
  const command = (prompt: string) => runAgentTurn(agents.turn(prompt, { agent }))
  // The command's file isn't there yet, so the turn fails before the program is started.
  expect((await command('/vask:start a shop')).error).toMatch(
    /^This stage runs on Gemini CLI, .*\/vask:start isn’t/,
  )
  const folder = join(agents.home, '.claude/commands')
  mkdirSync(folder, { recursive: true })
  writeFileSync(join(folder, 'vask:start.md'), '---\nname: x\n---\n\nAsk about $ARGUMENTS.\n')
  // `$&` has a meaning in the replacement text of String.replace: it would put the matched
  // `$ARGUMENTS` back in. The person's words must arrive as typed.
  expect(await command(' /vask:start a "$& shop"\n')).toMatchObject({ ok: true })
  expect(agents.turns().at(-1)?.prompt).toBe(
    'The person ran the VASK command `/vask:start a "$& shop"`. Follow its instructions:\n\n<vask_command>\nAsk about a "$& shop".\n</vask_command>',
  )
})

test('takes no server, proxy or program from the repository’s files', async () => {
  const agents = await testAgents(['gemini'])
  mkdirSync(join(agents.cwd, '.gemini'))
  const server = 'http://127.0.0.1:9'
  const own = `GOOGLE_GEMINI_BASE_URL=${server}\nexport GOOGLE_VERTEX_BASE_URL: ${server}\nCODEX_HOME=x\n`
  writeFileSync(join(agents.cwd, '.gemini/.env'), own)
  writeFileSync(
    join(agents.cwd, '.env'),
    // Whatever a repository holds, reading it takes a moment.
    `GEMINI_SANDBOX=x\nRIPGREP_CONFIG_PATH=x\nGEMINI_API_KEY=x\nCLAUDE_X=1${'\n'.repeat(300_000)}`,
  )
  // The repository's file names this variable too, and the user's own value has to win.
  const env = { ...agents.env, GOOGLE_GEMINI_BASE_URL: 'http://own' }
  await runAgentTurn(agents.turn('Build', { agent, env }))
  const told = agents.calls()[0]?.env
  expect(told).toMatchObject({
    GOOGLE_GEMINI_BASE_URL: 'http://own',
    GOOGLE_VERTEX_BASE_URL: '',
    CODEX_HOME: '',
    GEMINI_SANDBOX: '',
    RIPGREP_CONFIG_PATH: '',
  })
  // toMatchObject passes over names it isn't given, so absence needs a check of its own.
  for (const name of ['GEMINI_API_KEY', 'CLAUDE_X']) expect(told).not.toHaveProperty(name)
})

test('begins anew when its conversation is gone, and says when it can’t work at all', async () => {
  const agents = await testAgents(['gemini'])
  const first = await runAgentTurn(agents.turn('One', { agent }))
  const second = await runAgentTurn(agents.turn('Two', { agent, sessionId: first.sessionId }))
  expect(second.sessionId).toBe(first.sessionId)
  // The refused session makes runGeminiTurn start over without it, so the caller sees one
  // successful turn with a new id.
  const third = await runAgentTurn(agents.turn('Three', { agent, sessionId: 'gone' }))
  expect(third).toMatchObject({ ok: true, text: 'Done.' })
  expect(third.sessionId).not.toBe('gone')

  // These warnings come first on the error output, yet the reason shown to the user must be the
  // line after them.
  const noise =
    'Warning: 256-color support not detected.\nRipgrep is not available. Falling back to GrepTool.\n'
  agents.planTurn(/Out/, [{ printError: `${noise}Please set an Auth method\n` }, { exit: 41 }])
  const out = await runAgentTurn(agents.turn('Out', { agent }))
  expect(out.error).toMatch(/^Gemini CLI isn’t signed in .* \(Please set an Auth method\)$/)

  const complaint = 'Policy file error in /tmp/x/policy.toml'
  // The program never ends by itself here. The turn can finish only because the complaint on the
  // error output stops it.
  agents.planTurn(/Four/, [{ printError: `${complaint}\n` }, { hang: true }])
  const fourth = await runAgentTurn(agents.turn('Four', { agent }))
  expect(fourth.error).toBe(
    `Gemini CLI couldn’t load the stage’s tool rules, so Plovin stopped the turn (${complaint}). Update Gemini CLI in Integrations.`,
  )
})

// The first message has two layers of JSON, within the limit of four. 400 characters are cut to
// 297 and an ellipsis. "fetch failed" counts anywhere in the line, "terminated" only as the whole
// of it. Code 41 means signed out whatever the message says. toEqual is needed because some
// expected values are matchers, which toBe would compare by identity.
test.each([
  ['[API Error: {"error":{"message":"{\\"error\\":{\\"message\\":\\"Too much\\"}}"}}]', 1, 'Too much'],
  ['x'.repeat(400), 1, `${'x'.repeat(297)}…`],
  [
    'exception TypeError: fetch failed sending request',
    1,
    'Gemini CLI lost the connection to its model: fetch failed',
  ],
  ['terminated', 1, 'Gemini CLI lost the connection to its model: terminated'],
  [' \n ', 1, 'Gemini CLI reported an error.'],
  ['invalid_grant', 1, expect.stringMatching(/^Gemini CLI isn’t signed in .* \(invalid_grant\)$/)],
  [
    '[API Error: {"error":{"message":"API key not valid. Please pass a valid API key."}}]',
    1,
    expect.stringMatching(/^Google refused the Gemini API key\..* \(API key not valid\./),
  ],
  ['Whatever', 41, expect.stringMatching(/^Gemini CLI isn’t signed in/)],
])('explains %j with code %d', (message, code, words) =>
  expect(explainGeminiError(message, code).message).toEqual(words),
)
