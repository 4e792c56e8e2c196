// For the tests of the rules: projects on the standard pipeline, each stage in the state that its letter says.

import type { ProjectLoop, StageStatus } from '../../../main/session/records'
import { STANDARD } from '../template-store'
import { newStage } from './change-plan'
import type { Evidence } from './gates'
import type { ProjectState, RunState, StageState } from './project-state'

/**
 * Read both ways: projectAt turns a letter into a status, and lettersOf looks up the letter for a
 * status. Each status therefore needs a letter of its own.
 */
const LETTERS: Record<string, StageStatus> = {
  '-': 'not_started',
  q: 'queued',
  r: 'running',
  v: 'needs_review',
  d: 'done',
  f: 'failed',
}

export const AT = '2030-01-07T09:00:00.000Z'

/** "dddr------": three stages done, the fourth running. Each has had the run "run_<number>". */
export function projectAt(letters: string, change: Partial<ProjectState> = {}): ProjectState {
  // A letter's position gives the stage number, so "ddr" makes a project of three stages whose
  // last one is running.
  const stages = [...letters].map((letter, index): StageState => {
    // An unknown letter counts as not started and raises no error.
    const status = LETTERS[letter] ?? 'not_started'
    const settings = STANDARD[index]
    if (!settings) throw new Error('The standard pipeline has ten stages.')
    const worked = { status, last_run_id: `run_${index + 1}`, iteration: 1 }
    // Approved by a member, so whatFollows treats the stage as passed by a person, not by its
    // gate. `completed_in` equals the project's default iteration, so completing the stage again
    // takes the branch for a repeat within the same iteration.
    const done = { approved_at: AT, approved_by: 'mbr_1', completed_in: 1 }
    return {
      ...newStage('prj_1', index + 1, settings),
      ...(status !== 'not_started' && worked),
      ...(status === 'done' && done),
    }
  })
  // `change` is spread last and wins over every default, `stages` included. The merge is shallow.
  return {
    id: 'prj_1',
    workspace_id: 'wks_1',
    name: 'Shop',
    premise: 'Sell things',
    description: null,
    repository: 'acme/shop',
    repository_url: null,
    branch: 'main',
    owner: 'Ines',
    source: 'create',
    created_at: AT,
    paused: 0,
    follow_up: null,
    iteration: 1,
    kind: change.loop ? 'loop' : 'linear',
    loop: null,
    template_id: 'tpl_1',
    template_name: 'Standard MVP',
    template_version: 1,
    pipeline_file: null,
    last_activity: AT,
    deleted_at: null,
    stages,
    ...change,
  }
}

/**
 * Returns a copy and leaves the given project as it was. A number that no stage has changes
 * nothing.
 */
export const withStage = (project: ProjectState, number: number, change: Partial<StageState>) => ({
  ...project,
  stages: project.stages.map(stage => (stage.number === number ? { ...stage, ...change } : stage)),
})

export const lettersOf = (project: ProjectState) =>
  project.stages.map(stage => Object.keys(LETTERS).find(letter => LETTERS[letter] === stage.status)).join('')

/**
 * After afterEdit on stage 2 of "dddd", this gives [3, 4], while lettersOf gives "dvdd".
 */
export const staleOf = (project: ProjectState) =>
  project.stages.filter(({ stale }) => stale).map(({ number }) => number)

/**
 * The id matches the `last_run_id` that projectAt gives the same stage. A second run of that stage
 * needs its own id in `change`.
 */
export const runOf = (stage: number, change: Partial<RunState> = {}): RunState => ({
  id: `run_${stage}`,
  serial: stage,
  workspace_id: 'wks_1',
  project_id: 'prj_1',
  stage_number: stage,
  number: 1,
  iteration: 1,
  status: 'running',
  trigger: 'user',
  triggered_by: 'mbr_1',
  teammate_id: null,
  attempt: 1,
  inputs: { params: {} },
  created_at: AT,
  started_at: AT,
  finished_at: null,
  duration_ms: null,
  pause_mode: null,
  error: null,
  cost: null,
  outputs: [],
  hold_reasons: [],
  log_lines: 0,
  drive: 0,
  drive_device: null,
  drive_member: null,
  waits_for: null,
  quiet_ms: null,
  ...change,
})

/**
 * With no requirements the validation gate stays shut, whereas a testing run that is done passes,
 * as it has no findings.
 */
export const NO_EVIDENCE: Evidence = {
  findings: [],
  failedScenarios: 0,
  requirements: 0,
  unverifiedRequirements: 0,
}

type Found = [severity: string, resolution: 'open' | 'fixed' | 'dismissed', rule?: string]

/**
 * Ids follow the order of the arguments, from finding_1 on. A finding given without a rule gets
 * null.
 */
export const findings = (...found: Found[]) => ({
  ...NO_EVIDENCE,
  findings: found.map(([severity, resolution, rule = null], index) => ({
    rule,
    id: `finding_${index + 1}`,
    severity,
    resolution,
  })),
})

/** Testing goes back to implementation, deployment to testing. */
export const LOOP: ProjectLoop = {
  reentryStage: 2,
  firstIterationStages: [3, 4],
  carryOver: 'approved_artifacts',
  trigger: 'production_approval',
  phases: [
    {
      id: 'build',
      name: 'Build',
      stages: [1, 2, 3, 4, 5, 6],
      onFailure: { action: 'pause', returnToStage: null, maxAttempts: null },
    },
    {
      id: 'test',
      name: 'Test',
      stages: [7],
      onFailure: { action: 'return', returnToStage: 6, maxAttempts: 2 },
    },
    {
      id: 'deploy',
      name: 'Deploy',
      stages: [8, 9, 10],
      onFailure: { action: 'return', returnToStage: 7, maxAttempts: 3 },
    },
  ],
}
