// What the screens hear about tools and code hosts, beside the tools' own records.

import type { ConnectorStatus } from '../../common/connections'
import type { StartedConnection } from '../git/github'
import type { ModelChoice } from '../session'
import type { OpencodeModel } from './later-areas'
import type { IntegrationRecord } from './records'
import type { ToolStatus } from './tool-adapter'

/** A test that failed is an answer too. */
export interface ConnectionTestResult {
  ok: boolean
  message: string
  latencyMs: number
  /** How the program stands, where the tool is one. */
  local: ToolStatus | null
  /** How the service, the desktop application or the MCP server stands. */
  mcp: ConnectorStatus | null
  /** As it stands after the test; null when the workspace has none. */
  integration: IntegrationRecord | null
  /** Why the workspace doesn't know of this test, or only in part. */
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
