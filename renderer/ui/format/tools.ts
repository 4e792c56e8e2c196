/** What the pipeline says of the tools that a stage calls. */
import { toolName } from '../../../common/tools'
import type { IntegrationStatus } from '../../../main/integrations/records'

/** The tools that write code. Of those that a stage has, only the one that does its work is shown. */
export const CODING_AGENTS: readonly string[] = ['claude_code', 'opencode', 'gemini']

export { toolName }
export const toolsLabel = (ids: readonly string[]) => ids.map(toolName).join(' + ')

/** Whether stages can work with a tool that has this status. */
export const usable = (status: IntegrationStatus | null | undefined) =>
  status === 'connected' || status === 'token_expiring'

const CHIP = { connected: 'connected', token_expiring: 'warning', unreachable: 'error' } as const

export const chipStatus = (status: IntegrationStatus | null | undefined) =>
  (status && CHIP[status as keyof typeof CHIP]) || 'off'

/** Why a stage can't start yet, and what the user can do about the tool that it needs. */
export const heldReason = ({ toolId, status }: { toolId: string; status: IntegrationStatus }) =>
  status === 'unreachable'
    ? `${toolName(toolId)} is unreachable: test its connection in Integrations, then start the stage.`
    : `${toolName(toolId)}’s token is expiring: renew it in Integrations, then start the stage.`
