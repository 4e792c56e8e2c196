// What stage 02 knows of a project: the agent's feature list, the user's edits of it, and the documents around both.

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
import { current, digestOf } from '../../common/documents'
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
  specStage: Stage | null
  spec: Artifact | null
  product: Artifact | null
  /** The agent's list, without the user's edits. */
  base: Feature[]
  summary: string | null
  decisions: AcceptedDecision[]
  /** What the newest list was asked for with, and whether that list is still to come. */
  asked: { inputs: Stage02Inputs; feedback: string | null; specVersion: number | null } | null
  isDue: boolean
  generations: number
  /** The checksum of the document as it was last uploaded. */
  saved: string | null
  shipped: ShippedFeature[]
  /** No earlier iteration was released: it is all to be built. */
  isFirstRelease: boolean
  /** What the iteration's first run will be given of the backlog. */
  upcoming: BacklogItem[]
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
  asked: null,
  isDue: false,
  generations: 0,
  saved: null,
  shipped: [],
  isFirstRelease: false,
  upcoming: [],
})

export function takeArtifacts(record: Stage02Memory, artifacts: Artifact[]): void {
  record.specStage = stageOfKind(record.project.stages, 'premise')
  const specs = current(artifacts, record.specStage?.number).filter(({ fileName }) => fileName === 'SPEC.md')
  record.spec = specs[0] ?? record.spec
  record.product = featuresDocument(artifacts, record.stage) ?? record.product
}

// ── The log ──────────────────────────────────────────────────────────────────────────────────────────────────────

export function fold(record: Stage02Memory, line: LogLine): void {
  const event = eventOf(line)
  foldActivity(record, line, event)
  if (event) EVENTS[event.type]?.(record, event)
}

const EVENTS: Record<string, (record: Stage02Memory, event: LogEvent) => void> = {
  inputs(record, { inputs, feedback, specVersion }) {
    record.asked = { inputs, feedback, specVersion } as Stage02Memory['asked']
    record.isDue = true
  },
  generated(record, { summary }) {
    record.base = []
    record.summary = (summary as string | undefined) ?? null
    record.isDue = false
    record.generations++
  },
  feature(record, { item }) {
    record.base.push(item as Feature)
  },
  decision(record, { decision }) {
    record.decisions.push(decision as AcceptedDecision)
  },
  artifact(record, { sha256 }) {
    record.saved = String(sha256)
  },
}

// ── What follows from it ─────────────────────────────────────────────────────────────────────────────────────────

export function phaseOf(record: Stage02Memory): Stage02Phase {
  if (isStageDone(record.stage)) return 'approved'
  if (!isStageDone(record.specStage) || !record.spec) return 'locked'
  return record.base.length ? 'review' : 'not_started'
}

/** The loop's iteration, from the second on. A stage that was carried over shows the one that it comes from. */
export const iterationOf = ({ project, stage }: StageRecord): number | null =>
  !stage.carried && Number.isInteger(project.iteration) && project.iteration > 1 ? project.iteration : null

export const backlogOf = (run: Run | null): BacklogItem[] => run?.inputs?.backlog ?? []

export const reservedOf = (record: Stage02Memory): ReadonlySet<string> =>
  reservedIds(record.shipped, backlogOf(newestRun(record)))

export function rowsOf(record: Stage02Memory): DecidedFeature[] {
  const reserved = reservedOf(record)
  return applyDecisions(record.base, record.decisions).filter(({ id }) => !reserved.has(id))
}

export const inputsOf = (record: Stage02Memory): Stage02Inputs =>
  record.asked?.inputs ?? {
    prioritization: 'MoSCoW',
    targetRelease: `v${iterationOf(record) ?? 1}`,
    instructions: '',
  }

export const docName = (record: Stage02Memory): string => featuresDocTitle(record.product, record.stage)

/** A name from elsewhere must not lead out of the folder. */
export const docFile = (record: Stage02Memory): string =>
  /[\\/]|\.\./.test(docName(record)) ? featuresDocName(record.stage) : docName(record)

/** The features that an earlier iteration has brought to production. */
export const shippedIn = (features: unknown, iteration?: number): ShippedFeature[] =>
  (Array.isArray(features) ? features : []).flatMap(feature => {
    const id = oneLine(feature?.id, Infinity)
    const name = oneLine(feature?.name, Infinity)
    const shippedWith = iteration ?? (Number.isInteger(feature?.iteration) ? feature.iteration : 1)
    const description = oneLine(feature?.description, Infinity) || null
    return id && name ? { id, name, description, iteration: shippedWith } : []
  })

/** The document as the list stands now. */
export function productOf(record: Stage02Memory, rows = rowsOf(record)): string | null {
  if (!rows.length) return null
  const { spec, asked } = record
  const specVersion = spec?.approval === 'approved' ? spec.currentVersion : asked?.specVersion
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
  const unsaved = preview !== null && record.saved !== digestOf(preview)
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
    uploaded: !unsaved && product !== null && product.checksum !== record.saved,
    backlog: run ? backlogOf(run) : record.upcoming,
    iteration: iterationOf(record),
    shipped: record.shipped,
  }
}

export const waits = (record: Stage02Memory): string | null =>
  !isBusy(record) && !failureOf(record).error && phaseOf(record) === 'review'
    ? 'Your approval of the features'
    : null

export const approves = (record: Stage02Memory): { what: string; pieces: unknown } | null =>
  phaseOf(record) === 'review'
    ? {
        what: 'The feature list',
        pieces: [record.product?.id, record.product?.currentVersion, rowsOf(record)],
      }
    : null
