// An adapter is the code that finds, installs and tests one program on the user's computer, as a coding agent or Semgrep. This is
// what each of them offers. The screens get these records as they are.

import type { ConnectorStatus } from '../../common/connections'
import type { ProgramId } from '../../common/tools'
import type { Env } from '../core/platform'
import type { OutputStream } from '../core/process'

export interface ToolAdapter {
  toolId: ProgramId
  /** The name of the executable file. */
  cli: string
  detect(env: Env): Promise<ToolStatus>
  install(method: InstallMethod, current: ToolStatus, context: ToolContext): Promise<Outcome>
  /** Does the step that follows on the installation. For most tools that is a sign-in, for others see `Step2`. */
  signIn(
    mode: string,
    current: ToolStatus,
    context: ToolContext,
    onPrompt: (url: string, code: string | null) => void,
  ): Promise<Outcome>
  /** Whether this application has to open the sign-in page. Otherwise the program does so itself. */
  opensBrowserFor?(mode: string): boolean
  /** Whether a page of that host may be opened as the tool's sign-in page. Without it, none is. */
  isTrustedAuthHost?(host: string): boolean
  /** Tests in the background whether the program really works. */
  verify?(status: ToolStatus, env: Env): Promise<Verification>
  /** Tests the program while the user watches in the terminal panel. */
  probe(current: ToolStatus, context: ToolContext): Promise<ProbeResult>
  /** The rows of the tool's card, by their labels. */
  configFor(status: ToolStatus): Record<string, string> | Promise<Record<string, string>>
}

export type InstallMethod = 'script' | 'uv' | 'pipx' | 'npm' | 'brew'

/** What comes after the installation: a sign-in, the commands for the agents, a browser, an optional account … */
export type Step2 = 'sign_in' | 'agents' | 'browser' | 'account' | 'provider'

export type BinarySource = 'standalone' | 'uv' | 'pipx' | 'npm' | 'brew' | 'other'

export interface Binary {
  /** The home folder is written as "~". */
  path: string
  version: string | null
  source: BinarySource
  ok: boolean
  /** Why this copy doesn't work. Null when it does. */
  error: string | null
}

export interface ToolAuth {
  state: 'signed_in' | 'signed_out' | 'unknown'
  /** The kind of account, or what else the step after the installation has led to. */
  label: string | null
  detail: string | null
}

export interface InstallerOffer {
  method: InstallMethod
  label: string
  /** The command line, for the user to read. */
  command: string
  available: boolean
  recommended: boolean
  /** Why the method isn't available. Null when it is. */
  note: string | null
}

export interface ToolStatus {
  toolId: string
  cli: string
  product: string
  /** The copy in use: the first on the search path that works, or else the first. */
  binary: Binary | null
  others: Binary[]
  state: 'ready' | 'broken' | 'not_installed'
  auth: ToolAuth
  installers: InstallerOffer[]
  step2: Step2
  signInModes: { mode: string; label: string }[]
  update: { latest: string } | null
  /** The label of the button that runs the test. */
  probeLabel: string
  checkedAt: string
}

export interface Outcome {
  ok: boolean
  /** A whole sentence. */
  message: string
}

export interface Verification extends Outcome {
  latencyMs: number
  /** How the program's own MCP server is, if it has one. */
  mcp?: ConnectorStatus
  /** More rows for the tool's card. Where `configFor` has one with the same label, this one counts. */
  config?: Record<string, string>
}

export interface ProbeResult extends Outcome {
  reply: string
  model: string | null
  sessionId: string | null
  tokensUsed: number | null
  costUsd: number | null
  durationMs: number
}

/** What an operation gets that the user watches in the terminal panel. */
export interface ToolContext {
  /** The environment of the user's login shell. */
  env: Env
  signal: AbortSignal
  emit(step: TerminalStep): void
  /** Lets the user type into the running program. Null when it no longer listens. */
  setInput(write: ((text: string) => void) | null): void
}

export type TerminalStep =
  | { type: 'command'; command: string }
  | { type: 'line'; stream: OutputStream; text: string }
  /** The page that the user has to open, the code to enter there, and in `input` whether they may paste a code into the program. */
  | { type: 'prompt'; url: string; code: string | null; input: boolean }
  | { type: 'exit'; code: number | null; ok: boolean }

export type TerminalOperation = 'install' | 'sign_in' | 'probe'

export type TerminalEvent = TerminalStep & { toolId: string; op: TerminalOperation }
