/*
 * Runs whole Claude Code turns by way of runAgentTurn and checks both what the caller gets back
 * and what the program was given: prompts, arguments, settings and environment. A test first gets
 * its agents from testAgents, then plans by a pattern what a matching turn says, runs or fails
 * with, and only then starts the turn. Afterwards it reads the recorded turns, calls and events.
 * The test of the ten minutes is the exception: it drives followBackground directly, on a clock
 * that it sets by hand.
 */
import { existsSync, mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { testAgents } from '../for-tests'
import { runAgentTurn } from '../run-turn'
import type { AgentTurnOptions } from '../turn'
import { followBackground } from './background'

const claude = { engine: 'claude_code', reason: null } as const
/**
 * The same engine on the platform's models, where a refused key leads to a second try with a new
 * one instead of a request to sign in.
 */
const plovin = { ...claude, plovin: true }

test('hears what the user says while it works, and stops listening when all is answered', async () => {
  const agents = await testAgents(['claude'])
  agents.planTurn(/^\nBuild the shop/, [{ say: 'I build.' }, { wait: 500 }])
  agents.planTurn(/make it blue/, [{ say: 'Blue it is.' }])
  const heard: unknown[] = []
  let say: Parameters<NonNullable<AgentTurnOptions['onSay']>>[0] = null
  const result = await runAgentTurn({
    ...agents.turn('Build the shop', { agent: claude }),
    onBlock: block => {
      if (block.kind === 'text' && block.text === 'I build.') heard.push(say?.('And make it blue'))
    },
    onSay(given) {
      heard.push(given ? 'open' : 'closed')
      // Keeps the last function when null arrives, so that the test can call it after the end and
      // see it answer false.
      say = given ?? say
    },
  })
  expect(result).toMatchObject({ ok: true, text: 'I build.\n\nBlue it is.' })
  // After the first answer one of two messages has been read, so the input stays open. It closes
  // at the second answer, when two of two are read.
  expect(heard).toEqual(['open', true, 'closed'])
  expect(say!('Too late')).toBe(false)
  expect(agents.turns().map(({ prompt }) => prompt)).toEqual(['Build the shop', 'And make it blue'])
  expect(agents.events.filter(({ isReplay }) => isReplay)).toHaveLength(2)
})

test.each([
  ['builds', ['Bash'], ['.npmrc', '.vask/a.md', 'a.js', 'ran.txt']],
  ['writes documents', ['Bash(ls:*)'], ['.vask/a.md']],
])('whoever %s is asked nothing that nobody can answer', async (_, allowedTools, written) => {
  const agents = await testAgents(['claude'])
  mkdirSync(join(agents.home, '.claude'), { recursive: true })
  mkdirSync(join(agents.cwd, 'src'))
  // The plain "Bash" rule makes Claude Code ask about all commands, which is what lets the hook
  // allow any. The narrower rule for published.txt becomes a denial, since nobody can be asked.
  const own = { permissions: { ask: ['Write', 'Bash', 'Bash(touch published.txt:*)'] } }
  writeFileSync(join(agents.home, '.claude/settings.json'), JSON.stringify(own))
  const files = ['.npmrc', '.vask/a.md', 'a.js', '.git/config', '../outside.txt']
  // With any command allowed, the first two run. The third is denied by the user's rule, the
  // fourth is refused for its "&", and the last because rm is given a path that begins with "..".
  // With "Bash(ls:*)" only the first one runs.
  const commands = [
    'ls src',
    'touch ran.txt',
    'touch published.txt',
    'touch left.txt & ',
    'rm -rf ../checkout/src',
  ]
  agents.planTurn(/Build/, [
    ...files.map(file => ({ write: file, content: 'x' })),
    ...commands.map(run => ({ run })),
  ])
  const turn = agents.turn('Build', { agent: claude, tools: 'Write,Bash', allowedTools })
  expect(await runAgentTurn(turn)).toMatchObject({ ok: true })
  const made = [...files, 'ran.txt', 'published.txt', 'left.txt']
  // The filter keeps the order of the list, so the expected names have to stand in that order too.
  // Whoever may only run ls writes nowhere but below .vask; .git and the parent folder stay closed
  // to both.
  expect(made.filter(file => existsSync(join(agents.cwd, file)))).toEqual(written)
  expect(existsSync(join(agents.cwd, 'src'))).toBe(true)
  const results = agents.events.map(({ tool_use_result }) => tool_use_result)
  // The folder src is empty, so ls prints nothing. For the stage that writes documents, this
  // result can only come from ls, and shows that it wasn't refused.
  expect(results).toContainEqual({ stdout: '', stderr: '' })
})

test('waits for what goes on in the background, but not for a server', async () => {
  const agents = await testAgents(['claude'])
  const waits: string[] = []
  const onWait = (line: string) => void waits.push(line)
  agents.planTurn(/Build/, [
    { say: 'The tests run.' },
    {
      background: 'sleep 1; echo passed > tests.txt',
      after: [{ run: 'cat tests.txt' }, { say: 'They passed.' }],
    },
  ])
  const built = await runAgentTurn(agents.turn('Build', { agent: claude, onWait }))
  expect(built).toMatchObject({ ok: true, text: 'The tests run.\n\nThey passed.' })
  expect(built.usage?.outputTokens).toBe(12)
  expect(built.costUsd).toBeCloseTo(0.0246, 6)
  expect(waits).toEqual(['Waiting for what still runs in the background: sleep 1; echo passed > tests.txt'])

  agents.planTurn(/Start/, [{ say: 'It runs.' }, { background: 'sleep 600' }])
  // The command outlasts the turn's limit of 5 seconds, and the answer given before still has to
  // count as a success.
  const started = await runAgentTurn(agents.turn('Start it', { agent: claude, timeoutMs: 5000 }))
  expect(started).toMatchObject({ ok: true, text: 'It runs.' })
})

test('gives what runs in the background ten minutes, whatever is told meanwhile', () => {
  // Only the date is faked, because followBackground sets no timers itself: it reads the time and
  // hands the remaining milliseconds to its callback.
  vi.useFakeTimers({ toFake: ['Date'], now: 0 })
  onTestFinished(() => void vi.useRealTimers())
  const finished = vi.fn()
  const tasks = [{ description: 'npm test' }]
  const changed = { type: 'system', subtype: 'background_tasks_changed' }
  const background = followBackground()
  background.take({ ...changed, tasks }, finished)
  // While the agent works, a new list of tasks is only remembered; no end is set before the turn
  // ends.
  expect(finished).not.toHaveBeenCalled()
  background.noteTurnEnd(finished)
  vi.setSystemTime(60_000)
  background.take({ type: 'system', subtype: 'task_progress' }, finished)
  background.take({ type: 'rate_limit_event' }, finished)
  background.take({ ...changed, tasks: [] }, finished)
  // At 0 the turn ends with one task running, which gives 600,000 ms. A minute later, two
  // unrelated events each pass on the 540,000 that remain rather than starting afresh. The empty
  // list cuts the wait to 30,000.
  expect(finished.mock.calls).toEqual([[600_000], [540_000], [540_000], [30_000]])
  // An init event means that the agent works again, so the planned end is dropped without another
  // call.
  background.take({ type: 'system', subtype: 'init' }, finished)
  expect([finished.mock.calls.length, background.hasEnded()]).toEqual([4, false])
})

test('goes on with a conversation, and says when it is gone', async () => {
  const agents = await testAgents(['claude'])
  const first = await runAgentTurn(agents.turn('One', { agent: claude }))
  // The snapshot option is passed only where a session goes on and has a system prompt, so both
  // are needed here.
  const next = { agent: claude, sessionId: first.sessionId, appendSystemPrompt: 'New rules' }
  const isOld = "error: unknown option '--system-prompt-snapshot'\n"
  // Any call with the option fails as an older version would, so the second turn can only succeed
  // by a call without it.
  agents.plan(/--system-prompt-snapshot/, { stderr: isOld, code: 1 })
  const second = await runAgentTurn(agents.turn('Two', next))
  expect(second).toMatchObject({ ok: true, sessionId: first.sessionId, costUsd: first.costUsd })
  const lost = await runAgentTurn(agents.turn('Three', { agent: claude, sessionId: 'gone' }))
  expect(lost).toMatchObject({ ok: false, error: 'No conversation found with session ID: gone' })
})

test('takes a path that a request begins with for no command', async () => {
  const agents = await testAgents(['claude'])
  for (const prompt of ['/login answers 500', '/vask:start Shop']) {
    await runAgentTurn(agents.turn(prompt, { agent: claude }))
  }
  // A space in front keeps "/login answers 500" from being read as a command, while "/vask:start"
  // is meant as one and goes through unchanged.
  expect(agents.turns().map(({ prompt }) => prompt)).toEqual([' /login answers 500', '/vask:start Shop'])
})

const signedOut =
  'Claude Code isn’t signed in (or its sign-in expired). Sign in again in Integrations › Claude Code.'
const overloaded =
  'API Error: 503 Overloaded. This is a server-side issue — try again in a moment. If it persists, ask.'

// The third case has 10 vain repeats after the first request, hence 11 tries, and loses its prefix
// and its advice. The fourth was never repeated, so its message stays as it is.
test.each([
  ['Not logged in · Please run /login', undefined, signedOut],
  ['Failed to authenticate. API Error: 401 Invalid key', 401, signedOut],
  [overloaded, 503, 'Claude Code got no answer from its model in 11 tries: 503 Overloaded'],
  ['API Error: 400 The prompt is too long', 400, 'API Error: 400 The prompt is too long'],
])('tells its own errors once, and so that they help: %s', async (said, status, error) => {
  const agents = await testAgents(['claude'])
  const waits: string[] = []
  agents.planTurn(/Build/, [{ say: 'I begin.' }, { fail: said, status }])
  const onWait = (line: string) => void waits.push(line)
  const result = await runAgentTurn(agents.turn('Build', { agent: claude, onWait }))
  expect(result).toMatchObject({ ok: false, text: 'I begin.', error })
  expect(agents.shown()).toEqual(['I begin.'])
  expect(JSON.stringify(agents.events.filter(({ type }) => type === 'assistant'))).not.toContain(said)
  // The last operand turns false into undefined: the field must be true for 503 and 401, and not
  // set at all otherwise, even for the sign-in error without a status.
  expect(result.exhausted).toBe(status === 503 || status === 401 || undefined)
  if (status === 503) expect(waits[6]).toBe('No answer from the model (503). Asking again in 4 s, 7 of 10…')
})

test('is told its rules and its part, however long that is', async () => {
  const agents = await testAgents(['claude'])
  // 18 characters 20,000 times make 360,000, more than Windows takes as a whole command line, so
  // the text can only arrive by a file.
  const long = 'Keep to the plan.\n'.repeat(20_000)
  const options = { agent: claude, tools: 'Read,Bash', allowedTools: ['Bash(git status:*)', 'Bash(ls:*)'] }
  for (const appendSystemPrompt of ['Be brief.\nAnd calm.', long]) {
    expect(await runAgentTurn(agents.turn('Go', { ...options, appendSystemPrompt }))).toMatchObject({
      ok: true,
    })
  }
  expect(agents.turns().map(({ system }) => system)).toEqual(['Be brief.\nAnd calm.', long])
  // A batch file of Windows gets nothing that follows one.
  expect(agents.calls().filter(({ call }) => call.includes('\n'))).toEqual([])
  expect(agents.calls()[0]?.call).toMatch(
    / --setting-sources user .* --tools Read,Bash --strict-mcp-config --allowedTools Bash\(git status:\*\),Bash\(ls:\*\) --append/,
  )
})

test('runs on the platform’s models, with a new key when the old one is refused', async () => {
  const agents = await testAgents(['claude'], { models: ['best'] })
  agents.planTurn(/Build/, [{ fail: 'API Error: 401 unauthorized' }])
  // These variables would lead to the user's own account or another provider; the turn's settings
  // have to outrank them.
  const env = { ...agents.env, ANTHROPIC_API_KEY: 'own-key', CLAUDE_CODE_USE_BEDROCK: '1', CLAUDECODE: '1' }
  const result = await runAgentTurn(agents.turn('Build', { agent: plovin, env }))
  expect(result).toMatchObject({ ok: true, model: 'Claude Code · best', plovin: true })
  const settings = agents.turns().map(turn => (turn.settings as { env: Record<string, string> }).env)
  expect(settings.map(({ ANTHROPIC_AUTH_TOKEN }) => ANTHROPIC_AUTH_TOKEN)).toEqual([
    'gateway-key-1',
    'gateway-key-2',
  ])
  expect(settings[0]).toMatchObject({
    ANTHROPIC_BASE_URL: agents.platform,
    ANTHROPIC_MODEL: 'best',
    ANTHROPIC_DEFAULT_OPUS_MODEL: 'best',
    ANTHROPIC_API_KEY: '',
    CLAUDE_CODE_USE_BEDROCK: '',
  })
  // The key may reach the program only through its settings file, not through its environment.
  for (const { env } of agents.calls()) {
    expect(env).not.toHaveProperty('CLAUDECODE')
    expect(JSON.stringify(env)).not.toContain('gateway-key')
  }

  // Two refusals in a row end the turn: the new key is tried once, and the error is that of the
  // second try.
  agents.planTurn(/Build/, [{ fail: 'API Error: 403' }])
  agents.planTurn(/Build/, [{ fail: 'API Error: 403 again' }])
  const refused = await runAgentTurn(agents.turn('Build', { agent: plovin }))
  expect(refused).toMatchObject({ ok: false, error: 'API Error: 403 again' })
})
