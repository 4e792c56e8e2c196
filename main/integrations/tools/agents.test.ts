/*
 * Checks the adapters for Claude Code, Codex, Gemini and OpenCode by what they report: how an
 * account is read, how a sign-in ends and what the test prompt yields. Most tests take the same
 * path: testTools prepares a program with its environment, `set` or `plan` decides how that
 * program behaves, `detect` turns it into a status, and the status goes into `signIn` or `probe`.
 * The order matters, since a plan made after `detect` bears only on the calls that follow.
 * testContext collects the steps and lines meant for the user. The later areas are shared between
 * tests, so handInForTest puts the earlier ones back.
 */
import { mkdirSync, readdirSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { testContext, testTools } from '../for-tests'
import { type LaterAreas, laterAreas, provideLaterAreas } from '../later-areas'
import { isTrustedAuthUrl } from '../trusted-hosts'
import { authLabel, claudeCode } from './claude-code'
import { cleanEnv } from './claude-env'
import { codex } from './codex'
import { gemini } from './gemini'
import { geminiAuthStatus, readGeminiAuth } from './gemini-auth'
import { opencode } from './opencode'

const noPrompt = () => {}

/** Until the test ends. */
function handInForTest(parts: Partial<LaterAreas>) {
  // The spread takes a copy, so what is put back later is the state from before this call, even if
  // the shared object is changed in place.
  const before = { ...laterAreas() }
  provideLaterAreas(parts)
  // Vitest runs this after a failed test too, so a broken expectation doesn't hand its parts on to
  // the next test.
  onTestFinished(() => provideLaterAreas(before))
}

test('signs in to Claude with the code that its page shows', async () => {
  const tools = testTools('claude')
  tools.set('claude', { account: null, asksForCode: true })
  // CLAUDECODE is added here so that the loop at the end of the test has something to find if
  // `detect` or `signIn` passes it on.
  const signedOut = await claudeCode.detect({ ...tools.env, CLAUDECODE: '1' })
  expect(signedOut.auth).toEqual({ state: 'signed_out', label: null, detail: 'Not logged in' })

  const { context, steps, type } = testContext(tools.env)
  const prompts: unknown[] = []
  // The code is typed from inside the callback, when the page is known and the program waits for
  // it. The newline completes the input line.
  const signIn = claudeCode.signIn('browser', signedOut, context, (...prompt) => {
    prompts.push(prompt)
    type('code-from-page\n')
  })
  expect(await signIn).toEqual({ ok: true, message: 'Signed in.' })
  const url = 'https://claude.ai/oauth/authorize?code=true&client_id=double'
  // Comparing the whole list also proves that the callback ran once. The second value is null
  // because Claude's sign-in looks for no code in the output; the user brings the code from the
  // page.
  expect(prompts).toEqual([[url, null]])
  // `input` is true because the adapter asks for it with `acceptsInput`.
  expect(steps).toContainEqual({ type: 'prompt', url, code: null, input: true })
  const { auth } = await claudeCode.detect(tools.env)
  expect(auth).toEqual({ state: 'signed_in', label: 'Claude Max', detail: 'Logged in with Claude Max' })
  for (const { env } of tools.calls()) expect(env).not.toHaveProperty('CLAUDECODE')
})

// The second row shows that a foreign provider outranks the sign-in method. The `helper` row has a
// method that no rule knows, so its own name is capitalized, and the empty report falls back to
// the plain account.
test.each([
  [{ authMethod: 'claude.ai' }, 'Claude account'],
  [{ authMethod: 'claude.ai', apiProvider: 'bedrock' }, 'Amazon Bedrock'],
  [{ authMethod: 'oauth_console' }, 'Anthropic Console'],
  [{ authMethod: 'api_key' }, 'API key'],
  [{ authMethod: 'oauth_token' }, 'Access token'],
  [{ authMethod: 'helper' }, 'Helper'],
  [{}, 'Claude account'],
])('Claude Code’s account %o is called %s', (report, label) => expect(authLabel(report)).toBe(label))

test('an older Claude Code that knows no sign-in status is neither signed in nor out', async () => {
  const tools = testTools('claude')
  // The failing command prints no JSON, so there is no report to judge. The state becomes
  // `unknown`, with the text of stderr, less its newline, as the detail.
  tools.plan('claude auth status', { stderr: "error: unknown option '--json'\n", code: 1 })
  const detail = "error: unknown option '--json'"
  expect((await claudeCode.detect(tools.env)).auth).toEqual({ state: 'unknown', label: null, detail })
})

test('the sessions of a running Claude Code leave nothing in the environment', () => {
  // These names resemble those of a session but have to stay: two are the user's own
  // configuration, and XCLAUDECODE only ends like a session variable, which fails if the pattern
  // loses its anchor at the start.
  const own = { CLAUDE_CODE_USE_BEDROCK: '1', CLAUDE_CONFIG_DIR: '/c', PATH: '/bin', XCLAUDECODE: '1' }
  const session = { CLAUDECODE: '1', CLAUDE_AGENT_SDK_VERSION: '1', CLAUDE_CODE_SESSION_ID: 'x' }
  expect(cleanEnv({ ...own, ...session })).toEqual(own)
})

test('signs in to ChatGPT with a one-time code, which the user hears of together with its page', async () => {
  const tools = testTools('codex')
  tools.set('codex', { account: null })
  const status = await codex.detect(tools.env)
  expect(status.auth.state).toBe('signed_out')
  const { context, steps } = testContext(tools.env)
  expect(await codex.signIn('device', status, context, noPrompt)).toMatchObject({ ok: true })
  const url = 'https://auth.openai.com/codex/device'
  // The comparison allows exactly one prompt step, so the page must not be announced first and its
  // code later. That is what `requireCode` in the adapter is for.
  expect(steps.filter(({ type }) => type === 'prompt')).toEqual([
    { type: 'prompt', url, code: 'ABCD-12345', input: false },
  ])
  expect((await codex.detect(tools.env)).auth.label).toBe('ChatGPT')
})

test('Codex works with an API key too, of which nothing is shown', async () => {
  const tools = testTools('codex')
  tools.set('codex', { account: 'API key' })
  const { auth } = await codex.detect(tools.env)
  expect(auth).toEqual({ state: 'signed_in', label: 'API key', detail: 'Logged in using an API key' })
})

test('a busy port is not blamed for every failed sign-in to ChatGPT', async () => {
  const tools = testTools('codex')
  const status = await codex.detect(tools.env)
  // This line names the port inside a web address, which is no sign of a busy port.
  const address = 'Starting local login server on http://localhost:1455.\n'
  const failWith = async (stderr: string) => {
    // The anchors limit the plan to the browser sign-in. `codex login status` and `codex login
    // --device-auth` don't match.
    tools.plan(/^codex login$/, { stderr, code: 1 })
    return (await codex.signIn('browser', status, testContext(tools.env).context, noPrompt)).message
  }
  expect(await failWith('Port 127.0.0.1:1455 is already in use\n')).toMatch(
    /^The local sign-in port \(1455\) is busy/,
  )
  // Once the web address is cut out, no 1455 is left, so the program's own first line is the
  // message.
  expect(await failWith(`Login was refused.\n${address}`)).toBe('Login was refused.')
})

test('signs in to Google, whose program asks first', async () => {
  const tools = testTools('gemini')
  const env = { ...tools.env, NO_BROWSER: '1' }
  const status = await gemini.detect(env)
  expect(status.auth).toMatchObject({ state: 'signed_out', detail: 'Not signed in' })
  const { context, lines } = testContext(env)
  expect(await gemini.signIn('browser', status, context, noPrompt)).toEqual({
    ok: true,
    message: 'Signed in.',
  })
  // The length of one checks both that the user is told of the page and that it isn't repeated.
  expect(lines().filter(line => line.startsWith('Gemini CLI opened Google’s sign-in page'))).toHaveLength(1)
  expect((await gemini.detect(env)).auth.detail).toBe('Signed in with Google account')
})

test('a cancel ends a sign-in that nobody finishes', async () => {
  const tools = testTools('claude', 'gemini')
  for (const adapter of [claudeCode, gemini]) {
    const status = await adapter.detect(tools.env)
    // Planned after `detect`, so that only the sign-in hangs. For Claude, `auth login` matches
    // while `auth status` doesn't.
    tools.plan(/auth login|--prompt/, { hang: true, stdout: 'waiting\n' })
    const { context, lines, cancel } = testContext(tools.env)
    const signIn = adapter.signIn('browser', status, context, noPrompt)
    // Waiting for the first output makes sure that the program is running when the cancel comes.
    await expect.poll(lines).toContain('waiting')
    cancel()
    expect(await signIn).toEqual({ ok: false, message: 'Sign-in canceled.' })
  }
})

test('reads Gemini’s account where the program does', async () => {
  const { env, home } = testTools()
  const settings = (text: string) => {
    mkdirSync(join(home, '.gemini'), { recursive: true })
    writeFileSync(join(home, '.gemini/settings.json'), text)
  }
  const auth = async (more = {}) => geminiAuthStatus(await readGeminiAuth({ ...env, ...more }))
  // No settings are written yet, so the environment decides, and the detail says so.
  expect(await auth({ GEMINI_API_KEY: 'k' })).toMatchObject({
    label: 'Gemini API key',
    detail: 'Signed in with Gemini API key (from your shell environment)',
  })
  // The comment makes this invalid as plain JSON, yet the type is found, because the text is
  // searched rather than parsed. The API key is still set and has to lose against the settings.
  settings('{ // mine\n "security": { "auth": { "selectedType": "vertex-ai" } } }')
  expect(await auth({ GEMINI_API_KEY: 'k' })).toMatchObject({ label: 'Google Vertex AI' })
  // The other key name works as well. Choosing Google isn't enough to be signed in: without the
  // files of an earlier sign-in the state stays `signed_out`, and the API key doesn't step in.
  settings('{ "selectedAuthType": "oauth-personal" }')
  expect(await auth({ GEMINI_API_KEY: 'k' })).toMatchObject({
    state: 'signed_out',
    detail: 'Gemini CLI is set to sign in with Google, but it isn’t signed in yet.',
  })
  // `toString` is inherited by ordinary objects, so a lookup with `in` would take it for a known
  // type. Object.hasOwn refuses it, and nothing else names an account.
  settings('{ "selectedType": "toString" }')
  expect(await auth()).toMatchObject({ state: 'signed_out', detail: 'Not signed in' })
})

test('an old Gemini CLI is refused', async () => {
  const tools = testTools('gemini')
  const verify = async (version: string) => {
    // The version has to be set before `detect`, whose status is what `verify` judges.
    tools.set('gemini', { version })
    return gemini.verify?.(await gemini.detect(tools.env), tools.env)
  }
  expect(await verify('0.65.9')).toMatchObject({
    ok: false,
    message: expect.stringContaining('is too old for Plovin'),
  })
  // A prerelease of 0.66.0 is accepted, although strict semantic versioning ranks it below 0.66.0
  // itself.
  expect(await verify('0.66.0-nightly.1')).toMatchObject({ ok: true })
})

// The last column differs because Claude's events are reworded with a prefix, while Codex's output
// is shown as it comes.
test.each([
  [claudeCode, 'claude', /^Answered in \d+\.\d s · claude-sonnet-5 · 1,240 tokens$/, 'assistant: PLOVIN_OK'],
  [codex, 'codex', /^Answered in \d+\.\d s · gpt-6 · 1,234 tokens$/, 'PLOVIN_OK'],
] as const)(
  '$toolId answers the test prompt, and leaves nothing behind',
  async (adapter, program, message, line) => {
    const tools = testTools(program)
    // Compared before and after rather than with an empty list, since the shared temporary folder
    // may hold remains of other runs.
    const left = () => readdirSync(tmpdir()).filter(name => name.startsWith(`plovin-${program}-`))
    const before = left()
    const status = await adapter.detect(tools.env)
    const { context, lines } = testContext(tools.env)
    const probe = await adapter.probe(status, context)
    expect(probe).toMatchObject({ ok: true, reply: 'PLOVIN_OK', message: expect.stringMatching(message) })
    expect(lines()).toContain(line)
    expect(left()).toEqual(before)

    // Three ways to fail: an exit code with a reason, a kill without any output, and a clean exit
    // with the wrong answer. Claude's wrong answer has to be a result event with `is_error` false,
    // or it would not count as an answer.
    const answers = [
      [{ code: 1, stderr: 'Out of order.\n' }, 'Out of order.'],
      [{ signal: 'SIGKILL' }, 'It exited without output.'],
      [
        { stdout: program === 'claude' ? '{"type":"result","is_error":false,"result":"No."}\n' : 'No.\n' },
        'Unexpected answer: No.',
      ],
    ] as const
    for (const [answer, expected] of answers) {
      // Matches the test prompts of both programs, `claude -p …` and `codex exec …`.
      tools.plan(/ (-p|exec) /, answer)
      expect(await adapter.probe(status, context)).toMatchObject({ ok: false, message: expected })
    }
    // The status was detected earlier and still points to the program, so this is the case of a
    // file that vanishes between detection and start.
    tools.remove(program)
    expect(await adapter.probe(status, context)).toMatchObject({
      ok: false,
      message: 'Its native binary is missing (incomplete install).',
    })
  },
)

test('events that make no sense are shown as little as others that tell nothing', async () => {
  const tools = testTools('claude')
  const status = await claudeCode.detect(tools.env)
  const { context, lines } = testContext(tools.env)
  // In turn: a number as the id, text where a list belongs, a result whose fields all have the
  // wrong type, and a line cut off in the middle.
  const events = [
    '{"type":"system","subtype":"init","session_id":7}',
    '{"type":"assistant","message":{"content":"x"}}',
    '{"type":"result","result":{},"total_cost_usd":"a lot","usage":[]}',
    '{"type":',
  ]
  tools.plan('claude -p', { stdout: `${events.join('\n')}\n` })
  expect(await claudeCode.probe(status, context)).toMatchObject({ ok: false, message: 'Unexpected answer: ' })
  // Wrong fields become dashes, the assistant event without content vanishes, and the line that
  // can't be parsed is shown as printed.
  expect(lines()).toEqual(['session — · model ? · Claude Code', 'result: — · — ms', '{"type":'])
})

const PLATFORM = { ok: false, error: { code: 'network_error', message: 'Ollama didn’t answer.' } } as const
const OLLAMA = { ok: true, data: { url: 'http://127.0.0.1:11434', model: 'qwen', local: true } } as const

test('OpenCode tells where its turns run', async () => {
  const tools = testTools('opencode')
  handInForTest({
    providerPlan: () => ({ primary: 'ollama', fallback: true }),
    ollamaTarget: async () => OLLAMA,
  })
  const status = await opencode.detect(tools.env)
  expect(status.auth).toEqual({
    state: 'signed_in',
    label: 'Ollama · qwen',
    detail:
      'Runs on Ollama, on this computer, without Plovin credits. When Ollama can’t take a turn, the Plovin Platform does. Change it in the Ollama connector.',
  })
  expect(await opencode.configFor(status)).toMatchObject({
    provider: 'Ollama (fallback: Plovin Platform)',
    model: 'qwen',
  })
  // The cleanup that handInForTest registered above still runs at the end, so this call needs none
  // of its own.
  provideLaterAreas({ ollamaTarget: async () => PLATFORM })
  expect((await opencode.detect(tools.env)).auth).toMatchObject({
    state: 'unknown',
    detail: 'Ollama didn’t answer. Your Plovin session expired. Sign in again.',
  })
})

test('a whole turn is the test of the agents that have no other', async () => {
  const tools = testTools('gemini')
  const status = await gemini.detect(tools.env)
  const { context, lines } = testContext(tools.env)
  handInForTest({
    testTurn: async (_, { onLine }) => {
      onLine('PLOVIN_OK')
      // The message adds these up: 1000 + 5 + 0 gives 1,005 tokens.
      const usage = { inputTokens: 1000, outputTokens: 5, cacheReadTokens: 0 }
      return { text: 'PLOVIN_OK', error: null, model: 'Gemini · gemini-4-pro', usage }
    },
  })
  const probe = await gemini.probe(status, context)
  expect(probe).toMatchObject({
    ok: true,
    message: expect.stringMatching(/ s · gemini-4-pro · 1,005 tokens$/),
  })
  expect(lines()).toEqual(['PLOVIN_OK'])
})

// A subdomain counts, but the trusted name at the front of another domain, or at the end without a
// dot before it, doesn't. Neither does plain http, another scheme or an address without one.
test.each([
  ['https://auth.openai.com/x', true],
  ['https://openai.com.thief.example/x', false],
  ['https://thiefopenai.com/x', false],
  ['http://auth.openai.com/x', false],
  ['javascript:alert(1)', false],
  ['auth.openai.com', false],
])('%s may be opened for Codex: %s', (url, trusted) => expect(isTrustedAuthUrl(codex, url)).toBe(trusted))
