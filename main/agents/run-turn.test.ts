/*
 * Runs whole turns of the agents and checks the result, the blocks shown, and the processes and
 * files that remain. A test sets up its agents with `testAgents`, scripts the coming turn with
 * `planTurn`, and only then starts it with `run`. The first group holds for all four agents alike;
 * the tests after it name the agents they cover.
 */
import { readdirSync, readFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { describe, expect, onTestFinished, test, vi } from 'vitest'
import type { TurnStep } from '../../test/doubles/programs'
import { isAlive } from '../core/process'
import { runCodexTurn } from './codex/run'
import { testAgents } from './for-tests'
import { runAgentTurn } from './run-turn'
import type { AgentChoice } from './turn'

const AGENTS = ['claude', 'codex', 'gemini', 'opencode'] as const
type Agent = (typeof AGENTS)[number]

/**
 * A given choice keeps runAgentTurn from picking an agent itself. Codex has no entry because `run`
 * sends it to runCodexTurn.
 */
const CHOICES: Record<Exclude<Agent, 'codex'>, AgentChoice> = {
  claude: { engine: 'claude_code', reason: null },
  gemini: { engine: 'gemini', reason: null },
  opencode: { engine: 'opencode', reason: null },
}

const PRODUCT = { claude: 'Claude Code', codex: 'ChatGPT', gemini: 'Gemini CLI', opencode: 'OpenCode' }

type Agents = Awaited<ReturnType<typeof testAgents>>

/** One turn of the agent, in the way that the stages run it. */
function run(agents: Agents, agent: Agent, options: Parameters<Agents['turn']>[1] = {}) {
  const turn = agents.turn('Build the shop', options)
  return agent === 'codex' ? runCodexTurn(turn) : runAgentTurn({ ...turn, agent: CHOICES[agent] })
}

describe.each(AGENTS)('%s', agent => {
  test('works in the checkout, shows it, and tells what it took', async () => {
    const agents = await testAgents([agent])
    agents.planTurn(/Build the shop/, [
      { say: 'I begin.' },
      { write: 'src/shop.ts', content: 'export {}\n' },
      { run: 'echo 3 passed' },
      { say: 'All done.' },
    ])
    const result = await run(agents, agent)
    expect(result).toMatchObject({ ok: true, error: null, text: 'I begin.\n\nAll done.' })
    expect(result.usage?.outputTokens).toBeGreaterThan(0)
    expect(result.sessionId).toBeTruthy()
    expect(readFileSync(join(agents.cwd, 'src/shop.ts'), 'utf8')).toBe('export {}\n')
    expect(agents.shown()).toEqual([
      'I begin.',
      expect.stringMatching(/^Write .*src\/shop\.ts$/),
      // Claude Code’s commands stand in the terminal alone.
      expect.stringMatching(agent === 'claude' ? /^Bash$/ : /echo 3 passed$/),
      'All done.',
    ])
  })

  test.each<[string, TurnStep[], string]>([
    ['dies', [{ die: 'SIGKILL' }], 'stopped unexpectedly (SIGKILL) before finishing its turn.'],
    ['gives up', [{ printError: 'Disk full\n' }, { exit: 3 }], 'Disk full'],
    ['ends in the middle of a line', [{ print: '{"type":"resu' }, { exit: 0 }], ''],
    ['has an error of its own', [{ fail: 'The model is overloaded' }], 'The model is overloaded'],
  ])('an agent that %s has failed, and what it did is kept', async (_, end, message) => {
    const agents = await testAgents([agent])
    // The printed lines are no JSON, JSON whose `type` isn't a text, and JSON without a `type`.
    // None of them may break the turn or get into its text.
    agents.planTurn(/Build/, [{ say: 'I begin.' }, { print: 'not an event {\n{"type":1}\n{}\n' }, ...end])
    const result = await run(agents, agent)
    expect(result).toMatchObject({ ok: false, text: 'I begin.' })
    expect(result.error).toContain(message)
    // Every text contains the empty one, so for the agent that ends in the middle of a line this
    // is the check that the user is told anything at all.
    expect(result.error?.trim()).toBeTruthy()
  })

  test('is stopped in the middle of its work, or when its time is over', async () => {
    const agents = await testAgents([agent])
    const stop = new AbortController()
    agents.planTurn(/Build/, [{ say: 'I think.' }, { run: 'echo' }, { hang: true }])
    const running = run(agents, agent, { signal: stop.signal })
    await expect.poll(() => agents.shown().length).toBe(2)
    stop.abort()
    expect(await running).toMatchObject({ ok: false, error: 'Stopped.', text: 'I think.' })

    agents.planTurn(/Build/, [{ hang: true }])
    const error = `${PRODUCT[agent]} didn’t finish within 1 second.`
    // A limit of 200 ms is told as “1 second”, never as zero or a fraction.
    expect(await run(agents, agent, { timeoutMs: 200 })).toMatchObject({ ok: false, error })
  })
})

// turnOnAgent goes by the form of the id. One in another agent's form makes it begin anew at once,
// while one in the agent's own form reaches the program, which has to find out itself that it
// doesn't know the conversation. Both ways must lead to a new session that gets the `anew` prompt.
test.each([
  ['claude', '0b8a7f86-6c41-4a0e-9e57-0a7d6c1e7a11'],
  ['gemini', '0b8a7f86-6c41-4a0e-9e57-0a7d6c1e7a11'],
  ['opencode', 'ses_01234567890123456789012345'],
  ['opencode', '0b8a7f86-6c41-4a0e-9e57-0a7d6c1e7a11'],
] as const)('%s is told everything of a conversation that it doesn’t know (%s)', async (agent, sessionId) => {
  const agents = await testAgents([agent])
  const result = await run(agents, agent, { sessionId, anew: 'Build the shop, and make it blue' })
  expect(result).toMatchObject({ ok: true, text: 'Done.' })
  expect(result.sessionId).not.toBe(sessionId)
  // Exactly one prompt: `anew` takes the place of “Build the shop” and isn't sent in addition to
  // it.
  expect(agents.turns().map(({ prompt }) => prompt)).toEqual(['Build the shop, and make it blue'])
})

test('ends with everything that the agent has started, also against its will', async () => {
  const agents = await testAgents(['claude'])
  // A function, because the file exists only once a turn has run, and the second turn writes
  // another process id into it.
  const server = () => readFileSync(join(agents.cwd, 'server.pid'), 'utf8')
  // `exec` turns the shell into `sleep`, so the id from `$$` is that of the process that would
  // live on. Without it, the test would watch only the shell.
  const leave = { leaveRunning: 'echo $$ > server.pid; exec sleep 600' }
  agents.planTurn(/Build/, [
    { ignoreSigterm: true },
    leave,
    { wait: 300 },
    { say: 'I wait.' },
    { hang: true },
  ])
  const stop = new AbortController()
  const running = run(agents, 'claude', { signal: stop.signal, onBlock: () => stop.abort() })
  expect(await running).toMatchObject({ error: 'Stopped.', text: 'I wait.' })
  expect(isAlive(Number(server()))).toBe(false)

  // What it leaves behind holds its output open.
  agents.planTurn(/Build/, [leave, { wait: 300 }, { say: 'It runs.' }])
  expect(await run(agents, 'claude')).toMatchObject({ ok: true, text: 'It runs.' })
  expect(isAlive(Number(server()))).toBe(false)
})

test('hands no secret to the command line or to other users, and leaves no file behind', async () => {
  const agents = await testAgents(['claude', 'gemini', 'opencode'])
  const secret = 'relay-token-of-this-turn'
  const headers = { Authorization: `Bearer ${secret}` }
  const mcpServers = { notes: { type: 'http', url: 'http://127.0.0.1:1/mcp', headers } }
  const extensions = join(agents.home, '.gemini/extensions')
  // Counts the files from inside the turn, while they exist. `-perm /077` finds those with any
  // right for group or others: mode 644 would count, 600 doesn't.
  const found = (mode: string) => ({ run: `find ~/.gemini "$TMPDIR" -type f ${mode} | wc -l` })
  for (const agent of ['claude', 'gemini', 'opencode'] as const) {
    agents.planTurn(/Build/, [found(''), found('-perm /077')])
    expect(await run(agents, agent, { mcpConfig: JSON.stringify({ mcpServers }) })).toMatchObject({
      ok: true,
    })
  }
  const counts = agents.events.flatMap(({ tool_use_result }) => tool_use_result ?? [])
  // Two numbers for each agent, in the order of the loop: all files, then those open to others.
  // The first must not be zero, or the second would prove nothing. A change that writes one more
  // file during a turn changes these numbers.
  expect(counts.map(result => Number((result as { stdout: string }).stdout))).toEqual([3, 0, 2, 0, 2, 0])
  for (const { call } of agents.calls()) expect(call).not.toContain(secret)
  // readdirSync throws when a folder is missing, so the extensions folder has to remain, only
  // empty.
  expect([...readdirSync(extensions), ...readdirSync(tmpdir())]).toEqual([])
})

test('stands a flood, and still hears what follows it', async () => {
  const agents = await testAgents(['claude'])
  agents.planTurn(/Build/, [{ say: 'I begin.' }, { flood: 100_000_000 }, { say: 'All done.' }])
  const result = await run(agents, 'claude')
  expect(result).toMatchObject({ ok: true, text: 'I begin.\n\nAll done.' })
})

test.each(['claude', 'gemini', 'opencode'] as const)(
  '%s that is done but doesn’t exit is ended, and its answer counts',
  async agent => {
    const agents = await testAgents([agent])
    agents.planTurn(/Build/, [{ say: 'All done.' }, { stayAfterEnd: true }])
    const running = run(agents, agent)
    // Has to come before the last event, since that event starts the timer that ends a lingering
    // program. A real timer would take its full 30 seconds. `setImmediate` stays real because the
    // loop below needs it to let the program's output arrive.
    vi.useFakeTimers({ toFake: ['setTimeout'] })
    onTestFinished(() => void vi.useRealTimers())
    // OpenCode’s turn ends with its last step.
    const last = agent === 'opencode' ? /"content":\[\],"usage"/ : /"type":"result"/
    // Advancing the clock before the last event would pass no timer, and the turn would then wait
    // forever.
    while (!last.test(JSON.stringify(agents.events))) await new Promise(setImmediate)
    // Just more than the 30,000 ms of LINGER_MS. A program ended by that timer counts as one that
    // exited with code 0, hence `ok: true`.
    await vi.advanceTimersByTimeAsync(31_000)
    expect(await running).toMatchObject({ ok: true, text: 'All done.', error: null })
  },
)

test('a listener that throws ends the turn, and its caller hears of it', async () => {
  const agents = await testAgents(['claude'])
  // The agent hangs after its message, so the turn can end only because the error stops the
  // program. The error is kept until the program has ended and is thrown then, instead of becoming
  // a failed result.
  agents.planTurn(/Build/, [{ say: 'I begin.' }, { hang: true }])
  const onBlock = () => {
    throw new Error('The screen is gone.')
  }
  await expect(run(agents, 'claude', { onBlock })).rejects.toThrow('The screen is gone.')
})

test('says which agent is not installed', async () => {
  const agents = await testAgents([])
  // Codex is included, so both ways of running a turn have to give the same code and the same way
  // out.
  const turns = await Promise.all(AGENTS.map(agent => run(agents, agent)))
  for (const { error, code, way } of turns) {
    expect(error).toMatch(/ isn’t installed on this \w+\. Set .*Integrations/)
    expect([code, way?.open]).toEqual(['missing', 'integrations'])
  }
})

test('where the agent that stands in can’t begin, the error says which one to connect', async () => {
  const agents = await testAgents(['claude'], { models: [] })
  const insteadOf = { toolId: 'claude_code', why: 'not_connected' } as const
  // With `plovin: true` the turn goes to runClaudePlovinTurn, and no remembered usage limit is
  // looked up, because it uses no subscription of the user. The error has to name the agent in
  // `insteadOf`, which the user can connect, and not the one that took over.
  const agent = { engine: 'claude_code', plovin: true, reason: 'Another works for it.', insteadOf } as const
  expect(await runAgentTurn(agents.turn('Build', { agent }))).toMatchObject({
    ok: false,
    error: 'Claude Code isn’t connected yet, and nobody else here is set up to take over.',
    way: { open: 'integrations', toolId: 'claude_code' },
  })
})
