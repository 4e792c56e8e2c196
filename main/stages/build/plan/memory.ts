// What stage 05 remembers of a project: the features to plan, the agent's plan, and the user's edits of it. Its view follows
// from that.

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
import { countedEdits, type LoggedEdit } from '../../common/decisions'
import { currentArtifacts, digestOf } from '../../common/documents'
import { eventOf, type LogEvent, type LogLine } from '../../common/log'
import { isBusy, ownFile, type StageRecord } from '../../common/record'
import type { OwnView } from '../../common/store-types'
import { idOf } from '../../common/text'
import { featuresDocTitle, featuresDocument } from '../../definition'
import type { HandedOnPlan } from './changes'
import { applyDecisions, confirmedAfter } from './curate'
import { renderBuildPlan } from './document'
import type {
  Assumption,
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
  /** The stage that makes the features document. Null: the template has none before this one. */
  featuresStage: Stage | null
  /** The features document. */
  product: Artifact | null
  /** DESIGN.md */
  design: Artifact | null
  /** SPEC.md */
  spec: Artifact | null
  /** Build-plan.md */
  buildPlan: Artifact | null
  /** The features that the features document has in scope. */
  scope: ScopeFeature[]
  /** The phases that are built, or being built: they can't be changed any more. */
  begun: BegunPhase[]
  /** What the plan calls those features that have got another name since, by that name. */
  formerNames: Record<string, string>
  /** The agent's plan, without the user's edits. */
  base: BasePlan | null
  /** Ids of the assumptions that were confirmed in an earlier plan, and stand in this one word for word. */
  carried: ReadonlySet<string>
  /** The user's edits of the agent's plan, oldest first. */
  decisions: LoggedEdit<PlanDecision>[]
  /** How many of the edits were made when the document was saved last. */
  savedDecisions: number
  /** The note on the approval. */
  note: string | null
  /** With what a plan was asked for last. */
  newestRequest: PlanInputs | null
  /** The plan that was asked for last is still to come. */
  isPlanDue: boolean
  /** What the current plan was made from, and by which model. */
  origin: { inputs: PlanInputs | null; model: string | null }
  /** How many plans agents have made so far. */
  planCount: number
  /** The service has the phases of the plan as it stands. */
  isHandedOn: boolean
  /** The newest plan whose phases the service has got. */
  handedOnPlan: HandedOnPlan | null
}

interface PlanInputs {
  /** What the user wants to have changed. */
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
  formerNames: {},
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

/** Takes what this stage needs from its project and the artifacts of the earlier stages. */
export function takeArtifacts(record: Stage05Memory, artifacts: Artifact[]): void {
  const earlierStage = (kind: StageKind) => {
    const stage = stageOfKind(record.project.stages, kind)
    return stage && stage.number < record.stage.number ? stage : null
  }
  const newest = (stage: Stage | null, name: string) =>
    currentArtifacts(artifacts, stage?.number).find(({ fileName }) => fileName === name) ?? null
  record.featuresStage = earlierStage('features')
  record.product =
    (record.featuresStage && featuresDocument(artifacts, record.featuresStage)) ?? record.product
  record.design = newest(earlierStage('screen_flow'), 'DESIGN.md') ?? record.design
  record.spec = newest(earlierStage('premise'), 'SPEC.md') ?? record.spec
  record.buildPlan = newest(record.stage, DOCUMENT) ?? record.buildPlan
}

// ── The log ──────────────────────────────────────────────────────────────────────────────────────────────────────

export function fold(record: Stage05Memory, line: LogLine): void {
  const event = eventOf(line)
  foldActivity(record, line, event)
  if (event) EVENTS[event.type]?.(record, event, line)
}

/** What each type of event changes in the record. */
const EVENTS: Record<string, (record: Stage05Memory, event: LogEvent, line: LogLine) => void> = {
  inputs(record, { type, ...inputs }) {
    record.newestRequest = inputs as unknown as PlanInputs
    record.isPlanDue = true
  },
  plan(record, { plan }) {
    const base = plan as BasePlan
    const decisions = record.decisions.map(({ decision }) => decision)
    const confirmed = confirmedAfter(decisions, record.carried)
    const oldTexts = new Map(record.base?.assumptions.map(({ id, text }) => [id, text]))
    const staysConfirmed = ({ id, text }: Assumption) => confirmed.has(id) && oldTexts.get(id) === text
    record.carried = new Set(base.assumptions.filter(staysConfirmed).map(({ id }) => id))
    record.base = base
    record.origin = { inputs: record.newestRequest, model: record.model }
    record.decisions = []
    record.savedDecisions = 0
    record.note = null
    record.isPlanDue = false
    record.planCount++
    record.isHandedOn = false
  },
  decision(record, { decision }, line) {
    record.decisions.push({ decision: decision as PlanDecision, line })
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

// ── What follows from the record ─────────────────────────────────────────────────────────────────────────────────

export function phaseOf(record: Stage05Memory): Stage05Phase {
  if (isStageDone(record.stage)) return 'approved'
  if (firstPendingBefore(record.project.stages, record.stage.number) || !hasInputs(record)) return 'locked'
  return record.base ? 'review' : 'not_started'
}

const hasInputs = ({ product, design, spec }: Stage05Memory) => Boolean(product ?? design ?? spec)

/** The features document's file name, even before there is one. */
export const featuresDoc = (record: Stage05Memory): string =>
  featuresDocTitle(record.product, record.featuresStage ?? { artifactName: '' })

/** The features that must stand in a phase: those in scope, or without a features document those that the agent has named. */
const featuresToPlan = ({ scope, base }: Stage05Memory): ScopeFeature[] =>
  scope.length ? scope : (base?.extra ?? [])

/** All features that the plan may name: those in scope, and those that the agent has added. */
export function featuresOf({ scope, base }: Stage05Memory): ScopeFeature[] {
  const ids = new Set(scope.map(({ id }) => id))
  return [...scope, ...(base?.extra ?? []).filter(({ id }) => !ids.has(id))]
}

export function planOf(record: Stage05Memory): CuratedPlan | null {
  if (!record.base) return null
  const { base, decisions } = withNewIds(record, record.base, countedEdits(record, record.decisions))
  return applyDecisions(base, decisions, record.carried, featuresToPlan(record))
}

/** A plan from an older list of features has old ids of those that were renamed since: ids follow from the names. */
function withNewIds(
  record: Stage05Memory,
  base: BasePlan,
  decisions: PlanDecision[],
): { base: BasePlan; decisions: PlanDecision[] } {
  const { scope, formerNames } = record
  const renamed = scope.filter(({ name }) => formerNames[name])
  if (!renamed.length || isOfNewestFeatures(record)) return { base, decisions }

  const newIds = new Map(renamed.map(({ id, name }) => [idOf(formerNames[name] ?? name), id]))
  const idNow = (id: string) => newIds.get(id) ?? id
  const phases = base.phases.map(phase => ({ ...phase, features: phase.features.map(idNow) }))
  return {
    base: { ...base, phases },
    decisions: decisions.map(decision =>
      decision.kind === 'move' ? { ...decision, featureId: idNow(decision.featureId) } : decision,
    ),
  }
}

/** The versions of the documents from which a plan would be made now. */
export const versionsOf = ({ product, design, spec }: Stage05Memory): Omit<PlanInputs, 'feedback'> => ({
  productVersion: product?.currentVersion ?? null,
  designVersion: design?.currentVersion ?? null,
  // SPEC.md only counts when there is no features document, which is made from it.
  specVersion: product ? null : (spec?.currentVersion ?? null),
})

/** The documents that the plan was made from: "PRODUCT.md v2" */
function inputsOf(record: Stage05Memory): string[] {
  const { productVersion, designVersion, specVersion } = record.origin.inputs ?? versionsOf(record)
  const versions = [
    [featuresDoc(record), productVersion],
    ['DESIGN.md', designVersion],
    ['SPEC.md', specVersion],
  ]
  return versions.flatMap(([name, version]) => (version ? [`${name} v${version}`] : []))
}

/** Whether the plan was made from the newest features document. */
export const isOfNewestFeatures = (record: Stage05Memory): boolean =>
  record.origin.inputs?.productVersion === versionsOf(record).productVersion

/** The text of Build-plan.md for this plan. Null: there is no plan yet. */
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

/** What the stage waits for from a person. Null: nothing. */
export const waits = (record: Stage05Memory): string | null =>
  !isBusy(record) && !failureOf(record).error && phaseOf(record) === 'review'
    ? 'Your approval of the build plan'
    : null

/**
 * All that a click on "Approve" would approve now. The plan itself stands for the document's text, which follows from it. Null:
 * there is nothing to approve.
 */
export const approves = (record: Stage05Memory): { what: string; pieces: unknown } | null =>
  phaseOf(record) === 'review'
    ? {
        what: 'The build plan',
        pieces: [record.buildPlan?.id, record.buildPlan?.currentVersion, planOf(record)],
      }
    : null
