import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { shell } from '../../core/shell'
import { laterAreas } from '../../integrations/later-areas'
import { chooseAgent } from '../choose'
import { testAgents } from '../for-tests'
import { handInToAgents } from '../neighbours'
import { runAgentTurn } from '../run-turn'
import { startAgents } from '../start'
import type { AgentChoice, AgentTurnOptions } from '../turn'
import { continueOnHarness } from './fallback'
import { isHarnessLimited, rememberHarnessLimit, untilMs } from './memory'
import { isExternalAgentLimit } from './messages'
import { defaultLimitUntil, parseResetAt } from './reset-time'

const claude = { engine: 'claude_code', reason: null } as const
const LIMIT = 'You’ve hit your session limit · resets 3pm (Europe/Berlin)'

test.each([
  ["You've hit your limit · resets 3pm", true],
  ['You’ve hit your weekly Opus limit', true],
  ['You’ve hit your usage limit. Try again at 3:05 PM.', true],
  ['API Error: Request rejected (429) · try later', true],
  ['rate_limit_error', true],
  ['You exceeded your current quota', true],
  ['You have exhausted your daily quota on this model', true],
  ['Credit balance is too low', true],
  ['The model is at capacity: capacity exhausted', false],
  ['The Plovin Platform’s rate limit was reached', false],
  ['exited with code 4290', false],
  [null, false],
])('%j is a limit of the user’s own subscription: %s', (error, expected) =>
  expect(isExternalAgentLimit(error)).toBe(expected),
)

const at = (local: string) => new Date(local).getTime()
const utc = (time: string) => Date.parse(`${time}Z`)

test.each<[string, number, number | null]>([
  ['resets 3pm (Europe/Berlin)', utc('2030-07-01T10:00'), utc('2030-07-01T13:00')],
  ['resets 3pm (Europe/Berlin)', utc('2030-07-01T13:00'), utc('2030-07-02T13:00')],
  ['resets at 12:30 am', at('2030-07-01T10:00'), at('2030-07-02T00:30')],
  ['Try again at 3:05 PM.', at('2030-07-01T10:00'), at('2030-07-01T15:05')],
  ['try again at Jul 3rd, 2030 3:05 PM.', at('2030-07-01T10:00'), at('2030-07-03T15:05')],
  ['resets Jan 5, 3pm (America/New_York)', utc('2030-12-31T10:00'), utc('2031-01-05T20:00')],
  ['resets January 5 at 15:00', at('2030-01-01T10:00'), at('2030-01-05T15:00')],
  ['resets Jan 5', at('2030-01-05T10:00'), at('2030-01-05T00:00')],
  ['resets Jan 5', at('2030-01-05T13:00'), at('2031-01-05T00:00')],
  ['resets 3pm (Nowhere/Town)', at('2030-07-01T10:00'), at('2030-07-01T15:00')],
  ['resets 15:05 (Europe/Berlin)', utc('2030-07-01T10:00'), utc('2030-07-01T13:05')],
  ['resets at 2030-07-03T15:05:00Z', utc('2030-07-01T10:00'), utc('2030-07-03T15:05')],
  ['available after 2030-07-04', utc('2030-07-01T10:00'), utc('2030-07-04T00:00')],
  ['retry after 4/7/2030', utc('2030-07-01T10:00'), null],
  ['resets Jan 5, 2030', at('2030-01-07T10:00'), at('2030-01-05T00:00')],
  ['Claude AI usage limit reached|1909148400', utc('2030-07-01T10:00'), utc('2030-07-01T15:00')],
  ['resets soon', 0, null],
  ['resets Monday', 0, null],
])('%j, read at %d, means %d', (error, now, expected) => expect(parseResetAt(error, now)).toBe(expected))

const SECOND = 1000
const MINUTE = 60_000
const HOUR = 3_600_000
const DAY = 86_400_000

test.each([
  ['Try again in 12 minutes', 12 * MINUTE],
  [
    'You’ve hit your usage limit. Upgrade to Pro or try again in 3 days 5 hours 12 minutes.',
    3 * DAY + 5 * HOUR + 12 * MINUTE,
  ],
  ['limit reached, try again in 1 hour and 5 minutes', HOUR + 5 * MINUTE],
  ['weekly limit · resets in 2h 15m', 2 * HOUR + 15 * MINUTE],
  ['Your quota will reset after 23h59m3s.', 23 * HOUR + 59 * MINUTE + 3 * SECOND],
  ['Rate limit reached. Please try again in 6m0s.', 6 * MINUTE],
  ['Please retry in 134.07s.', 134.07 * SECOND],
  ['429 RESOURCE_EXHAUSTED {"retryDelay":"340s"}', 340 * SECOND],
  ['429 Too Many Requests, Retry-After: 120', 120 * SECOND],
  ['Try again in about an hour', HOUR],
  ['Please try again in 20ms', MINUTE],
  ['Please wait 15 minutes before trying again', 15 * MINUTE],
  ['Try again in a few minutes', 5 * MINUTE],
  ['Try again in half an hour', HOUR / 2],
  ['Please wait 15 minutes and try again', 15 * MINUTE],
  ['Wait up to 2 hours', 2 * HOUR],
])('%j names what is left of a limit', (error, left) => {
  const now = utc('2030-07-01T10:00')
  expect(parseResetAt(error, now)).toBe(now + left)
})

test.each([
  'Retry in a moment',
  'try again in the morning',
  'retry 3 failed after 5 attempts',
  'retry after 5 attempts',
])('%j names nothing that could be waited for', error => expect(parseResetAt(error, 0)).toBe(null))

test('guesses the length of a limit that tells no end', () => {
  const days = (error: string) => defaultLimitUntil(error, 0) / 86_400_000
  expect(['monthly limit', 'out of extra usage', 'weekly limit'].map(days)).toEqual([30, 1, 7])
  expect(days('RESOURCE_EXHAUSTED')).toBeCloseTo(1 / 24)
})

test('remembers a limit until it ends, and never shortens it', async () => {
  await testAgents([])
  const file = join(shell().app.path('userData'), 'harness-limits.json')
  const now = at('2030-07-01T10:00')
  const first = at('2030-07-01T15:00')
  for (const said of ['usage limit, resets 3pm', 'usage limit, resets 1pm', 'usage limit']) {
    rememberHarnessLimit('chatgpt', said, now)
    expect(untilMs('chatgpt', now)).toBe(first)
  }
  rememberHarnessLimit('gemini', 'x'.repeat(900), now)
  const stored = JSON.parse(readFileSync(file, 'utf8'))
  expect(stored.chatgpt).toMatchObject({ until: new Date(first).toISOString(), detail: 'usage limit' })
  expect(stored.gemini.detail).toHaveLength(500)
  expect(untilMs('chatgpt', first)).toBe(null)
  expect(Object.keys(JSON.parse(readFileSync(file, 'utf8')))).toEqual(['gemini'])
})

test('a file that can’t be used changes nothing', async () => {
  await testAgents([])
  const folder = shell().app.path('userData')
  writeFileSync(folder, 'no folder')
  rememberHarnessLimit('gemini', 'daily limit')
  expect(isHarnessLimited('gemini')).toBe(true)
  expect(existsSync(join(folder, 'harness-limits.json'))).toBe(false)
})

test('a turn goes on with OpenCode when Claude reaches its limit, and the next one begins there', async () => {
  const agents = await testAgents(['claude', 'opencode'])
  const told: unknown[] = []
  handInToAgents({ recordFallback: notice => told.push(notice) > 0 })
  const window = agents.shell.windows.create()
  agents.planTurn(/Build/, [{ say: 'Half of it.' }, { fail: LIMIT }], 'claude')
  const takers: string[] = []
  const onTakeOver = ({ engine }: AgentChoice) => void takers.push(engine)
  const build = () => runAgentTurn(agents.turn('Build', { agent: claude, notes: ['A note.'], onTakeOver }))
  const reason =
    'Claude Code hit its usage limit — using OpenCode on Plovin Platform models (Plovin credits).'
  const result = await build()
  expect(result).toMatchObject({ ok: true, engine: 'opencode', via: 'opencode', reason, text: 'Done.' })
  expect(agents.shown()).toEqual(['A note.', 'Half of it.', reason, 'A note.', 'Done.'])
  expect(told).toEqual([
    {
      from: 'claude_code',
      product: 'Claude Code',
      via: 'opencode',
      resetsAt: expect.stringContaining(':00'),
    },
  ])
  expect(window.pushed).toEqual([['notifications:harness-fallback', told[0]]])

  const next = await build()
  expect(next.reason).toMatch(/^Claude Code is still over its usage limit until .* — using OpenCode/)
  expect(agents.turns().map(({ double }) => double)).toEqual(['claude', 'opencode', 'opencode'])
  expect(told).toHaveLength(1)
  expect(takers).toEqual(['opencode', 'opencode'])
})

test.each([['claude'], ['claude', 'opencode']])(
  'nobody is said to go on who can’t: %s',
  async (...installed) => {
    const agents = await testAgents(installed, { models: [] })
    const told: unknown[] = []
    handInToAgents({ recordFallback: notice => told.push(notice) > 0 })
    agents.planTurn(/Build/, [{ fail: LIMIT }], 'claude')
    const first = await runAgentTurn(agents.turn('Build', { agent: claude }))
    const again = await runAgentTurn(
      agents.turn('Build', { agent: await chooseAgent(null, agents.env, ['claude_code']) }),
    )
    expect([first.ok, again.ok]).toEqual([false, false])
    expect(again.error).toBe(first.error)
    expect(agents.shown()).toEqual([])
    expect(told).toEqual([])
  },
)

test('without OpenCode the same agent goes on, on the platform’s models', async () => {
  const agents = await testAgents(['claude', 'codex'])
  agents.planTurn(/Build/, [{ fail: LIMIT }])
  const result = await runAgentTurn(agents.turn('Build', { agent: claude }))
  const reason =
    'Claude Code hit its usage limit — continuing on Claude Code with Plovin Platform model “m1” (Plovin credits).'
  expect(result).toMatchObject({
    ok: true,
    plovin: true,
    via: 'same_agent',
    reason,
    model: 'Claude Code · m1',
  })
  const codex = await continueOnHarness('chatgpt', agents.turn('Draw'))
  expect(codex).toMatchObject({ ok: true, engine: 'opencode', plovin: true, model: 'ChatGPT · m1' })
})

test('a conversation that is cut off by a limit goes on with all that was said, and counts in full', async () => {
  const agents = await testAgents(['claude', 'opencode'])
  const { sessionId } = await runAgentTurn(agents.turn('Build the shop', { agent: claude }))
  agents.planTurn(/blue/, [{ say: 'Half of it.' }, { fail: LIMIT }], 'claude')
  const say = { sessionId, anew: 'Build the shop. Make it blue.' }
  const taken = await runAgentTurn(agents.turn('Make it blue', { ...say, agent: claude }))
  expect(taken).toMatchObject({ ok: true, engine: 'opencode', costUsd: expect.closeTo(0.01232) })
  const choice = await chooseAgent(sessionId, agents.env, [], 'claude-sonnet-5')
  expect(choice.engine).toBe('opencode')
  expect(await runAgentTurn(agents.turn('Make it blue', { ...say, agent: choice }))).toMatchObject({
    ok: true,
  })
  expect(agents.turns().map(turn => [turn.double, turn.sessionId, turn.prompt])).toEqual([
    ['claude', undefined, 'Build the shop'],
    ['claude', sessionId, 'Make it blue'],
    ['opencode', undefined, say.anew],
    ['opencode', undefined, say.anew],
  ])
})

test('who takes over knows what the user said meanwhile', async () => {
  const agents = await testAgents(['claude', 'opencode'])
  agents.planTurn(/Build/, [{ wait: 300 }, { fail: LIMIT }], 'claude')
  agents.planTurn(/blue/, [{ fail: LIMIT }], 'claude')
  const onSay: AgentTurnOptions['onSay'] = say => void say?.('Make it blue')
  expect(await runAgentTurn(agents.turn('Build', { agent: claude, onSay }))).toMatchObject({ ok: true })
  expect(agents.turns().at(-1)).toMatchObject({ double: 'opencode', prompt: 'Build\n\nMake it blue' })
})

test('a limit hands over at once, and not after minutes of asking', async () => {
  const agents = await testAgents(['claude', 'opencode'])
  const waits: string[] = []
  agents.planTurn(
    /Build/,
    [{ fail: 'API Error: Request rejected (429)', status: 429 }, { hang: true }],
    'claude',
  )
  const onWait = (line: string) => void waits.push(line)
  const result = await runAgentTurn(agents.turn('Build', { agent: claude, onWait }))
  expect(result).toMatchObject({ ok: true, engine: 'opencode', error: null })
  expect(waits).toHaveLength(2)
})

test('a turn that nobody can go on with tells of the limit first, until the tool works again', async () => {
  const agents = await testAgents(['claude'], { models: [] })
  agents.planTurn(/Build/, [{ say: 'Half of it.' }, { fail: LIMIT }])
  const build = () => runAgentTurn(agents.turn('Build', { agent: claude }))
  const error = expect.stringMatching(
    /^Claude Code is over its usage limit until .+:00 .M, and nobody else here is set up to take over\. Go on after that, or connect another agent in Integrations\.$/,
  )
  expect(await build()).toMatchObject({ ok: false, error })
  // As the stages do.
  const agent = await chooseAgent(null, agents.env, ['claude_code'])
  expect(await runAgentTurn(agents.turn('Build', { agent }))).toMatchObject({ ok: false, error })
  startAgents()
  laterAreas().worksAgain('claude_code')
  expect(await build()).toMatchObject({ ok: true, text: 'Done.' })
})

test.each([
  ['Read,Write', true],
  ['Read,Grep', false],
])('who takes over a turn with %s is told of what lies half done: %s', async (tools, isTold) => {
  const agents = await testAgents(['claude', 'opencode'])
  agents.planTurn(/Build/, [{ write: 'half.js', content: 'half' }, { fail: LIMIT }], 'claude')
  await runAgentTurn(agents.turn('Build', { agent: claude, tools }))
  const { double, prompt } = agents.turns().at(-1)!
  expect(double).toBe('opencode')
  expect(String(prompt).includes('Its partial work is in the working tree')).toBe(isTold)
})
