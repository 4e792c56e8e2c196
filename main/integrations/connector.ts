// What every service that the application connects to offers: hosted MCP servers, desktop applications with one, and
// the services that users bring along, whose connectors come later and register themselves here.

import type { ConnectorStatus } from '../../common/connections'
import { type ProgramId, productOf, type ServiceId } from '../../common/tools'
import type { Result } from '../core/result'
import type { Outcome, ToolContext } from './tool-adapter'

/**
 * None of these operations throws what the user could have caused: problems are the status's `error`, or a message that
 * is a whole sentence.
 */
export interface Connector {
  status(): Promise<ConnectorStatus>
  test(): Promise<ConnectorTest>
  /** What the tool's card shows, by label. */
  configFor(status: ConnectorStatus): Record<string, string>
  /** Checks what a page sent, stores it, and leaves everything as it was when it can't be used. */
  configure?(input: unknown, signal: AbortSignal): Promise<Result<ConnectorStatus>>
  /** Asks the user for access; `prompt` tells which page they have to open, and the code to enter there. */
  authorize?(signal: AbortSignal, prompt: (url: string, code: string | null) => void): Promise<Outcome>
  /** Shown as the command that asks for access. */
  authorizeCommand?: string
  /** Replaces the stored token by a new one. */
  rotate?(): Promise<Outcome>
  /** Removes everything that is kept on this machine. Answers in a sentence what is left elsewhere against the user's wish. */
  forget?(): void | Promise<void> | Promise<string | null>
  /** Opens the desktop application behind the tool, without waiting until it answers. */
  openApp?(): Promise<Outcome>
  installServer?(context: ToolContext): Promise<Outcome>
}

export interface ConnectorTest extends Outcome {
  latencyMs: number
  /** Only this computer or this user's own access lacks something. Everybody else can go on with the tool. */
  onlyHere?: boolean
  status: ConnectorStatus
  tokenExpiry?: string | null
}

/** Before anything of a tool is known. */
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
