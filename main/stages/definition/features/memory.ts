// What stage 02 remembers of a project: the agent's feature list, the user's edits of it, and the documents that belong to
// them. Most of it is folded from the logs of the runs.

import { stageOfKind } from '../../../../common/stage-kinds'
import { AGENT_PRODUCT, engineOfModel } from '../../../agents'
import { featuresDocName } from '../../../git'
import { isStageDone } from '../../../pipeline'
import type { Artifact, BacklogItem, Run, Stage } from '../../../session/records'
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
import { isBusy, newestRun, ownFile, type StageRecord } from '../../common/record'
import type { OwnView } from '../../common/store-types'
import { oneLine } from '../../common/text'
import { type AcceptedDecision, applyDecisions, reservedIds } from './list'
import { featuresDocTitle, featuresDocument, renderProduct } from './product-document'
import type {
  DecidedFeature,
  Feature,
  ShippedFeature,
  Stage02Inputs,
  Stage02Phase,
  Stage02Working,
} from './records'

export interface Stage02Memory extends WithActivity {
  working: Stage02Working | null
  /** Stage 01, which makes the SPEC. */
  specStage: Stage | null
  /** SPEC.md */
  spec: Artifact | null
  /** The features document. */
  product: Artifact | null
  /** The newest list that an agent has written, without the user's edits. */
  base: Feature[]
  /** The agent's summary of the list. */
  summary: string | null
  /** All edits of the user, oldest first. */
  decisions: LoggedEdit<AcceptedDecision>[]
  /** What the user has last asked an agent for. Null: nothing yet. */
  lastRequest: { inputs: Stage02Inputs; feedback: string | null; specVersion: number | null } | null
  /** The list that was last asked for is still to come. */
  isListDue: boolean
  /** How many lists agents have written. */
  listCount: number
  /** The checksum of the features document when it was last uploaded. */
  savedChecksum: string | null
  /** What earlier iterations have released. */
  shipped: ShippedFeature[]
  /** What they have built and never released: it goes live with this iteration. */
  built: ShippedFeature[]
  /** There were earlier iterations, but none of them was released: everything is still to be built. */
  isFirstRelease: boolean
  /** What the iteration's first run will be given of the backlog. */
  upcomingBacklog: BacklogItem[]
}

export const blank = (): Omit<Stage02Memory, keyof StageRecord> => ({
  step: null,
  live: [],
  ...noActivity(),
  specStage: null,
  spec: null,
  product: null,
  base: [],
  summary: null,
  decisions: [],
  lastRequest: null,
  isListDue: false,
  listCount: 0,
  savedChecksum: null,
  shipped: [],
  built: [],
  isFirstRelease: false,
  upcomingBacklog: [],
})

export function takeArtifacts(record: Stage02Memory, artifacts: Artifact[]): void {
  record.specStage = stageOfKind(record.project.stages, 'premise')
  const specs = currentArtifacts(artifacts, record.specStage?.number).filter(
    ({ fileName }) => fileName === 'SPEC.md',
  )
  record.spec = specs[0] ?? record.spec
  record.product = featuresDocument(artifacts, record.stage) ?? record.product
}

// ── What the log's lines mean ────────────────────────────────────────────────────────────────────────────────────

export function fold(record: Stage02Memory, line: LogLine): void {
  const event = eventOf(line)
  foldActivity(record, line, event)
  if (event) EVENTS[event.type]?.(record, event, line)
}

/** By the type of the event. Its fields are those that `line.event` was given. */
const EVENTS: Record<string, (record: Stage02Memory, event: LogEvent, line: LogLine) => void> = {
  inputs(record, { inputs, feedback, specVersion }) {
    record.lastRequest = { inputs, feedback, specVersion } as Stage02Memory['lastRequest']
    record.isListDue = true
  },
  generated(record, { summary }) {
    record.base = []
    record.summary = (summary as string | undefined) ?? null
    record.isListDue = false
    record.listCount++
  },
  feature(record, { item }) {
    record.base.push(item as Feature)
  },
  decision(record, { decision }, line) {
    record.decisions.push({ decision: decision as AcceptedDecision, line })
  },
  artifact(record, { sha256 }) {
    record.savedChecksum = String(sha256)
  },
}

// ── What follows from it ─────────────────────────────────────────────────────────────────────────────────────────

export function phaseOf(record: Stage02Memory): Stage02Phase {
  if (isStageDone(record.stage)) return 'approved'
  if (!isStageDone(record.specStage) || !record.spec) return 'locked'
  return record.base.length ? 'review' : 'not_started'
}

/**
 * The number of the project's iteration. Null in the first one, and for a stage whose result comes from an earlier
 * iteration.
 */
export const iterationOf = ({ project, stage }: StageRecord): number | null =>
  !stage.carried && Number.isInteger(project.iteration) && project.iteration > 1 ? project.iteration : null

/** The items of the backlog that the run was given. */
export const backlogOf = (run: Run | null): BacklogItem[] => run?.inputs?.backlog ?? []

/**
 * Ids that the list can't have. Once the iteration is released, the backlog that a new run is given lacks the features that came
 * back with it: they stay in the list, so earlier runs count as well.
 */
export const reservedIdsOf = (record: Stage02Memory): ReadonlySet<string> =>
  reservedIds([...record.shipped, ...record.built], record.runs.flatMap(backlogOf))

/** The feature list as it stands now, with the user's edits. */
export function rowsOf(record: Stage02Memory): DecidedFeature[] {
  const reserved = reservedIdsOf(record)
  const decisions = countedEdits(record, record.decisions)
  return applyDecisions(record.base, decisions).filter(({ id }) => !reserved.has(id))
}

/** What the user has entered for the last list, or what the form begins with. */
export const inputsOf = (record: Stage02Memory): Stage02Inputs =>
  record.lastRequest?.inputs ?? {
    prioritization: 'MoSCoW',
    targetRelease: `v${iterationOf(record) ?? 1}`,
    instructions: '',
  }

/** The name of the features document, also before there is one: "PRODUCT.md" */
export const docName = (record: Stage02Memory): string => featuresDocTitle(record.product, record.stage)

/**
 * The name of the features document's file in the repository. A name that leads out of the folder, as "../x.md", isn't
 * used: anybody may have uploaded the document.
 */
export function docFileName(record: Stage02Memory): string {
  const leadsOut = /[\\/]|\.\./.test(docName(record))
  return leadsOut ? featuresDocName(record.stage) : docName(record)
}

/** Reads features of earlier iterations, as the service sends them. */
export const readShipped = (features: unknown): ShippedFeature[] =>
  (Array.isArray(features) ? features : []).flatMap(feature => {
    const id = oneLine(feature?.id, Infinity)
    const name = oneLine(feature?.name, Infinity)
    if (!id || !name) return []
    const iteration = Number.isInteger(feature?.iteration) ? feature.iteration : 1
    const description = oneLine(feature?.description, Infinity) || null
    return { id, name, description, iteration }
  })

/** The text of the features document, as it has to be for the present list. Null: the list is empty. */
export function productOf(record: Stage02Memory, rows = rowsOf(record)): string | null {
  if (!rows.length) return null
  const { spec, lastRequest } = record
  const specVersion = spec?.approval === 'approved' ? spec.currentVersion : lastRequest?.specVersion
  return renderProduct({
    projectName: record.project.name,
    fileName: docName(record),
    specVersion: specVersion ?? spec?.currentVersion ?? null,
    inputs: inputsOf(record),
    summary: record.summary,
    rows,
    generatedBy: AGENT_PRODUCT[engineOfModel(record.model)],
    shipped: record.shipped,
    iteration: iterationOf(record),
  })
}

export function view(record: Stage02Memory): OwnView<'features'> {
  const run = newestRun(record)
  const features = rowsOf(record)
  const preview = productOf(record, features)
  const unsaved = preview !== null && record.savedChecksum !== digestOf(preview)
  const product = ownFile(record, record.product)
  const gate = record.specStage?.gate
  return {
    ...agentViewOf(record),
    activity: activityOf(record),
    phase: phaseOf(record),
    spec: record.spec,
    specApproval: gate ? { by: gate.approvedBy, at: gate.approvedAt } : null,
    inputs: inputsOf(record),
    summary: record.summary,
    features,
    product,
    productName: docName(record),
    preview,
    unsaved,
    // The document isn't the one that was last written from the list: somebody has uploaded their own.
    uploaded: !unsaved && product !== null && product.checksum !== record.savedChecksum,
    backlog: run ? backlogOf(run) : record.upcomingBacklog,
    iteration: iterationOf(record),
    shipped: record.shipped,
    built: record.built,
  }
}

/** What the stage waits for from a person. Null: nothing. */
export function waits(record: Stage02Memory): string | null {
  const isReadyForReview = !isBusy(record) && !failureOf(record).error && phaseOf(record) === 'review'
  return isReadyForReview ? 'Your approval of the features' : null
}

/**
 * What a click on "Approve" would approve. When one of the pieces has changed since the user saw them, the approval is refused. Null:
 * nothing is up for approval.
 */
export function approves(record: Stage02Memory): { what: string; pieces: unknown } | null {
  if (phaseOf(record) !== 'review') return null
  const { product } = record
  return { what: 'The feature list', pieces: [product?.id, product?.currentVersion, rowsOf(record)] }
}
