// What stage 04 knows of a project: the screens as they were last read from the design tool, what was asked for and how far that is,
// and the documents that the design follows.

import { stageOfKind } from '../../../../common/stage-kinds'
import { toolOf } from '../../../../common/way-on'
import { OS } from '../../../core/platform'
import { type Failure, inIntegrations, newFailure, wayOf } from '../../../core/result'
import { firstPendingBefore, isStageDone } from '../../../pipeline'
import type { Artifact, Stage } from '../../../session/records'
import { currentArtifacts, digestOf } from '../../common/documents'
import { eventOf, type LogEvent, type LogLine } from '../../common/log'
import { isBusy, newestRun, pad2, type StageRecord } from '../../common/record'
import type { OwnView } from '../../common/store-types'
import { featuresDocTitle, featuresDocument } from '../../definition'
import type { ProductFeature } from '../../definition/features/records'
import type { LivePen } from '../pen-dev'
import { foldStory, noStory, storyOf, type WithStory } from '../story'
import { coverageOf } from './inventory'
import { linesOf } from './lines'
import { type Progress, progressAfter } from './progress'
import type {
  DesignScope,
  DesignSource,
  DesignTool,
  Gap,
  ImportOption,
  PenStatus,
  ScreensInventory,
  ShownScreen,
  Stage04Phase,
  Stage04View,
  Stage04Working,
  StyleguideTokens,
} from './records'

export const BUSY = 'The screens are still being designed.'

export const DESIGN = 'design.pen'
export const DESCRIPTION = 'DESIGN.md'

/** The screens as the design tool has shown them. */
export interface InventoryReadBack extends ScreensInventory<ShownScreen> {
  /** The digest of the design file that holds them. Null: the design is in Figma. */
  design: string | null
  /** The digest of the service's copy of that file, which has marks in place of secrets. */
  copy: string | null
}

export interface Stage04Memory extends WithStory {
  working: Stage04Working | null
  /** The stage that lists the features, and its document. */
  productStage: Stage | null
  product: Artifact | null
  styleguide: Artifact | null
  features: ProductFeature[]
  tokens: StyleguideTokens | null
  /** The versions of the two documents that `features` and `tokens` were read from. */
  readVersions: { product: number | null; styleguide: number | null }
  /** The artifacts of this stage, by file name. */
  artifacts: Record<string, Artifact>
  /** What was asked for last. */
  scope: DesignScope | null
  /** How far the work on it is. */
  progress: Progress
  inventory: InventoryReadBack | null
  /** Where the design was imported from last. */
  source: DesignSource | null
  /** The design tools that one can be imported from. */
  sources: ImportOption[]
  /** The text of DESIGN.md. */
  description: string | null
  /** The text of DESIGN.md as it was last uploaded. */
  savedDescription: string | null
  /** The digests of all versions of DESIGN.md that runs have uploaded. */
  descriptions: string[]
  /** The design as this process has last read it from Pen.dev. */
  document: LivePen | null
  pen: PenStatus
  /** Grows whenever the pictures of the screens have to be loaded again. */
  thumbsVersion: number
  /** The design tool that wasn't there, and the number of the run that needed it. */
  missing: { tool: DesignTool; run: number } | null
}

export const blank = (): Omit<Stage04Memory, keyof StageRecord> => ({
  step: null,
  live: [],
  ...noStory(),
  productStage: null,
  product: null,
  styleguide: null,
  features: [],
  tokens: null,
  readVersions: { product: null, styleguide: null },
  artifacts: {},
  scope: null,
  progress: { step: 'asked' },
  inventory: null,
  source: null,
  sources: [],
  description: null,
  savedDescription: null,
  descriptions: [],
  document: null,
  pen: { installed: false, running: false, document: null, saved: null },
  thumbsVersion: 1,
  missing: null,
})

export function takeArtifacts(record: Stage04Memory, artifacts: Artifact[]): void {
  const { stages } = record.project
  record.productStage = stageOfKind(stages, 'features')
  if (record.productStage) record.product = featuresDocument(artifacts, record.productStage) ?? record.product
  const artifactNamed = (stage: Stage | null, name: string) =>
    currentArtifacts(artifacts, stage?.number).find(({ fileName }) => fileName === name)
  record.styleguide =
    artifactNamed(stageOfKind(stages, 'visual_identity'), 'styleguide.md') ?? record.styleguide
  for (const name of [DESIGN, DESCRIPTION]) {
    const ownArtifact = artifactNamed(record.stage, name)
    if (ownArtifact) record.artifacts = { ...record.artifacts, [name]: ownArtifact }
  }
}

// ── The log ──────────────────────────────────────────────────────────────────────────────────────────────────────

export function fold(record: Stage04Memory, line: LogLine): void {
  const event = eventOf(line)
  if (event) {
    record.progress = progressAfter(record.progress, event)
    EVENTS[event.type]?.(record, event, line.run)
  }
  foldStory(record, line, event, linesOf(sourceOf(record)))
}

const EVENTS: Record<string, (record: Stage04Memory, event: LogEvent, run: number) => void> = {
  inputs(record, { scope }) {
    record.scope = scope as DesignScope
  },
  source(record, { source }) {
    record.source = source as DesignSource
  },
  inventory(record, { type, sync, ...inventory }) {
    record.inventory = inventory as unknown as InventoryReadBack
    // The event may be a colleague's, and the pictures here are outdated then.
    record.thumbsVersion++
  },
  artifact(record, { file, sha256 }) {
    if (file === DESCRIPTION && typeof sha256 === 'string') {
      record.descriptions = [...record.descriptions, sha256]
    }
  },
  missing(record, { tool }, run) {
    record.missing = { tool: tool as DesignTool, run }
  },
}

// ── What follows from the record ─────────────────────────────────────────────────────────────────────────────────

export const modeOf = ({ stage }: Pick<StageRecord, 'stage'>): Stage04View['mode'] =>
  stage.mode === 'import' || stage.mode === 'single_page' ? stage.mode : 'flow'

/** Null unless the stage imports its design now: it may have done so before its template was changed. */
const sourceOf = (record: Stage04Memory): DesignSource | null =>
  modeOf(record) === 'import' ? record.source : null

/** Whether the design was imported from Figma. It stays there, and the stage has no design file. */
export const isInFigma = (record: Stage04Memory): boolean =>
  modeOf(record) === 'import' && record.source?.toolId === 'figma'

/** The failure when Pen.dev isn't installed. Without it nothing can be drawn, so no run begins. */
export const penMissingFailure = (): Failure =>
  newFailure(
    'missing',
    `Pen.dev isn’t installed on ${OS.thisDevice}. Set it up in Integrations.`,
    inIntegrations('pen_dev'),
  )

export const isPenMissing = (failure: Failure | null): boolean =>
  failure?.code === 'missing' && toolOf(wayOf(failure)) === 'pen_dev'

function missingTool(record: Stage04Memory, hasFailed: boolean): DesignTool | null {
  if (!hasFailed) return null
  // This failure comes before any run, so no run's log has it.
  if (isPenMissing(record.error)) return 'pen_dev'
  return record.missing?.run === newestRun(record)?.number ? (record.missing?.tool ?? null) : null
}

const pendingStage = ({ project, stage }: StageRecord): Stage | null =>
  firstPendingBefore(project.stages, stage.number)

export function phaseOf(record: Stage04Memory): Stage04Phase {
  if (isStageDone(record.stage)) return 'approved'
  if (pendingStage(record)) return 'locked'
  return record.inventory?.screens.length ? 'review' : 'not_started'
}

export const lockMessage = (record: Stage04Memory): string =>
  `Approve stage ${pad2(pendingStage(record)?.number ?? record.stage.number - 1)} first.`

export const coverage = (record: Stage04Memory): { gaps: Gap[]; covered: number } =>
  coverageOf(record.features, record.inventory?.screens ?? [], record.inventory?.gaps ?? [])

/** The folder has files of an agent whose turn was cut off, or whose screens weren't read back yet. */
export const isUnfinished = ({ progress: { step } }: Stage04Memory): boolean =>
  step === 'drawn' || step === 'drawing'

/** The inventory without the frames that the design has, and no agent has listed. */
export const listedIn = <I extends ScreensInventory<ShownScreen>>(inventory: I): I => ({
  ...inventory,
  screens: inventory.screens.filter(({ doubt }) => doubt !== 'unlisted'),
})

/** The screens to look for in the design: those that an agent has just listed, or else those that were read back last. */
export function listedScreens({ progress, inventory }: Stage04Memory): ScreensInventory {
  if (progress.step === 'drawn') return progress.list
  if (!inventory) throw new Error('Nobody has listed the screens yet.')
  return listedIn(inventory)
}

/** "Refunds — No screen covers it.", with `separator` between the feature and the note. */
export function describeGap(record: Stage04Memory, { featureId, note }: Gap, separator: string): string {
  const feature = record.features.find(({ id }) => id === featureId)
  return `${feature?.name ?? featureId}${separator}${note}`
}

/** The stage's documents, the design itself first. */
export const ownFiles = (record: Stage04Memory): (typeof DESIGN | typeof DESCRIPTION)[] =>
  isInFigma(record) ? [DESCRIPTION] : [DESIGN, DESCRIPTION]

export const ownArtifacts = (record: Stage04Memory): (Artifact | undefined)[] =>
  ownFiles(record).map(name => record.artifacts[name])

/** Whenever the screen is updated, the digest of DESIGN.md is asked for, and the text may be long. So the last one is remembered. */
const digests = new WeakMap<Stage04Memory, { text: string; digest: string }>()

function descriptionDigest(record: Stage04Memory): string | null {
  const { description: text } = record
  if (text === null) return null
  const lastDigest = digests.get(record)
  if (lastDigest?.text === text) return lastDigest.digest
  const digest = digestOf(text)
  digests.set(record, { text, digest })
  return digest
}

/** Whether a colleague has uploaded a newer DESIGN.md: the text of this computer's checkout is an earlier version then. */
export const hasOldDescription = (record: Stage04Memory): boolean =>
  record.descriptions.includes(descriptionDigest(record) ?? '') &&
  record.description !== record.savedDescription

function isUnsaved(record: Stage04Memory): boolean {
  const { [DESIGN]: design, [DESCRIPTION]: description } = record.artifacts
  const differs = (digest: string | null | undefined, saved: Artifact | undefined) =>
    Boolean(digest) && digest !== saved?.checksum
  return differs(record.inventory?.copy, design) || differs(descriptionDigest(record), description)
}

export function view(record: Stage04Memory): OwnView<'screen_flow'> {
  const pending = pendingStage(record)
  const source = sourceOf(record)
  const story = storyOf(record, linesOf(source))
  const { screens = [], flows = [], components = [], breakpoints = [] } = record.inventory ?? {}
  return {
    ...story,
    mode: modeOf(record),
    source,
    sources: record.sources,
    phase: phaseOf(record),
    pendingStage: pending && { number: pending.number, name: pending.name },
    product: record.product,
    featuresDoc: record.productStage ? featuresDocTitle(record.product, record.productStage) : 'PRODUCT.md',
    styleguide: record.styleguide,
    features: record.features,
    screens,
    flows,
    ...coverage(record),
    components,
    breakpoints,
    tokens: record.tokens,
    designMd: record.description,
    artifacts: record.artifacts,
    unsaved: isUnsaved(record),
    pen: record.pen,
    thumbsVersion: record.thumbsVersion,
    failedTool: missingTool(record, story.error !== null),
  }
}

export function waits(record: Stage04Memory): string | null {
  const phase = phaseOf(record)
  if (isBusy(record) || record.error) return null
  if (phase === 'review') return 'Your approval of the screens'
  return phase === 'not_started' && modeOf(record) === 'import' ? 'Your design to import' : null
}

/** The texts that people see on the stage's screen, without the pictures of the design. */
export const textsShown = (record: Stage04Memory): unknown[] => [
  record.inventory?.screens,
  record.inventory?.flows,
  coverage(record).gaps,
  descriptionDigest(record),
]

/** All that a click on "Approve" stands for: the texts, and the very drawing that the pictures were made from. */
export function approves(record: Stage04Memory): { what: string; pieces: unknown } | null {
  if (phaseOf(record) !== 'review') return null
  return { what: 'The screen flow', pieces: [...textsShown(record), record.inventory?.design] }
}
