// What every program that the application drives on the user's machine offers: the agents, the command pack, the
// scanner, the browser for tests. The screens get these records as they are.

import type { ConnectorStatus } from '../../common/connections'
import type { ProgramId } from '../../common/tools'
import type { Env } from '../core/platform'
import type { OutputStream } from '../core/process'

export interface ToolAdapter {
  toolId: ProgramId
  /** The executable's name, as it is searched for. */
  cli: string
  detect(env: Env): Promise<ToolStatus>
  install(method: InstallMethod, current: ToolStatus, context: ToolContext): Promise<Outcome>
  /** The second step, whatever it is for this tool. */
  signIn(
    mode: string,
    current: ToolStatus,
    context: ToolContext,
    onPrompt: (url: string, code: string | null) => void,
  ): Promise<Outcome>
  /** Whether the application opens the sign-in page; without it, the program does so itself. */
  opensBrowserFor?(mode: string): boolean
  /** Whose pages are opened as sign-in pages of this tool; without it, nobody's. */
  isTrustedAuthHost?(host: string): boolean
  /** A live check without a terminal. */
  verify?(status: ToolStatus, env: Env): Promise<Verification>
  /** The test that the user watches in the terminal panel. */
  probe(current: ToolStatus, context: ToolContext): Promise<ProbeResult>
  /** What the tool's card shows, by label. */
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
  /** Why it doesn't work. */
  error: string | null
}

export interface ToolAuth {
  state: 'signed_in' | 'signed_out' | 'unknown'
  /** The kind of account, or what else the second step has led to. */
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
  /** Why it isn't available. */
  note: string | null
}

export interface ToolStatus {
  toolId: string
  cli: string
  product: string
  /** The one in use: the first on the search path that works, else the first. */
  binary: Binary | null
  others: Binary[]
  state: 'ready' | 'broken' | 'not_installed'
  auth: ToolAuth
  installers: InstallerOffer[]
  step2: Step2
  signInModes: { mode: string; label: string }[]
  update: { latest: string } | null
  /** On the button of the test. */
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
  mcp?: ConnectorStatus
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

/** What an operation that the user watches gets. */
export interface ToolContext {
  /** As the user's login shell has it. */
  env: Env
  signal: AbortSignal
  emit(step: TerminalStep): void
  /** Lets the user type into the program that runs; null when it no longer listens. */
  setInput(write: ((text: string) => void) | null): void
}

export type TerminalStep =
  | { type: 'command'; command: string }
  | { type: 'line'; stream: OutputStream; text: string }
  /** The page that the user has to open, the code to enter there, and whether the program takes one that is pasted. */
  | { type: 'prompt'; url: string; code: string | null; input: boolean }
  | { type: 'exit'; code: number | null; ok: boolean }

export type TerminalOperation = 'install' | 'sign_in' | 'probe'

export type TerminalEvent = TerminalStep & { toolId: string; op: TerminalOperation }
