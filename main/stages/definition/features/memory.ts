// What stage 02 knows of a project: the agent's feature list, the user's edits of it, and the documents around both.

import { stageOfKind } from '../../../../common/stage-kinds'
import { AGENT_PRODUCT, engineOfModel } from '../../../agents'
import { featuresDocName } from '../../../git'
import { isStageDone } from '../../../pipeline'
import type { Artifact, BacklogItem, Run, Stage } from '../../../session/records'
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

export function place(r: Stage02Memory, artifacts: Artifact[]): void {
  r.specStage = stageOfKind(r.project.stages, 'premise')
  const specs = current(artifacts, r.specStage?.number).filter(({ fileName }) => fileName === 'SPEC.md')
  r.spec = specs[0] ?? r.spec
  r.product = featuresDocument(artifacts, r.stage) ?? r.product
}

// ── The log ──────────────────────────────────────────────────────────────────────────────────────────────────────

export function fold(r: Stage02Memory, line: LogLine): void {
  const event = eventOf(line)
  foldActivity(r, line, event)
  if (event) EVENTS[event.type]?.(r, event)
}

const EVENTS: Record<string, (r: Stage02Memory, event: LogEvent) => void> = {
  inputs(r, { inputs, feedback, specVersion }) {
    r.asked = { inputs, feedback, specVersion } as Stage02Memory['asked']
    r.isDue = true
  },
  generated(r, { summary }) {
    r.base = []
    r.summary = (summary as string | undefined) ?? null
    r.isDue = false
    r.generations++
  },
  feature(r, { item }) {
    r.base.push(item as Feature)
  },
  decision(r, { decision }) {
    r.decisions.push(decision as AcceptedDecision)
  },
  artifact(r, { sha256 }) {
    r.saved = String(sha256)
  },
}

// ── What follows from it ─────────────────────────────────────────────────────────────────────────────────────────

export function phaseOf(r: Stage02Memory): Stage02Phase {
  if (isStageDone(r.stage)) return 'approved'
  if (!isStageDone(r.specStage) || !r.spec) return 'locked'
  return r.base.length ? 'review' : 'not_started'
}

/** The loop's iteration, from the second on. A stage that was carried over shows the one that it comes from. */
export const iterationOf = ({ project, stage }: StageRecord): number | null =>
  !stage.carried && Number.isInteger(project.iteration) && project.iteration > 1 ? project.iteration : null

export const backlogOf = (run: Run | null): BacklogItem[] => run?.inputs?.backlog ?? []

export const reservedOf = (r: Stage02Memory): ReadonlySet<string> =>
  reservedIds(r.shipped, backlogOf(newestRun(r)))

export function rowsOf(r: Stage02Memory): DecidedFeature[] {
  const reserved = reservedOf(r)
  return applyDecisions(r.base, r.decisions).filter(({ id }) => !reserved.has(id))
}

export const inputsOf = (r: Stage02Memory): Stage02Inputs =>
  r.asked?.inputs ?? { prioritization: 'MoSCoW', targetRelease: `v${iterationOf(r) ?? 1}`, instructions: '' }

export const docName = (r: Stage02Memory): string => featuresDocTitle(r.product, r.stage)

/** A name from elsewhere must not lead out of the folder. */
export const docFile = (r: Stage02Memory): string =>
  /[\\/]|\.\./.test(docName(r)) ? featuresDocName(r.stage) : docName(r)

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
export function productOf(r: Stage02Memory, rows = rowsOf(r)): string | null {
  if (!rows.length) return null
  const { spec, asked } = r
  const specVersion = spec?.approval === 'approved' ? spec.currentVersion : asked?.specVersion
  return renderProduct({
    projectName: r.project.name,
    fileName: docName(r),
    specVersion: specVersion ?? spec?.currentVersion ?? null,
    inputs: inputsOf(r),
    summary: r.summary,
    rows,
    generatedBy: AGENT_PRODUCT[engineOfModel(r.model)],
    shipped: r.shipped,
    iteration: iterationOf(r),
  })
}

export function view(r: Stage02Memory): OwnView<'features'> {
  const run = newestRun(r)
  const features = rowsOf(r)
  const preview = productOf(r, features)
  const unsaved = preview !== null && r.saved !== digestOf(preview)
  const product = ownFile(r, r.product)
  const gate = r.specStage?.gate
  return {
    ...agentOf(r),
    activity: activityOf(r),
    phase: phaseOf(r),
    spec: r.spec,
    specApproval: gate ? { by: gate.approvedBy, at: gate.approvedAt } : null,
    inputs: inputsOf(r),
    summary: r.summary,
    features,
    product,
    productName: docName(r),
    preview,
    unsaved,
    uploaded: !unsaved && product !== null && product.checksum !== r.saved,
    backlog: run ? backlogOf(run) : r.upcoming,
    iteration: iterationOf(r),
    shipped: r.shipped,
  }
}

export const waits = (r: Stage02Memory): string | null =>
  !isBusy(r) && !failureOf(r).error && phaseOf(r) === 'review' ? 'Your approval of the features' : null

export const approves = (r: Stage02Memory): { what: string; pieces: unknown } | null =>
  phaseOf(r) === 'review'
    ? { what: 'The feature list', pieces: [r.product?.id, r.product?.currentVersion, rowsOf(r)] }
    : null
