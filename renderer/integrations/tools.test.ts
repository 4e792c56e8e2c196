/*
 * Checks the wording that the integrations screen derives from plain data: alerts for a tool's
 * state, the summary of a round of tests, and the labels of models, along with the rules of the
 * terminal's session. Nothing is rendered; each function gets its input directly and its result is
 * compared. The alerts start from catalog rows built without any saved records, and a test
 * overrides only what it is about. Times are measured from the fixed NOW.
 */
import { describe, expect, test } from 'vitest'
import type { TerminalStep } from '../../main/integrations/tool-adapter'
import { type IntegrationRow, mergeIntegrations } from './catalog'
import { testsNotice } from './connection-tests'
import { EMPTY, MAX_LINES, sessionAfter } from './controllers/terminal'
import { alertContent } from './drawer/status-alert'
import { describe as modelLabel } from './setup/mcp/model-label'
import { describe as ollamaLabel } from './setup/ollama/model-label'

const NOW = Date.parse('2026-03-05T12:00:00Z')
/**
 * Merging an empty list gives each tool its row in the unconnected state, which is why the cases
 * with no overrides below expect 'Not connected'.
 */
const rows = new Map(mergeIntegrations([]).map(row => [row.toolId, row]))

// The columns are the tool, what differs from its unconnected row, the message of the last check,
// and the alert as 'title: body'. Null in the last column means that there is no alert.
test.each<[string, Partial<IntegrationRow>, string | null, string | null]>([
  ['claude_code', { status: 'connected' }, null, null],
  [
    'claude_code',
    {},
    null,
    'Not connected: Stages 06, 07 and 09 can’t use it until Claude Code is connected.',
  ],
  [
    'chatgpt',
    {},
    null,
    'Not connected: Without ChatGPT, another agent designs the visual identity, and the Plovin Platform draws the logos.',
  ],
  [
    'opencode',
    {},
    null,
    'Not connected: Stages 01, 02, 03, 04, 05, 06 and 07 run on OpenCode with Plovin Platform models whenever Claude Code isn’t connected. Connecting it here checks it from this computer.',
  ],
  [
    'slack',
    {},
    null,
    'Not connected: Stages don’t wait on Slack; it sends notifications once it’s connected.',
  ],
  [
    'docker',
    { status: 'unreachable' },
    'Connection refused.',
    'Unreachable: Connection refused. Stages 07, 08 and 10 can’t start until the connection is restored.',
  ],
  [
    'cloudflare',
    { status: 'token_expiring', tokenExpiry: '2026-03-06T08:00:00Z' },
    null,
    'Token expires in 1 day: Stage 08 will fail on Mar 6 unless the token is rotated. Deploys already in flight are not affected.',
  ],
  [
    'slack',
    { status: 'token_expiring', tokenExpiry: '2026-03-01T12:00:00Z' },
    null,
    'Token expired on Mar 1: Notifications are paused until the token is rotated.',
  ],
  [
    'cloudflare',
    { status: 'token_expiring', stagesUsed: [4, 5], deploysOnly: true },
    null,
    'Token expiring: Stage 04 will fail unless the token is rotated. Deploys already in flight are not affected.',
  ],
  [
    'linear',
    { status: 'token_expiring' },
    null,
    'Token expiring: Stage 05 will fail unless the token is rotated. Runs already in flight are not affected.',
  ],
])('the alert of %s %o', (tool, more, lastCheck, expected) => {
  // NOW decides between the wordings for an expiry: Mar 6 at 08:00 is 20 hours away and reads 'in
  // 1 day', Mar 1 is past and reads 'expired on', and without a date the title is just 'Token
  // expiring'. With `deploysOnly` and stages 4 and 5, only Stage 04 is named.
  const alert = alertContent({ ...rows.get(tool)!, ...more }, lastCheck, undefined, NOW)
  expect(alert && `${alert.title}: ${alert.body}`).toBe(expected)
})

// The same outage has different consequences depending on the choice of models. Ollama as the
// primary matters more than as the fallback, and with no fallback the text suggests turning one
// on. An undefined choice gets a sentence that commits to neither.
test.each([
  [undefined, 'OpenCode’s turns can’t use it until it answers again.'],
  [
    { primary: 'plovin_platform', fallback: true },
    'It can’t stand in for the Plovin Platform until it answers again.',
  ],
  [
    { primary: 'ollama', fallback: true },
    'OpenCode’s turns run on the Plovin Platform until it answers again.',
  ],
  [
    { primary: 'ollama', fallback: false },
    'OpenCode’s turns fail until it answers again — or turn on the fallback to the Plovin Platform below.',
  ],
] as const)('while Ollama is away with the choice %o', (choice, consequence) => {
  // Only the status is changed. The body has to begin with the last check's message and then give
  // the consequence.
  const row = { ...rows.get('ollama')!, status: 'unreachable' as const }
  expect(alertContent(row, 'No answer.', choice)?.body).toBe(`No answer. ${consequence}`)
})

describe('terminal output', () => {
  // Feeds the steps one by one into the session, starting from EMPTY. The position of a step
  // serves as its id, so commands and exits use up ids, too.
  const play = (...steps: TerminalStep[]) =>
    steps.reduce((now, step, id) => sessionAfter(now, { ...step, toolId: 'vask', op: 'install' }, id), EMPTY)
  const line = (text: string) => ({ type: 'line', stream: 'stdout', text }) as const
  const command = { type: 'command', command: 'npm install' } as const

  test('keeps the newest lines', () => {
    // One line more than the limit: '0' is pushed out, '1' becomes the first, and the last one's
    // text equals MAX_LINES.
    const { lines } = play(command, ...Array.from({ length: MAX_LINES + 1 }, (_, at) => line(`${at}`)))
    expect([lines.length, lines[0]?.text, lines.at(-1)?.text]).toEqual([MAX_LINES, '1', `${MAX_LINES}`])
  })

  test('begins anew with the next command, and never gives a line’s id twice', () => {
    const exit = { type: 'exit', code: 1, ok: false } as const
    // The ids run command 0, 'a' 1, exit 2, command 3, 'b' 4. The second command clears the exit
    // and the old line, but 'b' keeps id 4 instead of starting over.
    expect(play(command, line('a'), exit, command, line('b'))).toMatchObject({
      exit: null,
      lines: [{ id: 4, text: 'b' }],
    })
  })
})

// An exact million reads '1M', while 1,048,576 reads '1.0M'. Prices have at least two decimals, so
// 0.3 becomes $0.30, but 0.075 keeps its third one, and thousands get a comma.
test.each([
  [200_000, 3, 15, 'm · tool use: high · 200k context · $3.00 / $15.00 per 1M'],
  [1_000_000, 0.075, 0.3, 'm · tool use: high · 1M context · $0.075 / $0.30 per 1M'],
  [1_048_576, 1234.5, 0.1, 'm · tool use: high · 1.0M context · $1,234.50 / $0.10 per 1M'],
])('a model with %d tokens of context', (contextWindow, input, output, expected) => {
  // The null type and group and the empty capabilities must leave no trace in the label, not even
  // a separator.
  const model = { id: 'm', type: null, group: null, toolUse: true, toolQuality: 'high', capabilities: [] }
  const pricing = { input, output, cacheRead: null, cacheWrite: null }
  expect(modelLabel({ ...model, contextWindow, pricing })).toBe(expected)
})

test('a round of tests in one sentence', () => {
  const passed = (name: string) => ({ name, ok: true, message: 'Fine.' })
  const failed = { name: 'Semgrep', ok: false, message: 'Not found.' }
  // A round without tests doesn't count as passed.
  expect(testsNotice([])).toMatchObject({ ok: false, title: 'Nothing to test yet' })
  expect(testsNotice([passed('VASK'), passed('Figma')])).toEqual({
    ok: true,
    title: 'All 2 passed',
    text: 'VASK, Figma',
  })
  // A single failure makes the whole round fail. The text then names only what failed, with its
  // message, whereas a round that passed lists the names alone.
  expect(testsNotice([passed('VASK'), failed])).toEqual({
    ok: false,
    title: '1 of 2 failed',
    text: 'Semgrep: Not found.',
  })
})

// Sizes count in powers of 1000: 18,556,699,648 bytes read '19 GB' and 4.7 billion '4.7 GB'. The
// context of 32,768 tokens reads '32k', where rounding to thousands would give 33k. Facts that are
// null drop out together with their separator, and a cloud model names its place instead of a
// size.
test.each([
  [{}, 'coder · 7B · Q4_K_M · 32k context · 4.7 GB'],
  [{ cloud: true, sizeBytes: null }, 'coder · 7B · Q4_K_M · 32k context · Ollama cloud'],
  [
    { contextWindow: 1_048_576, sizeBytes: 18_556_699_648, quantization: null },
    'coder · 7B · 1.0M context · 19 GB',
  ],
  [{ contextWindow: null, sizeBytes: 274_302_450 }, 'coder · 7B · Q4_K_M · 274 MB'],
])('an Ollama model with %o reads “%s”', (more, expected) => {
  const model = { name: 'coder', family: 'qwen', parameterSize: '7B', quantization: 'Q4_K_M' }
  const facts = {
    sizeBytes: 4_700_000_000,
    contextWindow: 32_768,
    toolUse: true,
    cloud: false,
    modifiedAt: null,
  }
  // The overrides come last, so they win over the defaults. The family is passed in but expected
  // in none of the labels.
  expect(ollamaLabel({ ...model, ...facts, ...more })).toBe(expected)
})
