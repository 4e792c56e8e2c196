/*
 * Checks `viewOf` directly, with no page and no bridge: each case hands it a tool as the workspace
 * knows it, along with a scan, and compares the label, the detail and the offered action. The
 * table keeps the tool connected and varies the scan. The tests after it vary the workspace's
 * status and take up the tools with rules of their own.
 */
import { expect, test } from 'vitest'
import type { ConnectorStatus, GitHubStatus } from '../../../common/connections'
import { programOf, SIGNED_OUT, serviceOf } from '../../integrations/for-tests'
import { CHECKING, type KnownTool, type Scan, viewOf } from './tool-view'

/**
 * `viewOf` looks at `setup` only to see whether there is one; the kind of scan picks the rest.
 * That is why this `cli` tool can also be paired with the answers of services.
 */
const tool = (more: Partial<KnownTool> = {}): KnownTool => ({
  toolId: 'claude_code',
  setup: 'cli',
  config: {},
  status: 'connected',
  ...more,
})

/** As ["Needs sign-in", "v2.1.358", "Sign in (drawer)"]: the label, the detail, and what there is to do. */
const shown = (known: KnownTool, scan?: Scan) => {
  // Ready takes precedence over an action, and null stands for a tool that is neither ready nor
  // has anything to press.
  const { label, detail, ready, action } = viewOf(known, scan)
  const button = action ? `${action.label} (${action.kind})` : null
  return [label, detail, ready ? 'ready' : button]
}

/**
 * The view is chosen by the `toolId` inside this status, then by its `kind`, so a case names its
 * service here and not in `tool`.
 */
const mcp = (more: Partial<ConnectorStatus>): Scan => ({ mcp: serviceOf(more) })
const app = { name: 'Pen.dev', installed: true, running: true } as ConnectorStatus['app']
/**
 * Without more, an engine that is stopped and gives no reason. The cast lets a partial object
 * stand for the whole.
 */
const engine = (more: object) =>
  ({ engine: { running: false, version: null, error: null, ...more } }) as never

// As the tool is connected, a scan that finds it working ends in "ready", and all other results
// come from the scan. Neighbouring cases differ in one fact: signed out with `step2: 'account'` is
// ready, with `'browser'` it isn't; a Docker error with `isOff` means stopped, without it the
// error is shown. For an account, the same `error` field reads as an expired sign-in while
// `authorized` is false, and is shown word for word once it is true.
test.each<[string, Scan, unknown[]]>([
  ['a program', { local: programOf() }, ['Ready', 'v2.1.358 · Claude Max', 'ready']],
  [
    'one whose account is optional',
    { local: programOf({ auth: SIGNED_OUT, step2: 'account' }) },
    ['Ready', 'v2.1.358', 'ready'],
  ],
  [
    'one without its second step',
    { local: programOf({ auth: SIGNED_OUT, step2: 'browser' }) },
    ['Needs a browser', 'v2.1.358', 'Install (drawer)'],
  ],
  [
    'a broken one',
    { local: programOf({ state: 'broken', binary: null }) },
    ['Broken install', 'doesn’t start', 'Repair (drawer)'],
  ],
  [
    'an application that is closed',
    mcp({ kind: 'app', authorized: false, app: { ...app!, running: false } }),
    ['Not running', 'Pen.dev is closed', 'Open (drawer)'],
  ],
  [
    'Docker that is stopped',
    mcp({ toolId: 'docker', app, docker: engine({ error: 'No engine (context default).', isOff: true }) }),
    ['Not running', 'Docker is stopped', 'Start (drawer)'],
  ],
  [
    'Docker that lets only others in',
    mcp({ toolId: 'docker', app, docker: engine({ error: 'permission denied' }) }),
    ['Needs attention', 'permission denied', 'Details (drawer)'],
  ],
  [
    'a bot whose token lacks rights',
    mcp({ toolId: 'slack', slack: { token: true, access: null } as never }),
    ['Needs token', 'token needs attention', 'Add token (drawer)'],
  ],
  [
    'a token that works, while its server can’t start',
    mcp({
      toolId: 'sonarqube',
      authorized: false,
      sonar: { user: 'ines', url: 'https://sonar.example' } as never,
    }),
    ['Needs attention', 'MCP server didn’t answer', 'Details (drawer)'],
  ],
  [
    'a login',
    mcp({
      toolId: 'nginx_proxy_manager',
      proxyManager: { url: 'https://proxy.example', loginError: null } as never,
    }),
    ['Ready', 'proxy.example', 'ready'],
  ],
  [
    'a server that needs no account',
    mcp({ toolId: 'ollama', kind: 'provider', serverUrl: 'http://models.example' }),
    ['Ready', 'models.example', 'ready'],
  ],
  [
    'an account that was refused',
    mcp({ authorized: false, error: 'Sign in again.' }),
    ['Needs sign-in', 'sign-in expired', 'Sign in (drawer)'],
  ],
  [
    'an account out of reach',
    mcp({ authorized: true, error: 'Nothing answers.' }),
    ['Couldn’t check', 'Nothing answers.', 'Details (drawer)'],
  ],
])('%s is told by what was found here', (_, scan, expected) => expect(shown(tool(), scan)).toEqual(expected))

test('what works here is as ready as the workspace says', () => {
  const scan = { local: programOf() }
  const detail = 'v2.1.358 · Claude Max'
  // Compared by identity, because the step recognises a running scan by this very object. The scan
  // has answered here, but the workspace hasn't.
  expect(viewOf(tool({ status: null }), scan)).toBe(CHECKING)
  expect(shown(tool({ status: 'disconnected' }), scan)).toEqual([
    'Not connected',
    detail,
    'Connect (connect)',
  ])
  // The kind is `connect` again: a new test is what can change the workspace's status.
  expect(shown(tool({ status: 'unreachable' }), scan)).toEqual(['Unreachable', detail, 'Re-check (connect)'])
})

test('GitHub leads to the repository step, and can be asked again when it couldn’t be', () => {
  // The status stays `disconnected` throughout, yet GitHub can be ready: its view comes from the
  // repositories' sign-in alone.
  const github = tool({ toolId: 'github', setup: 'mcp', status: 'disconnected' })
  const signedIn = { connected: true, valid: true, login: 'ines-moreau', error: null } as GitHubStatus
  expect(shown(github, { github: signedIn })).toEqual(['Ready', '@ines-moreau', 'ready'])
  expect(shown(github, { github: { ...signedIn, connected: false, valid: false } })[2]).toBe(
    'Connect (repository)',
  )
  // Still connected but no longer valid. With `error` null, the fallback text is shown.
  expect(shown(github, { github: { ...signedIn, valid: false } })).toEqual([
    'Needs sign-in',
    'sign-in expired',
    'Reconnect (repository)',
  ])
  // Another tool would get "Details" and its panel for the same error.
  expect(shown(github, { error: 'Gone.' })).toEqual(['Couldn’t check', 'Gone.', 'Try again (scan)'])
})

test('a tool that can’t be set up yet is for later, unless the workspace has it', () => {
  // Without a `setup` the tool is never scanned, so the workspace's status alone decides and the
  // scan can be undefined.
  const lint = tool({ toolId: 'lint_typecheck', setup: null, status: 'disconnected' })
  // `shown` leaves `later` out, hence the look at the view itself.
  expect(viewOf(lint, undefined)).toMatchObject({ label: 'Not set up', later: true })
  // The detail is the first of `url`, `instance` and `server` that the config has; here that is
  // `instance`.
  expect(shown({ ...lint, status: 'connected', config: { instance: 'ci.example' } })).toEqual([
    'Ready',
    'ci.example',
    'ready',
  ])
})

test('nobody has to sign in for the models of the server, also while it hasn’t named them yet', () => {
  const platform = tool({ toolId: 'plovin_platform', setup: 'mcp', status: 'disconnected' })
  // For another `oauth` service this scan would give "Needs sign-in". The platform is decided
  // before the scan is looked at, as long as the workspace doesn't have it connected.
  const signedOut = mcp({ toolId: 'plovin_platform', kind: 'oauth', authorized: false })
  // No models yet means waiting, with nothing to press; an answer without `chat` would read "Not
  // set up".
  expect(shown(platform, signedOut)).toEqual(['Checking', 'asking the server for its models', null])
  expect(shown({ ...platform, models: { chat: true } }, signedOut)[0]).toBe('Ready')
})
