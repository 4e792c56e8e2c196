// What lets a stage pass: a person's approval, or a gate that opens by itself.

import { isAgentFixable } from '../../../common/finding-rules'
import { pad2 } from '../../../common/texts'
import type { StageKind } from '../../../main/session/records'
import type { ProjectState, RuleRefusal, RunState, StageState } from './project-state'

/** What later stages have found out about the product in one run. */
export interface Evidence {
  findings: {
    id: string
    severity: string
    resolution: 'open' | 'fixed' | 'dismissed'
    rule: string | null
    /** Somebody has given up its fix in this iteration. */
    isSkipped?: boolean
  }[]
  failedScenarios: number
  requirements: number
  unverifiedRequirements: number
}

/**
 * The findings that agents can still fix. They can't fix what a computer lacks, and
 * needn't fix what people have skipped.
 */
export const mendable = <Finding extends Evidence['findings'][number]>(findings: readonly Finding[]) =>
  findings.filter(
    ({ resolution, rule, isSkipped }) => resolution === 'open' && isAgentFixable(rule) && !isSkipped,
  )

export const hasMended = (findings: readonly Pick<Evidence['findings'][number], 'resolution'>[]): boolean =>
  findings.some(({ resolution }) => resolution === 'fixed')

type Gate = (run: RunState, evidence: Evidence) => boolean

/** A computer that ends a run says with it why a person has to look at the result, as at a screen on which nothing is drawn. */
const withoutHoldReasons: Gate = run => run.hold_reasons.length === 0
const whenDone: Gate = run => run.status === 'done'

/** What has to be true for a gate to open by itself, by the kind of its stage. */
const AUTOMATIC_GATES: Record<StageKind, Gate> = {
  premise: withoutHoldReasons,
  features: withoutHoldReasons,
  visual_identity: withoutHoldReasons,
  screen_flow: withoutHoldReasons,
  phase_breakdown: withoutHoldReasons,
  implementation: whenDone,
  // A finding that was fixed or dismissed on the way is for a person to see.
  testing: (run, { findings }) => run.status === 'done' && findings.length === 0,
  deploy_test: whenDone,
  // A run that has checked no requirement proves nothing.
  validation: (_run, { failedScenarios, requirements, unverifiedRequirements }) =>
    requirements > 0 && failedScenarios === 0 && unverifiedRequirements === 0,
  // Nothing is ever released without a person.
  deploy_production: () => false,
}

/** Whether a run in review, or done, completes its stage without a person. */
export function opensByItself(stage: StageState, run: RunState, evidence: Evidence): boolean {
  // Another version may have come onto the test environment while this one was validated.
  if (stage.kind === 'validation' && stage.stale) return false
  return stage.gate_mode !== 'approval' && AUTOMATIC_GATES[stage.kind](run, evidence)
}

/** A loop may go on to its next phase when everything that testing still has to say is a warning. */
export function toleratesFindings(
  project: ProjectState,
  stage: StageState,
  openFindings: Evidence['findings'],
): boolean {
  const phase = project.loop?.phases.find(({ stages }) => stages.includes(stage.number))
  if (stage.kind !== 'testing' || stage.gate_mode === 'approval') return false
  if (phase?.onFailure.action !== 'continue') return false
  return (
    openFindings.length > 0 && openFindings.every(({ severity }) => severity === 'low' || severity === 'info')
  )
}

export interface ApprovalFacts {
  /** An artifact has a newer version than the one that was looked at. */
  outdated: boolean
  openFindings: number
  /** Something that was found has been mended in the code. */
  mended: boolean
  /** How many phases the build plan has, and how many of them are merged. Without a plan, both are 0. */
  phases: { merged: number; all: number }
}

/** Why a stage can't be approved now, or null. */
export function refusedApproval(
  project: ProjectState,
  stage: StageState,
  facts: ApprovalFacts,
): RuleRefusal | null {
  if (facts.outdated) {
    return { code: 'conflict', message: 'There is a newer version. Look at it, then approve again.' }
  }
  const refuse = (message: string): RuleRefusal => ({ code: 'gate_not_satisfied', message })
  const unfinished = project.stages.find(({ number, status }) => number < stage.number && status !== 'done')
  if (unfinished) return refuse(`Approve stage ${pad2(unfinished.number)} first.`)

  // The run may have ended with the application while the last phase was merged: the phases are what counts.
  const { merged, all } = facts.phases
  if (stage.kind === 'implementation' && all > 0 && stage.status !== 'done') {
    return merged === all ? null : refuse(`Merge every phase first: ${merged} of ${all} are.`)
  }

  // A release can be approved once more after another deployment.
  const isRelease = stage.kind === 'deploy_production' && stage.status === 'done'
  if (stage.status !== 'needs_review' && !isRelease) {
    return refuse(
      stage.status === 'done'
        ? `Stage ${pad2(stage.number)} is already approved.`
        : `Stage ${pad2(stage.number)} has nothing to approve yet.`,
    )
  }
  if (stage.kind === 'validation' && stage.stale) {
    return refuse(`What stage ${pad2(stage.number)} has validated has changed since: run it again.`)
  }
  if (stage.kind === 'testing' && facts.openFindings > 0) {
    const count = facts.openFindings
    return refuse(count === 1 ? 'One finding is still open.' : `${count} findings are still open.`)
  }
  return null
}
