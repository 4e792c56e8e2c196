// The adapter for Claude Code. It signs in to a Claude account, and its test is a short prompt without any tools.

import { objectIn } from '../../../common/json'
import { capitalized } from '../../../common/texts'
import { productOf } from '../../../common/tools'
import type { Env } from '../../core/platform'
import { firstNonEmpty, redact, run } from '../../core/process'
import { inTemporaryFolder } from '../../core/temporary-folder'
import { askVersion, binaryPath, detectBinaries, PATIENCE_MS } from '../programs/binaries'
import { type InstallSpec, runInstaller } from '../programs/installers'
import { runSignIn, signInOutcome } from '../programs/sign-in'
import { accountRow, programRows, toolStatus } from '../programs/status'
import type { ToolAdapter, ToolAuth, ToolContext } from '../tool-adapter'
import { isTrustedAuthUrl, onDomains } from '../trusted-hosts'
import { cleanEnv } from './claude-env'
import { testClaude } from './claude-test'

/**
 * Used for the installer's addresses and the trusted hosts, and also compared with the
 * `authMethod` that the program reports. A change here touches all three.
 */
const SITE = 'claude.ai'
const PACKAGE = '@anthropic-ai/claude-code'

const INSTALL: InstallSpec = {
  script: { address: `https://${SITE}/install.sh`, shell: 'bash', windows: `https://${SITE}/install.ps1` },
  npm: { pkg: PACKAGE },
  brew: { cask: 'claude-code' },
}

const MARKERS = { npm: PACKAGE, standalone: ['/.local/share/claude/versions/', '/.local/bin/claude.exe'] }

/**
 * From `2.1.0 (Claude Code)` this takes `2.1.0`, and `\S*` keeps a suffix such as `-beta.1`. With
 * the `m` flag, other lines may come before it.
 */
const findVersion = askVersion(output => /^(\d+\.\d+\.\d+\S*)\s+\(Claude Code\)/m.exec(output)?.[1])

export const claudeCode: ToolAdapter = {
  toolId: 'claude_code',
  cli: 'claude',
  isTrustedAuthHost: onDomains(SITE, 'claude.com', 'anthropic.com'),

  async detect(shellEnv) {
    // The same cleaned environment serves the search, the account and the status, so all three see
    // the same variables.
    const env = cleanEnv(shellEnv)
    const binaries = await detectBinaries('claude', env, MARKERS, findVersion)
    const product = productOf('claude_code')
    return toolStatus(claudeCode, INSTALL, env, {
      binaries,
      auth:
        binaries.state === 'ready' ? await readAuth(binaryPath({ ...binaries, product }), env) : undefined,
      // What comes after the installation.
      step2: 'sign_in',
      signInModes: [
        { mode: 'browser', label: 'Sign in with Claude' },
        { mode: 'console', label: 'Use an Anthropic Console account instead' },
      ],
      probeLabel: 'Run test prompt',
    })
  },

  install: (method, current, context) => runInstaller(INSTALL, method, current, withCleanEnv(context)),

  async signIn(mode, current, context, onPrompt) {
    const args = ['auth', 'login', ...(mode === 'console' ? ['--console'] : [])]
    // Only an address on a trusted host is accepted as the sign-in page; others in the output are
    // passed over.
    const acceptUrl = (url: string) => isTrustedAuthUrl(claudeCode, url)
    // The page may show a code that the user has to type back, so the program's input must stay
    // open to them.
    const scrape = { acceptUrl, acceptsInput: true }
    return signInOutcome(await runSignIn(binaryPath(current), args, withCleanEnv(context), scrape, onPrompt))
  },

  probe: (current, context) =>
    inTemporaryFolder('claude', folder => testClaude(current, withCleanEnv(context), folder)),

  configFor: status => ({ ...programRows(status), ...accountRow(status) }),
}

/** Leaves out the variables of the Claude Code session that this application may have been started by. */
const withCleanEnv = (context: ToolContext): ToolContext => ({ ...context, env: cleanEnv(context.env) })

// ── Account ──────────────────────────────────────────────────────────────────────────────────────────────────────

/** What `claude auth status` prints. */
interface AuthReport {
  /**
   * The fields are `unknown` because the JSON is only cast, not checked. Each use has to test the
   * type itself.
   */
  loggedIn?: unknown
  authMethod?: unknown
  apiProvider?: unknown
  subscriptionType?: unknown
}

/**
 * Yields `unknown` when the output holds no JSON object, `signed_out` when the report doesn't
 * confirm a login, and otherwise `signed_in`. The exit code isn't consulted.
 */
async function readAuth(bin: string, env: Env): Promise<ToolAuth> {
  const { stdout, stderr } = await run(bin, ['auth', 'status', '--json'], { env, timeoutMs: PATIENCE_MS })
  const report = objectIn(stdout) as AuthReport | null
  if (!report) {
    // Both outputs are redacted before one of them becomes visible as the detail; stderr goes
    // first.
    const detail = firstNonEmpty(redact(stderr), redact(stdout)) ?? 'No sign-in status (update Claude Code).'
    return { state: 'unknown', label: null, detail }
  }
  // Only a real `true` counts. A missing field or the text "true" means signed out.
  if (report.loggedIn !== true) return { state: 'signed_out', label: null, detail: 'Not logged in' }
  const label = authLabel(report)
  return { state: 'signed_in', label, detail: `Logged in with ${label}` }
}

const PROVIDERS: Record<string, string> = {
  bedrock: 'Amazon Bedrock',
  vertex: 'Google Vertex AI',
  foundry: 'Microsoft Foundry',
}

/** The kind of account in words: "Claude Max", "API key", "Amazon Bedrock". */
export function authLabel({ authMethod, apiProvider, subscriptionType }: AuthReport): string {
  // A missing, empty or non-text provider is treated as `firstParty`, so the sign-in method
  // decides.
  const provider = text(apiProvider) || 'firstParty'
  // A provider missing from the table is shown under its own capitalized name.
  if (provider !== 'firstParty') return PROVIDERS[provider] ?? capitalized(provider)
  const method = text(authMethod)
  // `claude.ai` with the subscription `max` gives "Claude Max"; without a subscription the next
  // line gives "Claude account".
  if (method === SITE && text(subscriptionType)) return `Claude ${capitalized(text(subscriptionType))}`
  if (!method || method === SITE) return 'Claude account'
  if (/console/i.test(method)) return 'Anthropic Console'
  if (/token/i.test(method)) return 'Access token'
  // The dot stands for one optional character, so `api_key`, `api-key` and `apiKey` all match.
  return /api.?key/i.test(method) ? 'API key' : capitalized(method)
}

const text = (value: unknown) => (typeof value === 'string' ? value : '')
