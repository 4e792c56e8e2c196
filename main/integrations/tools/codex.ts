// The adapter for the Codex CLI. It signs in to ChatGPT in the browser or with a one-time code, and its test is a short prompt in a
// sandbox.

import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { productOf } from '../../../common/tools'
import type { Env } from '../../core/platform'
import { explainFailure, firstNonEmpty, redact, run } from '../../core/process'
import { inTemporaryFolder } from '../../core/temporary-folder'
import { askVersion, binaryPath, detectBinaries, PATIENCE_MS } from '../programs/binaries'
import { type InstallSpec, runInstaller } from '../programs/installers'
import { runShown } from '../programs/run-shown'
import { runSignIn, signInOutcome } from '../programs/sign-in'
import { accountRow, programRows, toolStatus } from '../programs/status'
import type { ProbeResult, ToolAdapter, ToolAuth, ToolContext, ToolStatus } from '../tool-adapter'
import { onDomains } from '../trusted-hosts'
import {
  answeredMessage,
  EXPECTED_ANSWER,
  interruptedMessage,
  PROMPT,
  PROMPT_MS,
  unexpectedMessage,
} from './test-prompt'

const PACKAGE = '@openai/codex'
/**
 * The extra sentence keeps the answer a matter of text; the read-only sandbox below limits
 * commands that are run all the same.
 */
const TEST_PROMPT = `${PROMPT} Do not run any commands.`

const INSTALL: InstallSpec = {
  script: { address: 'https://chatgpt.com/codex/install.sh', shell: 'sh' },
  npm: { pkg: PACKAGE },
  brew: { cask: 'codex' },
  env: { CODEX_NON_INTERACTIVE: '1' },
}

const MARKERS = { npm: PACKAGE, standalone: ['/packages/standalone/', '/.local/bin/codex'] }

/**
 * From `codex-cli 0.50.0` this takes `0.50.0`, that is, everything up to the next space.
 */
const findVersion = askVersion(output => /codex-cli\s+(\S+)/.exec(output)?.[1])

export const codex: ToolAdapter = {
  toolId: 'chatgpt',
  cli: 'codex',
  // For its usual sign-in, Codex opens the page itself.
  opensBrowserFor: mode => mode === 'device',
  isTrustedAuthHost: onDomains('openai.com', 'chatgpt.com'),

  async detect(env) {
    const binaries = await detectBinaries('codex', env, MARKERS, findVersion)
    const product = productOf('chatgpt')
    return toolStatus(codex, INSTALL, env, {
      binaries,
      auth:
        binaries.state === 'ready' ? await readAuth(binaryPath({ ...binaries, product }), env) : undefined,
      step2: 'sign_in',
      signInModes: [
        { mode: 'browser', label: 'Sign in with ChatGPT' },
        { mode: 'device', label: 'Use a one-time code instead' },
      ],
      probeLabel: 'Run test prompt',
    })
  },

  install: (method, current, context) => runInstaller(INSTALL, method, current, context),

  async signIn(mode, current, context, onPrompt) {
    const withOneTimeCode = mode === 'device'
    const args = ['login', ...(withOneTimeCode ? ['--device-auth'] : [])]
    // The anchors demand that the code stands alone: `ABCD-12345` fits, with four characters
    // before the hyphen and five after it. Only the device sign-in has to wait for a code, as its
    // page is useless without one.
    const scrape = { codePattern: /^[A-Z\d]{4,5}-[A-Z\d]{4,6}$/, requireCode: withOneTimeCode }
    const result = await runSignIn(binaryPath(current), args, context, scrape, onPrompt)
    // A busy port can only explain a failed browser sign-in, so the one-time code never gets this
    // message. When the check gives false, the outcome rests on the program's own output.
    return signInOutcome(result, output => !withOneTimeCode && portIsBusy(output) && PORT_BUSY)
  },

  probe: (current, context) => inTemporaryFolder('codex', folder => testPrompt(current, context, folder)),

  configFor: status => ({ ...programRows(status), ...accountRow(status) }),
}

const PORT_BUSY = 'The local sign-in port (1455) is busy. Close other Codex sign-ins or use a one-time code.'

/** Addresses are left out, since the sign-in page's address always has the port's number in it. */
const portIsBusy = (output: string) =>
  /address already in use|1455/i.test(output.replace(/https?:\/\/\S+/g, ''))

/**
 * The label `ChatGPT` gives "Logged in using ChatGPT", while `API key` needs its article: "Logged
 * in using an API key".
 */
const loggedIn = (label: string): ToolAuth => ({
  state: 'signed_in',
  label,
  detail: `Logged in using ${label === 'API key' ? 'an API key' : label}`,
})

/** What the words of `codex login status` mean. Newer versions print a part of the API key as well, which isn't shown. */
const AUTH_BY_WORDS: [words: RegExp, ToolAuth][] = [
  [/logged in using chatgpt/i, loggedIn('ChatGPT')],
  [/logged in using an api key|api key configured/i, loggedIn('API key')],
  [/not logged in/i, { state: 'signed_out', label: null, detail: 'Not logged in' }],
]

/**
 * Recognizes the state by the printed words, not by the exit code. Words that match no entry give
 * `unknown`, with the redacted output as the detail.
 */
async function readAuth(bin: string, env: Env): Promise<ToolAuth> {
  const { stdout, stderr } = await run(bin, ['login', 'status'], { env, timeoutMs: PATIENCE_MS })
  // Both streams are searched, so it doesn't matter on which one the status is printed. The empty
  // array makes `auth` undefined when nothing matches.
  const [, auth] = AUTH_BY_WORDS.find(([words]) => words.test(`${stderr}\n${stdout}`)) ?? []
  if (auth) return auth
  const detail = firstNonEmpty(redact(stderr), redact(stdout)) ?? null
  return { state: 'unknown', label: null, detail }
}

/**
 * Takes the answer from a file that Codex writes, and the model, tokens and session from what it
 * prints on stderr. No `onLine` is given here, unlike in Claude's test, because the output needs
 * no rewording.
 */
async function testPrompt(current: ToolStatus, context: ToolContext, cwd: string): Promise<ProbeResult> {
  // The file lies in the temporary folder given as `cwd`, so it has to be read before that folder
  // is removed.
  const answerFile = join(cwd, 'last-message.txt')
  const sandboxArgs = ['--skip-git-repo-check', '--ephemeral', '--sandbox', 'read-only', '--color', 'never']
  const args = ['exec', ...sandboxArgs, '-C', cwd, '-o', answerFile, TEST_PROMPT]
  // Shown to the user in place of the full arguments, which also carry the folder and the answer
  // file.
  const command = `codex exec --sandbox read-only "${TEST_PROMPT}"`
  const result = await runShown(command, binaryPath(current), args, context, { cwd, timeoutMs: PROMPT_MS })

  const { stdout, stderr, latencyMs: durationMs } = result
  // If the file can't be read, for example because the program failed before writing it, stdout
  // serves as the reply.
  const reply = redact((await readFile(answerFile, 'utf8').catch(() => stdout)).trim())
  // Gives the first group of the pattern, or null when stderr lacks that line, so a missing value
  // doesn't fail the test.
  const reportedValue = (words: RegExp) => words.exec(stderr)?.[1] ?? null
  const model = reportedValue(/^model: (.+)$/m)
  // The number stands on the line after the words, hence the newline in the pattern.
  const tokens = reportedValue(/^tokens used\n([\d.,]+)$/m)
  // Commas and dots are both dropped as thousands separators: `1,234` and `1.234` each become
  // 1234.
  const tokensUsed = tokens ? Number(tokens.replace(/[.,]/g, '')) : null
  // A clean exit alone isn't success; the expected answer has to be in the reply as well.
  const ok = result.code === 0 && reply.includes(EXPECTED_ANSWER)
  const outcomeMessage = () => {
    if (ok) return answeredMessage(durationMs, model, tokensUsed)
    // With exit code 0 the program worked but said something else, so the reply is quoted.
    // Otherwise the failure itself is explained.
    return result.code === 0 ? unexpectedMessage(reply) : explainFailure(result)
  }
  // An interruption takes precedence over the outcome, as in Claude's test.
  const message = interruptedMessage(result) ?? outcomeMessage()
  const sessionId = reportedValue(/^session id: (.+)$/m)
  // The cost stays null, since nothing read here states one.
  return { ok, message, reply, model, sessionId, tokensUsed, costUsd: null, durationMs }
}
