// The tools that the workspace has connected, who is there, and what people tell each other.

import type { Generated } from 'kysely'
import type { ConnectionType, IntegrationCall, IntegrationStatus } from '../../main/integrations/records'
import type { PresenceStatus, TeamConversation } from '../../main/team/records'

export interface TeamTables {
  integrations: {
    workspace_id: string
    tool_id: string
    status: IntegrationStatus
    connection_type: ConnectionType
    token_expiry: string | null
    /** JSON: label to text. */
    config: string
    last_used_at: string | null
  }
  /** What was done with a tool, connection checks included: they may come before the tool has a record. */
  integration_calls: {
    serial: Generated<number>
    workspace_id: string
    tool_id: string
    operation: IntegrationCall['operation']
    ok: 0 | 1
    latency_ms: number | null
    message: string | null
    at: string
  }
  presence: {
    member_id: string
    status: PresenceStatus
    /** Project, stage and activity outlast the member's going offline. */
    project_id: string | null
    stage_number: number | null
    activity: string | null
    reported_at: string
    active_at: string | null
  }
  conversations: {
    id: string
    workspace_id: string
    kind: TeamConversation['kind']
    /** The project, or both members in the order of their ids: what there is one conversation about. */
    about: string
    project_id: string | null
    /** Serial of the newest message. */
    last_message: number | null
    updated_at: string
  }
  /** How far members have read. Only those with a row here take part in a direct conversation. */
  conversation_members: {
    conversation_id: string
    member_id: string
    name: string
    read_up_to: number
  }
  messages: {
    serial: Generated<number>
    id: string
    conversation_id: string
    author_id: string
    author_name: string
    /** Whatever its author calls it: a message sent again is stored once. */
    client_id: string
    text: string
    attachments: string
    created_at: string
  }
  /** Opens a file to those who can read the conversation. */
  conversation_files: { conversation_id: string; content_id: string }
}
