// What stage 03 knows of a project: the directions on show, what the user has made of them, and how far a generation has
// got.

import { stageOfKind } from '../../../../common/stage-kinds'
import { haltOf } from '../../../../common/whose-turn'
import type { Failure } from '../../../core/result'
import { failureOfRun, firstPendingBefore, isStageDone } from '../../../pipeline'
import type { Artifact, Stage } from '../../../session/records'
import { current } from '../../common/documents'
import type { Step } from '../../common/record'
import { newestRun, type StageRecord } from '../../common/record'
import { SOMEBODY_STOPPED } from '../../common/runs'
import { featuresDocTitle, featuresDocument } from '../../definition'
import { noStory, type WithStory } from '../story'
import type { LogoUpload } from './brand-kit'
import { defaultBrief } from './brief'
import { DIRECTION_IDS, IDENTITY_DIR, type IdentityProposal } from './document'
import { filesOf, type IdentityFile, logosOf } from './files'
import type { KnownLogos } from './logos-once'
import type {
  BrandKit,
  DesignTokens,
  DirectionId,
  IdentityBrief,
  IdentityDecision,
  IdentityEngine,
  IdentityTask,
  LogoDirection,
  ShownDirection,
  Stage03Phase,
  Stage03View,
  Stage03Working,
} from './records'

/** A generation, as it was asked for. */
export interface Asked {
  /** The number of the run that it goes on in. */
  run: number
  brief: IdentityBrief
  feedback: string | null
  /** Null: all directions. */
  scope: DirectionId | null
  task: IdentityTask
  kit: BrandKit | null
  engine: IdentityEngine
  /** Why it isn't the preferred one. */
  engineNote: string | null
}

/** An agent's turn that was begun for it. */
export interface Turn {
  engine: IdentityEngine
  /** Where its files are. */
  device: string
  /** Digests of what stood in them before, by their paths. */
  old: Record<string, string>
}

/** What the generation has come to: none of it is paid for twice. */
export interface Progress {
  proposal: IdentityProposal
  /** Who has written it. */
  engine: IdentityEngine
  drawn: Partial<Record<DirectionId, LogoDirection>>
}

/** With the pictures that belong to it, until they are in the repository. */
export interface IdentityStep extends Step {
  wants: Pick<Asked, 'feedback' | 'scope' | 'task'>
  uploads?: (Pick<LogoUpload, 'name' | 'ext'> & { base64: string })[]
  /** What was drawn before it stopped: in the folder others may be at work by now. */
  marks?: Partial<Record<DirectionId, string>>
}

/** As the log has it. */
export type Decided = IdentityDecision & {
  /** How many approvals whoever made it knew of. */
  approvals?: number
}

type ById<T> = Partial<Record<DirectionId, T>>

export interface Stage03Memory extends WithStory {
  step: IdentityStep | null
  working: Stage03Working | null
  specStage: Stage | null
  productStage: Stage | null
  spec: Artifact | null
  product: Artifact | null
  /** The stage's own, by file name. */
  artifacts: Record<string, Artifact>
  asked: Asked | null
  /** The directions that were asked for are still to come. */
  isDue: boolean
  turn: Turn | null
  progress: Progress | null
  generations: number
  directions: ById<LogoDirection>
  /** These tokens take the place of a direction's own. */
  edits: ById<DesignTokens>
  chosen: DirectionId | null
  /** How often all that was approved by a person. */
  approvals: number
  /** With what the agent has found out. */
  brief: IdentityBrief | null
  samples: Stage03View['samples']
  logos: KnownLogos
  noImages: boolean
}

export const blank = (): Omit<Stage03Memory, keyof StageRecord> => ({
  step: null,
  live: [],
  ...noStory(),
  specStage: null,
  productStage: null,
  spec: null,
  product: null,
  artifacts: {},
  asked: null,
  isDue: false,
  turn: null,
  progress: null,
  generations: 0,
  directions: {},
  edits: {},
  chosen: null,
  approvals: 0,
  brief: null,
  samples: null,
  logos: {},
  noImages: false,
})

export function place(record: Stage03Memory, artifacts: Artifact[]): void {
  const { stages } = record.project
  record.specStage = stageOfKind(stages, 'premise')
  record.productStage = stageOfKind(stages, 'features')
  const specs = current(artifacts, record.specStage?.number).filter(({ fileName }) => fileName === 'SPEC.md')
  record.spec = specs[0] ?? record.spec
  record.product = (record.productStage && featuresDocument(artifacts, record.productStage)) ?? record.product
  // The newest comes last, and stays.
  const own = current(artifacts, record.stage.number).toReversed()
  record.artifacts = {
    ...record.artifacts,
    ...Object.fromEntries(own.map(artifact => [artifact.fileName, artifact])),
  }
}

// ── What follows from it ─────────────────────────────────────────────────────────────────────────────────────────

export const directionsShown = ({ directions }: Stage03Memory): LogoDirection[] =>
  DIRECTION_IDS.flatMap(id => directions[id] ?? [])

export function phaseOf(record: Stage03Memory): Stage03Phase {
  if (isStageDone(record.stage)) return 'approved'
  if (firstPendingBefore(record.project.stages, record.stage.number)) return 'locked'
  return directionsShown(record).length ? 'review' : 'not_started'
}

/** Where there is only one, nobody needs to choose it. */
export function selectedOf(record: Stage03Memory): DirectionId | null {
  const shown = directionsShown(record)
  const chosen = shown.find(({ id }) => id === record.chosen) ?? (shown.length === 1 ? shown[0] : null)
  return chosen?.id ?? null
}

export const briefOf = (record: Stage03Memory): IdentityBrief =>
  record.brief ?? record.asked?.brief ?? defaultBrief(record.project.name)

export const tokensOf = (record: Stage03Memory, { id, tokens }: LogoDirection): DesignTokens =>
  record.edits[id] ?? tokens

const shownDirection = (record: Stage03Memory, direction: LogoDirection): ShownDirection => {
  const { id, name, summary, rationale, imageBy } = direction
  const tokens = tokensOf(record, direction)
  const { ink, ...svg } = logosOf(direction, tokens, briefOf(record).brandName)
  return { id, name, summary, rationale, tokens, edited: id in record.edits, svg, ink, imageBy }
}

export const shownDirections = (record: Stage03Memory): ShownDirection[] =>
  directionsShown(record).map(direction => shownDirection(record, direction))

/** The files of the selected direction, else of the first. */
export function deliverablesOf(record: Stage03Memory): IdentityFile[] {
  const shown = directionsShown(record)
  const direction = shown.find(({ id }) => id === selectedOf(record)) ?? shown[0]
  return direction ? filesOf(direction, tokensOf(record, direction), briefOf(record)) : []
}

export const DELIVERABLES = ['logo.svg', 'logo-mono.svg', 'logo-inverse.svg', 'styleguide.md']

export const filePath = (fileName: string): string => `${IDENTITY_DIR}/${fileName}`

export const isSaved = (record: Stage03Memory, { fileName, sha256 }: IdentityFile): boolean =>
  record.artifacts[fileName]?.checksum === sha256

export const featuresDoc = (record: Stage03Memory): string =>
  record.productStage
    ? featuresDocTitle(record.product, record.productStage)
    : (record.product?.fileName ?? 'PRODUCT.md')

/** The user begins with a brand of their own, which only they have. */
export const needsBrand = ({ stage }: StageRecord): boolean => stage.mode === 'brand_kit'

/** Why the stage has come to nothing. Whoever had begun it may not be here, and others must see that it can go on. */
export function unfinished({ runs, asked, stage }: Stage03Memory): Failure | null {
  const run = newestRun({ runs })
  const isOver = run?.status === 'failed' || run?.status === 'canceled'
  const hasResult = !['not_started', 'failed'].includes(stage.status)
  if (!isOver || hasResult || run.number !== asked?.run) return null
  return (haltOf(run) !== 'stopped' && failureOfRun(run)) || SOMEBODY_STOPPED
}
