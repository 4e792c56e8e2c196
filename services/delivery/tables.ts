// What testing and validation found in a run, and how a project's versions got onto its servers. Columns with
// lists and records in them hold JSON. `serial` counts up, and tells in which order the rows were made.

import type { Generated } from 'kysely'
import type { Deployment, EnvironmentRecord } from '../../main/deploy/records'
import type { RunCheck } from '../../main/session/records'
import type { Resolution, ScenarioRecord, Severity } from '../../main/stages/common/records'

export interface DeliveryTables {
  checks: {
    serial: Generated<number>
    id: string
    run_id: string
    tool_id: string
    name: string
    status: RunCheck['status']
    summary: string | null
    duration_ms: number | null
    canceled: 0 | 1
  }
  findings: {
    serial: Generated<number>
    id: string
    check_id: string
    severity: Severity
    title: string
    file: string | null
    line: number | null
    rule: string | null
    snippet: string | null
    fix_hint: string | null
    resolution: Resolution
    resolution_reason: string | null
    /** The member who has resolved it. Null when the application did, or when it is open. */
    resolved_by: string | null
    resolved_at: string | null
    /** 1: no person has dismissed it, but a newer run has taken the place of the one that found it. */
    superseded: 0 | 1
  }
  scenarios: {
    serial: Generated<number>
    id: string
    run_id: string
    key: string
    feature: string
    name: string
    status: ScenarioRecord['status']
    passed_on_retry: 0 | 1
    duration_ms: number | null
    error: string | null
  }
  requirement_checks: {
    serial: Generated<number>
    id: string
    run_id: string
    requirement_id: string
    requirement_text: string
    verified: 0 | 1
    evidence: string
    note: string | null
  }
  deployments: {
    serial: Generated<number>
    id: string
    project_id: string
    environment: Deployment['environment']
    route: Deployment['route']
    image_tag: string | null
    commit_sha: string | null
    source: string | null
    steps: string
    result: Deployment['result']
    run_ids: string
    rollback_target: string | null
    triggered_by: string | null
    options: string | null
    /** The number that the release notes give this release, as "1.4". Null: they give none. */
    called: string | null
    /** The features that are live with this version: see `builtFeatures`. Null: nobody has noted them. */
    live_features: string | null
    created_at: string
    finished_at: string | null
  }
  /** Where a project runs. Which version is live there follows from the deployments. */
  environments: {
    project_id: string
    environment: Deployment['environment']
    url: string | null
    host: string | null
    container: string | null
    proxy: string | null
    dns: string | null
    health: EnvironmentRecord['health']
  }
  release_notes: { project_id: string; version: string | null; body: string; updated_at: string }
}
