// Claude Code: signs in to a Claude account from a terminal, and answers a test prompt without any tools.

import type { Env } from '../../core/platform'
import { explainFailure, firstLine, firstNonEmpty, run } from '../../core/process'
import { askVersion, binaryPath, detectBinaries } from '../programs/binaries'
import { type InstallSpec, runInstaller } from '../programs/installers'
import { objectIn } from '../programs/output'
import { inProbeFolder } from '../programs/probe-folder'
import { runSignIn, signInOutcome } from '../programs/sign-in'
import { accountRow, programRows, toolStatus } from '../programs/status'
import type { ProbeResult, ToolAdapter, ToolAuth, ToolContext, ToolStatus } from '../tool-adapter'
import { isTrustedAuthUrl, onDomains } from '../trusted-hosts'
import { cleanEnv } from './claude-env'
import { answered, interrupted, PROMPT, PROMPT_MS, TOKEN, unexpected } from './test-prompt'

const SITE = 'claude.ai'
const PACKAGE = '@anthropic-ai/claude-code'
const STATUS_MS = 15_000

const INSTALL: InstallSpec = {
  script: { address: `https://${SITE}/install.sh`, shell: 'bash', windows: `https://${SITE}/install.ps1` },
  npm: { pkg: PACKAGE },
  brew: { cask: 'claude-code' },
}

const MARKERS = { npm: PACKAGE, standalone: ['/.local/share/claude/versions/', '/.local/bin/claude.exe'] }

const findVersion = askVersion(output => /^(\d+\.\d+\.\d+\S*)\s+\(Claude Code\)/m.exec(output)?.[1])

export const claudeCode: ToolAdapter = {
  toolId: 'claude_code',
  cli: 'claude',
  product: 'Claude Code',
  connectionType: 'terminal',
  isTrustedAuthHost: onDomains(SITE, 'claude.com', 'anthropic.com'),

  async detect(given) {
    const env = cleanEnv(given)
    const found = await detectBinaries('claude', env, MARKERS, findVersion)
    return toolStatus(claudeCode, INSTALL, env, {
      found,
      auth:
        found.state === 'ready' ? await readAuth(binaryPath({ ...claudeCode, ...found }), env) : undefined,
      step2: 'sign_in',
      signInModes: [
        { mode: 'browser', label: 'Sign in with Claude' },
        { mode: 'console', label: 'Use an Anthropic Console account instead' },
      ],
      probeLabel: 'Run test prompt',
    })
  },

  install: (method, current, context) => runInstaller(INSTALL, method, current, cleaned(context)),

  async signIn(mode, current, context, onPrompt) {
    const args = ['auth', 'login', ...(mode === 'console' ? ['--console'] : [])]
    const acceptUrl = (url: string) => isTrustedAuthUrl(claudeCode, url)
    const scrape = { acceptUrl, acceptsInput: true }
    return signInOutcome(await runSignIn(binaryPath(current), args, cleaned(context), scrape, onPrompt))
  },

  probe: (current, context) =>
    inProbeFolder('claude', folder => testPrompt(current, cleaned(context), folder)),

  configFor: status => ({ ...programRows(status), ...accountRow(status) }),
}

const cleaned = (context: ToolContext): ToolContext => ({ ...context, env: cleanEnv(context.env) })

// ── Account ──────────────────────────────────────────────────────────────────────────────────────────────────────

interface AuthReport {
  loggedIn?: unknown
  authMethod?: unknown
  apiProvider?: unknown
  subscriptionType?: unknown
}

async function readAuth(bin: string, env: Env): Promise<ToolAuth> {
  const { stdout, stderr } = await run(bin, ['auth', 'status', '--json'], { env, timeoutMs: STATUS_MS })
  const report = objectIn(stdout) as AuthReport | null
  if (!report) {
    const detail = firstNonEmpty(stderr, stdout) ?? 'No sign-in status (update Claude Code).'
    return { state: 'unknown', label: null, detail }
  }
  if (report.loggedIn !== true) return { state: 'signed_out', label: null, detail: 'Not logged in' }
  const label = authLabel(report)
  return { state: 'signed_in', label, detail: `Logged in with ${label}` }
}

const PROVIDERS: Record<string, string> = {
  bedrock: 'Amazon Bedrock',
  vertex: 'Google Vertex AI',
  foundry: 'Microsoft Foundry',
}

export function authLabel({ authMethod, apiProvider, subscriptionType }: AuthReport): string {
  const provider = text(apiProvider) || 'firstParty'
  if (provider !== 'firstParty') return PROVIDERS[provider] ?? capital(provider)
  const method = text(authMethod)
  if (method === SITE && text(subscriptionType)) return `Claude ${capital(text(subscriptionType))}`
  if (!method || method === SITE) return 'Claude account'
  if (/console/i.test(method)) return 'Anthropic Console'
  return /api.?key/i.test(method) ? 'API key' : capital(method)
}

const text = (value: unknown) => (typeof value === 'string' ? value : '')
const capital = (word: string) => word.charAt(0).toUpperCase() + word.slice(1)

// ── Test prompt ──────────────────────────────────────────────────────────────────────────────────────────────────

interface StreamEvent {
  type?: string
  subtype?: string
  session_id?: string
  model?: string
  claude_code_version?: string
  message?: { model?: string; content?: { type?: string; text?: string; name?: string }[] }
  result?: string
  is_error?: boolean
  duration_ms?: number
  total_cost_usd?: number
  usage?: Record<string, unknown>
}

async function testPrompt(
  current: ToolStatus,
  { env, signal, emit }: ToolContext,
  cwd: string,
): Promise<ProbeResult> {
  let sessionId: string | null = null
  let model: string | null = null
  let last: StreamEvent | null = null

  const show = (stream: 'stdout' | 'stderr', line: string) => {
    const event = stream === 'stdout' ? (objectIn(line) as StreamEvent | null) : null
    if (event?.type === 'system' && event.subtype === 'init') sessionId = event.session_id ?? null
    if (event?.type === 'assistant') model = event.message?.model ?? model
    if (event?.type === 'result') last = event
    const shown = event ? describe(event) : line
    if (shown.trim()) emit({ type: 'line', stream, text: shown })
  }

  emit({ type: 'command', command: `claude -p --output-format stream-json --tools "" "${PROMPT}"` })
  const started = performance.now()
  const plain = ['--no-session-persistence', '--tools', '', '--strict-mcp-config']
  const args = ['-p', '--output-format', 'stream-json', '--verbose', ...plain, PROMPT]
  const result = await run(binaryPath(current), args, {
    cwd,
    env,
    signal,
    timeoutMs: PROMPT_MS,
    onLine: show,
  })
  const durationMs = Math.round(performance.now() - started)
  emit({ type: 'exit', code: result.code, ok: result.code === 0 })

  const final = last as StreamEvent | null
  const reply = text(final?.result).trim()
  const tokensUsed = final && tokensIn(final)
  const ok = result.code === 0 && final?.is_error === false && reply.includes(TOKEN)
  const message =
    interrupted(result) ??
    (ok
      ? answered(durationMs, model, tokensUsed)
      : final?.is_error
        ? firstLine(reply) || 'Claude Code reported an error.'
        : result.code === 0
          ? unexpected(reply)
          : explainFailure(result.spawnError ?? `${result.stderr}\n${result.stdout}`))
  const costUsd = final?.total_cost_usd ?? null
  return { ok, message, reply, model, sessionId, tokensUsed, costUsd, durationMs }
}

const TOKENS = [
  'input_tokens',
  'cache_creation_input_tokens',
  'cache_read_input_tokens',
  'output_tokens',
] as const

const tokensIn = ({ usage }: StreamEvent): number =>
  TOKENS.reduce((sum, kind) => sum + (Number(usage?.[kind]) || 0), 0)

/** One line for the terminal panel; empty for what tells the user nothing. */
function describe(event: StreamEvent): string {
  if (event.type === 'system' && event.subtype === 'init') {
    const id = event.session_id?.slice(0, 8) || '—'
    return `session ${id} · ${event.model || 'model ?'} · Claude Code ${event.claude_code_version ?? ''}`.trim()
  }
  if (event.type === 'assistant') {
    const parts = (event.message?.content ?? []).map(part =>
      part.type === 'text' ? part.text : part.type === 'tool_use' ? `[tool ${part.name}]` : '',
    )
    const said = parts.filter(Boolean).join(' ')
    return said && `assistant: ${said}`
  }
  if (event.type !== 'result') return ''
  const cost = event.total_cost_usd
  const price = cost === undefined ? '' : ` · ≈ $${cost.toFixed(4)} API-equivalent`
  return `result: ${event.subtype ?? '—'} · ${event.duration_ms ?? '—'} ms${price}`
}
