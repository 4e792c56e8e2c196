// The tools that the workspace has connected, who is there, what people tell each other, its AI
// teammates, and what all their work has taken.

import type { Generated } from 'kysely'
import type { WaitsFor } from '../../common/waits-for'
import type { ConnectionType, IntegrationCall, IntegrationStatus } from '../../main/integrations/records'
import type { AgentTurnRecord, InterventionKind, ReportFormat, ReportKind } from '../../main/pipeline/records'
import type {
  AssignmentStatus,
  PresenceStatus,
  TalkThreadMessage,
  TeamConversation,
} from '../../main/team/records'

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
    /** Counts the conversation's messages from 1, so that nobody has to count them. */
    number: number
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
  comments: {
    serial: Generated<number>
    id: string
    artifact_id: string
    author_id: string
    author_name: string
    parent_id: string | null
    version: number | null
    text: string
    /** JSON */
    anchor: string | null
    resolved: 0 | 1
    sent_as_change_request: 0 | 1
    run_id: string | null
    created_at: string
  }
  teammates: {
    serial: Generated<number>
    id: string
    workspace_id: string
    preset: string
    name: string
    role_title: string
    prompt: string
    /** JSON, like `owns` and `tools`. */
    skills: string
    owns: string
    tools: string
    paused: 0 | 1
    /** The member whom it turns to. */
    paired_member_id: string | null
    created_at: string
    /** The teammate's turns go on counting in the metrics, under its name. */
    removed_at: string | null
  }
  assignments: {
    serial: Generated<number>
    id: string
    teammate_id: string
    project_id: string
    stage_number: number
    title: string
    status: AssignmentStatus
    waiting_reason: string | null
    waits_for: WaitsFor | null
    run_id: string | null
    last_nudged_at: string | null
    /** Who gave it. Null on old ones. */
    member_id: string | null
    assigned_at: string
    /** The stage's newest run at that time. */
    after_run_id: string | null
    waiting_since: string | null
    done_at: string | null
  }
  talk_messages: {
    serial: Generated<number>
    id: string
    teammate_id: string
    author: TalkThreadMessage['author']
    author_id: string
    text: string
    /** For a teammate's words: the message that they answer. Null on old ones. */
    answers: string | null
    created_at: string
  }
  agent_turns: {
    serial: Generated<number>
    run_id: string
    project_id: string
    stage_number: number
    agent: string
    model: string | null
    task_id: string | null
    finished_at: string
    duration_ms: number
    status: AgentTurnRecord['status']
    error: string | null
    tokens: number
    cost_usd: number | null
  }
  interventions: {
    serial: Generated<number>
    project_id: string
    stage_number: number
    run_id: string | null
    kind: InterventionKind
    note: string | null
    at: string
  }
  /** What the newest build plan expects every stage to take in its iteration. */
  estimates: { project_id: string; source_stage: number; stages: string; iteration: number }
  /** How long people had a stage before them, all together, in the last iteration in which they had. */
  stage_activity: { project_id: string; stage_number: number; active_seconds: number; iteration: number }
  reports: {
    serial: Generated<number>
    id: string
    project_id: string
    kind: ReportKind
    format: ReportFormat
    title: string
    from_at: string
    to_at: string
    file_name: string
    content: string
    created_at: string
  }
}
