// A connector is the code that reaches one service: a hosted MCP server, a desktop application, or a server that the user runs.
// This is what each of them offers, and where they register. Programs on this computer have a ToolAdapter in its place.

import type { ConnectorStatus } from '../../common/connections'
import { type ProgramId, productOf, type ServiceId } from '../../common/tools'
import type { Result } from '../core/result'
import type { Outcome, ToolContext } from './tool-adapter'

/**
 * These operations never throw for something that the user can mend. Such problems stand in the status's `error`, or in a message
 * that is a whole sentence.
 */
export interface Connector {
  status(): Promise<ConnectorStatus>
  test(): Promise<ConnectorTest>
  /** The rows of the tool's card, by their labels. */
  configFor(status: ConnectorStatus): Record<string, string>
  /** Checks and stores what the user has entered. When it can't be used, the settings stay as they were. */
  configure?(input: unknown, signal: AbortSignal): Promise<Result<ConnectorStatus>>
  /** Asks the user for access; `prompt` tells which page they have to open, and the code to enter there. */
  authorize?(signal: AbortSignal, prompt: (url: string, code: string | null) => void): Promise<Outcome>
  /** The line that the terminal panel shows while the user is asked for access. */
  authorizeCommand?: string
  /** Replaces the stored token by a new one. */
  rotate?(): Promise<Outcome>
  /** Removes everything that is kept on this machine. Answers a sentence when the user has to remove something elsewhere as well. */
  forget?(): void | Promise<void> | Promise<string | null>
  /** Opens the desktop application behind the tool, without waiting until it answers. */
  openApp?(): Promise<Outcome>
  installServer?(context: ToolContext): Promise<Outcome>
}

export interface ConnectorTest extends Outcome {
  latencyMs: number
  /** True when only this computer or this user's own access lacks something, so that colleagues can go on with the tool. */
  onlyHere?: boolean
  status: ConnectorStatus
  tokenExpiry?: string | null
}

/** The status of a tool of which nothing is known yet, except what `about` says. */
export const blankStatus = (
  about: Pick<ConnectorStatus, 'kind' | 'transport'> &
    Partial<ConnectorStatus> & { toolId: ProgramId | ServiceId },
): ConnectorStatus => ({
  product: productOf(about.toolId),
  serverUrl: '',
  authorized: false,
  app: null,
  server: null,
  tools: [],
  error: null,
  checkedAt: new Date().toISOString(),
  ...about,
})

const registered = new Map<string, Connector>()

export const registerConnector = (toolId: string, connector: Connector): void =>
  void registered.set(toolId, connector)

export const connectorFor = (toolId: string): Connector | undefined => registered.get(toolId)
