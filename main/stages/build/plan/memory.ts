// What stage 05 knows of a project: the features to plan, the agent's plan, and the user's edits of it.

import { stageOfKind } from '../../../../common/stage-kinds'
import { AGENT_PRODUCT, engineOfModel } from '../../../agents'
import { firstPendingBefore, isStageDone } from '../../../pipeline'
import type { Artifact, Stage, StageKind } from '../../../session/records'
import {
  activityOf,
  agentOf,
  failureOf,
  foldActivity,
  noActivity,
  type WithActivity,
} from '../../common/agent-story'
import { current, digestOf } from '../../common/documents'
import { eventOf, type LogEvent, type LogLine } from '../../common/log'
import { isBusy, ownFile, type StageRecord } from '../../common/record'
import type { OwnView } from '../../common/store-types'
import { featuresDocTitle, featuresDocument } from '../../definition'
import type { HandedOn } from './changes'
import { applyDecisions, confirmedAfter } from './curate'
import { renderBuildPlan } from './document'
import type {
  BasePlan,
  BegunPhase,
  CuratedPlan,
  PlanDecision,
  ScopeFeature,
  Stage05Phase,
  Stage05Working,
} from './records'

export interface Stage05Memory extends WithActivity {
  working: Stage05Working | null
  featuresStage: Stage | null
  product: Artifact | null
  /** DESIGN.md */
  design: Artifact | null
  /** SPEC.md */
  spec: Artifact | null
  /** Build-plan.md */
  buildPlan: Artifact | null
  /** What the features document has in scope. */
  scope: ScopeFeature[]
  begun: BegunPhase[]
  /** The agent's plan, without the user's edits. */
  base: BasePlan | null
  /** Assumptions that were confirmed of an earlier plan, and stand in this one word for word. */
  carried: ReadonlySet<string>
  decisions: PlanDecision[]
  /** How many of them the document has that was saved last. */
  savedDecisions: number
  /** The note on the approval. */
  note: string | null
  /** What the newest plan was asked for with, and whether that plan is still to come. */
  asked: Asked | null
  isDue: boolean
  /** What the plan was made from, and by which model. */
  origin: { inputs: Asked | null; model: string | null }
  plans: number
  /** The service has the phases of the plan as it stands. */
  phasesTaken: boolean
  /** The newest plan that the service has got. */
  handedOn: HandedOn | null
}

interface Asked {
  feedback: string | null
  productVersion: number | null
  designVersion: number | null
  specVersion: number | null
}

export const blank = (): Omit<Stage05Memory, keyof StageRecord> => ({
  step: null,
  live: [],
  ...noActivity(),
  featuresStage: null,
  product: null,
  design: null,
  spec: null,
  buildPlan: null,
  scope: [],
  begun: [],
  base: null,
  carried: new Set(),
  decisions: [],
  savedDecisions: 0,
  note: null,
  asked: null,
  isDue: false,
  origin: { inputs: null, model: null },
  plans: 0,
  phasesTaken: false,
  handedOn: null,
})

export const DOCUMENT = 'Build-plan.md'

export function place(r: Stage05Memory, artifacts: Artifact[]): void {
  const before = (kind: StageKind) => {
    const stage = stageOfKind(r.project.stages, kind)
    return stage && stage.number < r.stage.number ? stage : null
  }
  const newest = (stage: Stage | null, name: string) =>
    current(artifacts, stage?.number).find(({ fileName }) => fileName === name) ?? null
  r.featuresStage = before('features')
  r.product = (r.featuresStage && featuresDocument(artifacts, r.featuresStage)) ?? r.product
  r.design = newest(before('screen_flow'), 'DESIGN.md') ?? r.design
  r.spec = newest(before('premise'), 'SPEC.md') ?? r.spec
  r.buildPlan = newest(r.stage, DOCUMENT) ?? r.buildPlan
}

// ── The log ──────────────────────────────────────────────────────────────────────────────────────────────────────

export function fold(r: Stage05Memory, line: LogLine): void {
  const event = eventOf(line)
  foldActivity(r, line, event)
  if (event) EVENTS[event.type]?.(r, event)
}

const EVENTS: Record<string, (r: Stage05Memory, event: LogEvent) => void> = {
  inputs(r, { type, ...asked }) {
    r.asked = asked as unknown as Asked
    r.isDue = true
  },
  plan(r, { plan }) {
    const base = plan as BasePlan
    const confirmed = confirmedAfter(r.decisions, r.carried)
    const before = new Map(r.base?.assumptions.map(({ id, text }) => [id, text]))
    const isSame = ({ id, text }: { id: string; text: string }) =>
      confirmed.has(id) && before.get(id) === text
    r.carried = new Set(base.assumptions.filter(isSame).map(({ id }) => id))
    r.base = base
    r.origin = { inputs: r.asked, model: r.model }
    r.decisions = []
    r.savedDecisions = 0
    r.note = null
    r.isDue = false
    r.plans++
    r.phasesTaken = false
  },
  decision(r, { decision }) {
    r.decisions.push(decision as PlanDecision)
    r.phasesTaken = false
  },
  artifact(r) {
    r.savedDecisions = r.decisions.length
  },
  note(r, { note }) {
    r.note = typeof note === 'string' ? note : null
  },
  phases(r, { created }) {
    r.phasesTaken = Number(created) > 0
    if (!r.phasesTaken) return
    const { productVersion = null, designVersion = null } = r.origin.inputs ?? {}
    r.handedOn = { productVersion, designVersion, extra: r.base?.extra ?? [] }
  },
}

// ── What follows from it ─────────────────────────────────────────────────────────────────────────────────────────

export function phaseOf(r: Stage05Memory): Stage05Phase {
  if (isStageDone(r.stage)) return 'approved'
  if (firstPendingBefore(r.project.stages, r.stage.number) || !hasInputs(r)) return 'locked'
  return r.base ? 'review' : 'not_started'
}

const hasInputs = ({ product, design, spec }: Stage05Memory) => Boolean(product ?? design ?? spec)

/** The features document's file name, even before there is one. */
export const featuresDoc = (r: Stage05Memory): string =>
  featuresDocTitle(r.product, r.featuresStage ?? { artifactName: '' })

/** What must stand in a phase. */
const toPlan = ({ scope, base }: Stage05Memory): ScopeFeature[] =>
  scope.length ? scope : (base?.extra ?? [])

export function featuresOf({ scope, base }: Stage05Memory): ScopeFeature[] {
  const ids = new Set(scope.map(({ id }) => id))
  return [...scope, ...(base?.extra ?? []).filter(({ id }) => !ids.has(id))]
}

export function planOf(r: Stage05Memory): CuratedPlan | null {
  const { base, decisions, carried, buildPlan } = r
  if (!base) return null
  const after = (count: number) => applyDecisions(base, decisions.slice(0, count), carried, toPlan(r))
  const newest = after(decisions.length)
  if (!isStageDone(r.stage)) return newest
  const known = approvedPlans.get(r)
  const from = [base, decisions.length, carried, r.scope, r.note, r.project, buildPlan?.checksum]
  if (known && from.every((part, at) => part === known.from[at])) return known.plan
  const plan = asApproved(r, newest, after)
  approvedPlans.set(r, { from, plan })
  return plan
}

/** The search for it writes and hashes a whole document for each edit, and every view asks. */
const approvedPlans = new WeakMap<Stage05Memory, { from: unknown[]; plan: CuratedPlan }>()

function asApproved(
  r: Stage05Memory,
  newest: CuratedPlan,
  after: (count: number) => CuratedPlan,
): CuratedPlan {
  const { decisions, buildPlan } = r
  // The edits of somebody who was offline may arrive behind the approval, and aren't part of what was approved.
  for (let count = decisions.length; count >= 0; count--) {
    const plan = count === decisions.length ? newest : after(count)
    if (digestOf(documentOf(r, plan) ?? '') === buildPlan?.checksum) return plan
  }
  return newest
}

export const versionsOf = ({ product, design, spec }: Stage05Memory): Omit<Asked, 'feedback'> => ({
  productVersion: product?.currentVersion ?? null,
  designVersion: design?.currentVersion ?? null,
  specVersion: product ? null : (spec?.currentVersion ?? null),
})

/** "PRODUCT.md v2" */
function inputsOf(r: Stage05Memory): string[] {
  const { productVersion, designVersion, specVersion } = r.origin.inputs ?? versionsOf(r)
  const versions = [
    [featuresDoc(r), productVersion],
    ['DESIGN.md', designVersion],
    ['SPEC.md', specVersion],
  ]
  return versions.flatMap(([name, version]) => (version ? [`${name} v${version}`] : []))
}

/** Since then, the features to plan may have changed. */
export const isFromNewest = (r: Stage05Memory): boolean =>
  r.origin.inputs?.productVersion === versionsOf(r).productVersion

/** The document as the plan stands now. */
export function documentOf(r: Stage05Memory, plan = planOf(r)): string | null {
  if (!plan) return null
  return renderBuildPlan({
    projectName: r.project.name,
    inputs: inputsOf(r),
    plan,
    features: featuresOf(r),
    note: r.note,
    agent: AGENT_PRODUCT[engineOfModel(r.origin.model)],
    stages: r.project.stages,
    featuresDoc: featuresDoc(r),
  })
}

export function view(r: Stage05Memory): OwnView<'phase_breakdown'> {
  const plan = planOf(r)
  const preview = documentOf(r, plan)
  const pending = firstPendingBefore(r.project.stages, r.stage.number)
  return {
    ...agentOf(r),
    activity: activityOf(r),
    phase: phaseOf(r),
    pendingStage: pending && { number: pending.number, name: pending.name },
    product: r.product,
    featuresDoc: featuresDoc(r),
    design: r.design,
    spec: r.product ? null : r.spec,
    features: featuresOf(r),
    plan,
    begun: r.begun,
    buildPlan: ownFile(r, r.buildPlan),
    preview,
    unsaved:
      preview !== null &&
      r.decisions.length > r.savedDecisions &&
      r.buildPlan?.checksum !== digestOf(preview),
  }
}

export const waits = (r: Stage05Memory): string | null =>
  !isBusy(r) && !failureOf(r).error && phaseOf(r) === 'review' ? 'Your approval of the build plan' : null

/** The plan says all that the document does, but for the inputs' versions. */
export const approves = (r: Stage05Memory): { what: string; pieces: unknown } | null =>
  phaseOf(r) === 'review'
    ? { what: 'The build plan', pieces: [r.buildPlan?.id, r.buildPlan?.currentVersion, planOf(r)] }
    : null
