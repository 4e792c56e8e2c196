// What stage 05 knows of a project: the features to plan, the agent's plan, and the user's edits of it.

import { stageOfKind } from '../../../../common/stage-kinds'
import { AGENT_PRODUCT, engineOfModel } from '../../../agents'
import { firstPendingBefore, isStageDone } from '../../../pipeline'
import type { Artifact, Stage, StageKind } from '../../../session/records'
import {
  activityOf,
  agentViewOf,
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
import type { HandedOnPlan } from './changes'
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
  newestRequest: PlanInputs | null
  isPlanDue: boolean
  /** What the plan was made from, and by which model. */
  origin: { inputs: PlanInputs | null; model: string | null }
  planCount: number
  /** The service has the phases of the plan as it stands. */
  isHandedOn: boolean
  /** The newest plan that the service has got. */
  handedOnPlan: HandedOnPlan | null
}

interface PlanInputs {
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
  newestRequest: null,
  isPlanDue: false,
  origin: { inputs: null, model: null },
  planCount: 0,
  isHandedOn: false,
  handedOnPlan: null,
})

export const DOCUMENT = 'Build-plan.md'

export function takeArtifacts(record: Stage05Memory, artifacts: Artifact[]): void {
  const before = (kind: StageKind) => {
    const stage = stageOfKind(record.project.stages, kind)
    return stage && stage.number < record.stage.number ? stage : null
  }
  const newest = (stage: Stage | null, name: string) =>
    current(artifacts, stage?.number).find(({ fileName }) => fileName === name) ?? null
  record.featuresStage = before('features')
  record.product =
    (record.featuresStage && featuresDocument(artifacts, record.featuresStage)) ?? record.product
  record.design = newest(before('screen_flow'), 'DESIGN.md') ?? record.design
  record.spec = newest(before('premise'), 'SPEC.md') ?? record.spec
  record.buildPlan = newest(record.stage, DOCUMENT) ?? record.buildPlan
}

// ── The log ──────────────────────────────────────────────────────────────────────────────────────────────────────

export function fold(record: Stage05Memory, line: LogLine): void {
  const event = eventOf(line)
  foldActivity(record, line, event)
  if (event) EVENTS[event.type]?.(record, event)
}

const EVENTS: Record<string, (record: Stage05Memory, event: LogEvent) => void> = {
  inputs(record, { type, ...asked }) {
    record.newestRequest = asked as unknown as PlanInputs
    record.isPlanDue = true
  },
  plan(record, { plan }) {
    const base = plan as BasePlan
    const confirmed = confirmedAfter(record.decisions, record.carried)
    const before = new Map(record.base?.assumptions.map(({ id, text }) => [id, text]))
    const isSame = ({ id, text }: { id: string; text: string }) =>
      confirmed.has(id) && before.get(id) === text
    record.carried = new Set(base.assumptions.filter(isSame).map(({ id }) => id))
    record.base = base
    record.origin = { inputs: record.newestRequest, model: record.model }
    record.decisions = []
    record.savedDecisions = 0
    record.note = null
    record.isPlanDue = false
    record.planCount++
    record.isHandedOn = false
  },
  decision(record, { decision }) {
    record.decisions.push(decision as PlanDecision)
    record.isHandedOn = false
  },
  artifact(record) {
    record.savedDecisions = record.decisions.length
  },
  note(record, { note }) {
    record.note = typeof note === 'string' ? note : null
  },
  phases(record, { created }) {
    record.isHandedOn = Number(created) > 0
    if (!record.isHandedOn) return
    const { productVersion = null, designVersion = null } = record.origin.inputs ?? {}
    record.handedOnPlan = { productVersion, designVersion, extra: record.base?.extra ?? [] }
  },
}

// ── What follows from it ─────────────────────────────────────────────────────────────────────────────────────────

export function phaseOf(record: Stage05Memory): Stage05Phase {
  if (isStageDone(record.stage)) return 'approved'
  if (firstPendingBefore(record.project.stages, record.stage.number) || !hasInputs(record)) return 'locked'
  return record.base ? 'review' : 'not_started'
}

const hasInputs = ({ product, design, spec }: Stage05Memory) => Boolean(product ?? design ?? spec)

/** The features document's file name, even before there is one. */
export const featuresDoc = (record: Stage05Memory): string =>
  featuresDocTitle(record.product, record.featuresStage ?? { artifactName: '' })

/** What must stand in a phase. */
const mustBePlanned = ({ scope, base }: Stage05Memory): ScopeFeature[] =>
  scope.length ? scope : (base?.extra ?? [])

export function featuresOf({ scope, base }: Stage05Memory): ScopeFeature[] {
  const ids = new Set(scope.map(({ id }) => id))
  return [...scope, ...(base?.extra ?? []).filter(({ id }) => !ids.has(id))]
}

export function planOf(record: Stage05Memory): CuratedPlan | null {
  const { base, decisions, carried, buildPlan } = record
  if (!base) return null
  const after = (count: number) =>
    applyDecisions(base, decisions.slice(0, count), carried, mustBePlanned(record))
  const newest = after(decisions.length)
  if (!isStageDone(record.stage)) return newest
  const known = approvedPlans.get(record)
  const from = [
    base,
    decisions.length,
    carried,
    record.scope,
    record.note,
    record.project,
    buildPlan?.checksum,
  ]
  if (known && from.every((part, at) => part === known.from[at])) return known.plan
  const plan = asApproved(record, newest, after)
  approvedPlans.set(record, { from, plan })
  return plan
}

/** The search for it writes and hashes a whole document for each edit, and every view asks. */
const approvedPlans = new WeakMap<Stage05Memory, { from: unknown[]; plan: CuratedPlan }>()

function asApproved(
  record: Stage05Memory,
  newest: CuratedPlan,
  after: (count: number) => CuratedPlan,
): CuratedPlan {
  const { decisions, buildPlan } = record
  // The edits of somebody who was offline may arrive behind the approval, and aren't part of what was approved.
  for (let count = decisions.length; count >= 0; count--) {
    const plan = count === decisions.length ? newest : after(count)
    if (digestOf(documentOf(record, plan) ?? '') === buildPlan?.checksum) return plan
  }
  return newest
}

export const versionsOf = ({ product, design, spec }: Stage05Memory): Omit<PlanInputs, 'feedback'> => ({
  productVersion: product?.currentVersion ?? null,
  designVersion: design?.currentVersion ?? null,
  specVersion: product ? null : (spec?.currentVersion ?? null),
})

/** "PRODUCT.md v2" */
function inputsOf(record: Stage05Memory): string[] {
  const { productVersion, designVersion, specVersion } = record.origin.inputs ?? versionsOf(record)
  const versions = [
    [featuresDoc(record), productVersion],
    ['DESIGN.md', designVersion],
    ['SPEC.md', specVersion],
  ]
  return versions.flatMap(([name, version]) => (version ? [`${name} v${version}`] : []))
}

/** Since then, the features to plan may have changed. */
export const isOfNewestFeatures = (record: Stage05Memory): boolean =>
  record.origin.inputs?.productVersion === versionsOf(record).productVersion

/** The document as the plan stands now. */
export function documentOf(record: Stage05Memory, plan = planOf(record)): string | null {
  if (!plan) return null
  return renderBuildPlan({
    projectName: record.project.name,
    inputs: inputsOf(record),
    plan,
    features: featuresOf(record),
    note: record.note,
    agent: AGENT_PRODUCT[engineOfModel(record.origin.model)],
    stages: record.project.stages,
    featuresDoc: featuresDoc(record),
  })
}

export function view(record: Stage05Memory): OwnView<'phase_breakdown'> {
  const plan = planOf(record)
  const preview = documentOf(record, plan)
  const pending = firstPendingBefore(record.project.stages, record.stage.number)
  return {
    ...agentViewOf(record),
    activity: activityOf(record),
    phase: phaseOf(record),
    pendingStage: pending && { number: pending.number, name: pending.name },
    product: record.product,
    featuresDoc: featuresDoc(record),
    design: record.design,
    spec: record.product ? null : record.spec,
    features: featuresOf(record),
    plan,
    begun: record.begun,
    buildPlan: ownFile(record, record.buildPlan),
    preview,
    unsaved:
      preview !== null &&
      record.decisions.length > record.savedDecisions &&
      record.buildPlan?.checksum !== digestOf(preview),
  }
}

export const waits = (record: Stage05Memory): string | null =>
  !isBusy(record) && !failureOf(record).error && phaseOf(record) === 'review'
    ? 'Your approval of the build plan'
    : null

/** The plan says all that the document does, but for the inputs' versions. */
export const approves = (record: Stage05Memory): { what: string; pieces: unknown } | null =>
  phaseOf(record) === 'review'
    ? {
        what: 'The build plan',
        pieces: [record.buildPlan?.id, record.buildPlan?.currentVersion, planOf(record)],
      }
    : null
