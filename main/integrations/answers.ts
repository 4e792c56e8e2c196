// The forms of answers that the screens get about tools and code hosts. The tools' records themselves are in records.ts.

import type { ConnectorStatus } from '../../common/connections'
import type { StartedConnection } from '../git/github'
import type { ModelChoice } from '../session'
import type { OpencodeModel } from './later-areas'
import type { IntegrationRecord } from './records'
import type { ToolStatus } from './tool-adapter'

/** The outcome of a connection test. One that failed is an answer as well, with `ok` false. */
export interface ConnectionTestResult {
  ok: boolean
  message: string
  latencyMs: number
  /** The state of the program on this computer. Null for tools that are services. */
  local: ToolStatus | null
  /** The state of the service, the desktop application or the MCP server. Null for tools that have none. */
  mcp: ConnectorStatus | null
  /** The workspace's record of the tool after the test. Null when it has none. */
  integration: IntegrationRecord | null
  /** Why the workspace couldn't be told all of this test. Null when it was. */
  mirrorError: string | null
}

export interface PlovinModels extends ModelChoice {
  opencode: OpencodeModel
}

export interface CodeHostState {
  id: 'github' | 'gitlab' | 'bitbucket'
  label: string
  supported: boolean
  status: 'connected' | 'not_connected'
}

export type StartedCodeHostConnection = StartedConnection
