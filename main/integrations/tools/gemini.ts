// The adapter for Gemini CLI. It has no command for signing in: its first run asks for a Google account, so signing in is such a run.

import { explainFailure } from '../../core/process'
import { inTemporaryFolder } from '../../core/temporary-folder'
import { askVersion, binaryPath, detectBinaries } from '../programs/binaries'
import { type InstallSpec, runInstaller } from '../programs/installers'
import { runShown } from '../programs/run-shown'
import { accountRow, programRows, toolStatus } from '../programs/status'
import { latestOnNpm, newer } from '../programs/versions'
import type { Outcome, ToolAdapter, ToolContext, ToolStatus } from '../tool-adapter'
import { onDomains } from '../trusted-hosts'
import { geminiAuthStatus, readGeminiAuth } from './gemini-auth'
import { TURN_PROMPT, testTurn } from './test-turn'

const PACKAGE = '@google/gemini-cli'
/** Older versions lack options that the stages use. */
const MIN_VERSION = '0.66.0'
const SIGN_IN_MS = 15 * 60_000

const INSTALL: InstallSpec = { npm: { pkg: PACKAGE }, brew: { formula: 'gemini-cli' } }

const findVersion = askVersion(output => /^v?(\d+\.\d+\.\d+\S*)/m.exec(output)?.[1])

export const gemini: ToolAdapter = {
  toolId: 'gemini',
  cli: 'gemini',
  isTrustedAuthHost: onDomains('google.com', 'googleusercontent.com'),

  async detect(env) {
    const binaries = await detectBinaries('gemini', env, { npm: PACKAGE }, findVersion)
    const isReady = binaries.state === 'ready'
    const [latest, auth] = await Promise.all([
      isReady ? latestOnNpm(PACKAGE, env) : undefined,
      isReady ? readGeminiAuth(env) : undefined,
    ])
    return toolStatus(gemini, INSTALL, env, {
      binaries,
      auth: auth && geminiAuthStatus(auth),
      latest,
      step2: 'sign_in',
      signInModes: [{ mode: 'browser', label: 'Sign in with Google' }],
      probeLabel: 'Run test prompt',
    })
  },

  install: (method, current, context) => runInstaller(INSTALL, method, current, context),

  signIn: (_, current, context) =>
    inTemporaryFolder('gemini-signin', folder => signIn(current, context, folder)),

  async verify({ binary, auth }) {
    const version = binary?.version ?? null
    if (version && newer(MIN_VERSION, version)) {
      const message = `Gemini CLI ${version} is too old for Plovin — update it to ${MIN_VERSION} or newer.`
      return { ok: false, latencyMs: 0, message }
    }
    const program = `Gemini CLI ${version ?? ''}`.trim()
    return { ok: true, latencyMs: 0, message: `${program} · signed in with ${auth.label ?? 'an account'}` }
  },

  probe: (current, context) =>
    inTemporaryFolder('gemini-probe', folder => {
      const command =
        'gemini --prompt "" --output-format stream-json  (the prompt goes through standard input)'
      return testTurn('gemini', command, current, context, folder)
    }),

  configFor: status => ({ ...programRows(status), ...accountRow(status) }),
}

/** The question that Gemini CLI asks before it opens the browser. */
const CONSENT = /Do you want to continue\? \[Y\/n\]/i

const BROWSER_OPENED =
  'Gemini CLI opened Google’s sign-in page in your browser. Finish there; this step completes once Google confirms.'

async function signIn(current: ToolStatus, context: ToolContext, cwd: string): Promise<Outcome> {
  const { env, emit, setInput } = context
  /** Answers the question with yes. Null before the program listens, and once it is answered. */
  let agreeToSignIn: (() => void) | null = null
  const answerConsent = (text: string) => {
    if (!agreeToSignIn || !CONSENT.test(text)) return
    agreeToSignIn()
    agreeToSignIn = null
    emit({ type: 'line', stream: 'stdout', text: BROWSER_OPENED })
  }

  // Gemini CLI starts only the MCP servers that are named, and none has this name.
  const withoutServers = ['--extensions', 'none', '--allowed-mcp-server-names', 'plovin-none']
  const args = ['--prompt', TURN_PROMPT, '--output-format', 'stream-json', '--skip-trust', ...withoutServers]
  // When one of these variables is set, Gemini CLI doesn't open a browser.
  const { NO_BROWSER, CI, DEBIAN_FRONTEND, ...envWithBrowser } = env
  const command = `gemini --prompt "${TURN_PROMPT}" (sign in with Google)`
  const result = await runShown(command, binaryPath(current), args, context, {
    cwd,
    // The variable has Gemini CLI sign in with a Google account when its settings name no other way.
    env: { ...envWithBrowser, GOOGLE_GENAI_USE_GCA: 'true' },
    timeoutMs: SIGN_IN_MS,
    onStdin: (write, close) => {
      setInput(write)
      agreeToSignIn = () => {
        write('y\n')
        close()
      }
    },
    onPartial: (stream, text) => stream === 'stdout' && answerConsent(text),
    onLine: (stream, text) => stream === 'stdout' && answerConsent(text),
    onShown: (stream, text) => text.trim() && !text.startsWith('{') && emit({ type: 'line', stream, text }),
  })
  setInput(null)

  if (result.aborted) return { ok: false, message: 'Sign-in canceled.' }
  if (result.timedOut) return { ok: false, message: 'Sign-in timed out. Start it again.' }
  // When the user was signed in before, the files prove nothing: only a successful run shows that Google accepts the sign-in.
  const isSignInProven = result.code === 0 || current.auth.state !== 'signed_in'
  if (isSignInProven && geminiAuthStatus(await readGeminiAuth(env)).state === 'signed_in') {
    return { ok: true, message: 'Signed in.' }
  }
  const message = /Manual authorization is required/i.test(`${result.stderr}\n${result.stdout}`)
    ? 'Gemini CLI couldn’t open a browser here. Sign in from a desktop session, or run `gemini` in a terminal once.'
    : explainFailure(result)
  return { ok: false, message }
}
