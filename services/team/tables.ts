// The tables for a workspace's connected tools, its members' presence
// and messages, its AI teammates, and what all their work has taken.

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
    /** JSON: what the tool's connection is set to, each text by its label. */
    config: string
    last_used_at: string | null
  }
  /** What was done with a tool. Connection checks are here, too: the first comes before the tool has a record. */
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
    /** What the member is working on, or was when they went offline. */
    project_id: string | null
    stage_number: number | null
    activity: string | null
    reported_at: string
    /** When the member was last at the computer. Null: that was never reported. */
    active_at: string | null
  }
  conversations: {
    id: string
    workspace_id: string
    kind: TeamConversation['kind']
    /**
     * The project's id, or the ids of both members in alphabetical order. There is only one conversation about each.
     */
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
    /** What the author's application calls the message, so that it is stored once when it is sent twice. */
    client_id: string
    text: string
    attachments: string
    created_at: string
  }
  /** Files that everybody may open who can read the conversation. */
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
    /** JSON: the place in the artifact that the comment is about. */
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
    /** This and the next two are JSON. */
    skills: string
    owns: string
    tools: string
    paused: 0 | 1
    /** The member whom the teammate turns to when it needs help. */
    paired_member_id: string | null
    created_at: string
    /** The row of a removed teammate stays: the metrics still show what it did, under its name. */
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
    /** Who gave the assignment. */
    member_id: string | null
    assigned_at: string
    /** The run that was the stage's newest when the assignment was given. */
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
    /**
     * The member's message that a teammate answers with this. Null
     * for messages of members, and for those of earlier versions.
     */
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
  /** Each time that a person had to help the agents, as with another try, an answer or a change request. */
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
  estimates: {
    project_id: string
    /** The number of the stage that has made the plan. */
    source_stage: number
    /** JSON: the hours for each stage, as people would need them without agents. */
    stages: string
    iteration: number
  }
  /** How long people have looked at a stage, all together, in the last iteration in which somebody did. */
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
