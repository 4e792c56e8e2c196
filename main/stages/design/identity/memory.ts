// What stage 03 knows of a project: the directions on show, what the user has made of them, and how far a generation has
// got.

import { stageOfKind } from '../../../../common/stage-kinds'
import { haltOf } from '../../../../common/whose-turn'
import type { Failure } from '../../../core/result'
import { failureOfRun, firstPendingBefore, isStageDone } from '../../../pipeline'
import type { Artifact, Stage } from '../../../session/records'
import { currentArtifacts } from '../../common/documents'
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

/** What the newest generation was asked to make, and who makes it. */
export interface IdentityInputs {
  /** The number of the run that works on it. */
  run: number
  brief: IdentityBrief
  feedback: string | null
  /** The one direction that is made anew. Null: all of them. */
  scope: DirectionId | null
  task: IdentityTask
  kit: BrandKit | null
  engine: IdentityEngine
  /** Why that isn't the preferred one. Null: it is. */
  engineNote: string | null
}

/** The last turn that an agent has begun for the generation. */
export interface Turn {
  engine: IdentityEngine
  /** The id of the computer that has the turn's files. */
  device: string
  /** Digests of the files that were there before the turn, by their paths. What still has its digest isn't the turn's work. */
  old: Record<string, string>
}

/** What the generation has made so far. It is kept after a stop, so that nobody pays for it twice. */
export interface Progress {
  proposal: IdentityProposal
  /** Who has written the proposal. */
  engine: IdentityEngine
  /** The directions that have their marks. */
  drawn: Partial<Record<DirectionId, LogoDirection>>
}

/** A request that is carried out, with the pictures that belong to it until they are in the repository. */
export interface IdentityStep extends Step {
  wants: Pick<IdentityInputs, 'feedback' | 'scope' | 'task'>
  uploads?: (Pick<LogoUpload, 'name' | 'ext'> & { base64: string })[]
  /** The marks that were drawn before it stopped, in base64. They can't stay in the folder, where other stages may work next. */
  marks?: Partial<Record<DirectionId, string>>
}

/** A decision with the number of approvals that its computer knew of: one from before the newest approval doesn't count. */
export type LoggedDecision = IdentityDecision & { approvals?: number }

type ById<T> = Partial<Record<DirectionId, T>>

export interface Stage03Memory extends WithStory {
  step: IdentityStep | null
  working: Stage03Working | null
  specStage: Stage | null
  productStage: Stage | null
  spec: Artifact | null
  product: Artifact | null
  /** The artifacts of this stage, by file name. */
  artifacts: Record<string, Artifact>
  inputs: IdentityInputs | null
  /** The directions that `inputs` asks for aren't made yet. */
  areDirectionsDue: boolean
  turn: Turn | null
  progress: Progress | null
  /** How many generations have come to their end. */
  generations: number
  directions: ById<LogoDirection>
  /** The tokens that the user has edited: they take the place of a direction's own. */
  edits: ById<DesignTokens>
  chosen: DirectionId | null
  /** How often the identity was approved in this iteration. */
  approvals: number
  /** The user's brief, with the agent's answers to what they had left open. Null before the first generation. */
  brief: IdentityBrief | null
  samples: Stage03View['samples']
  logos: KnownLogos
  /** The last request couldn't begin, or go on, since nobody here can draw marks. */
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
  inputs: null,
  areDirectionsDue: false,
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

export function takeArtifacts(record: Stage03Memory, artifacts: Artifact[]): void {
  const { stages } = record.project
  record.specStage = stageOfKind(stages, 'premise')
  record.productStage = stageOfKind(stages, 'features')
  const specs = currentArtifacts(artifacts, record.specStage?.number).filter(
    ({ fileName }) => fileName === 'SPEC.md',
  )
  record.spec = specs[0] ?? record.spec
  record.product = (record.productStage && featuresDocument(artifacts, record.productStage)) ?? record.product
  // Oldest first: where two artifacts have the same file name, `fromEntries` keeps the last one.
  const ownArtifacts = currentArtifacts(artifacts, record.stage.number).toReversed()
  record.artifacts = {
    ...record.artifacts,
    ...Object.fromEntries(ownArtifacts.map(artifact => [artifact.fileName, artifact])),
  }
}

// ── What follows from the record ─────────────────────────────────────────────────────────────────────────────────

export const currentDirections = ({ directions }: Stage03Memory): LogoDirection[] =>
  DIRECTION_IDS.flatMap(id => directions[id] ?? [])

export function phaseOf(record: Stage03Memory): Stage03Phase {
  if (isStageDone(record.stage)) return 'approved'
  if (firstPendingBefore(record.project.stages, record.stage.number)) return 'locked'
  return currentDirections(record).length ? 'review' : 'not_started'
}

/** The direction that the user has chosen. Where there is only one, it counts as chosen. */
export function selectedOf(record: Stage03Memory): DirectionId | null {
  const shown = currentDirections(record)
  const chosen = shown.find(({ id }) => id === record.chosen) ?? (shown.length === 1 ? shown[0] : null)
  return chosen?.id ?? null
}

export const briefOf = (record: Stage03Memory): IdentityBrief =>
  record.brief ?? record.inputs?.brief ?? defaultBrief(record.project.name)

export const tokensOf = (record: Stage03Memory, { id, tokens }: LogoDirection): DesignTokens =>
  record.edits[id] ?? tokens

const shownDirection = (record: Stage03Memory, direction: LogoDirection): ShownDirection => {
  const { id, name, summary, rationale, imageBy } = direction
  const tokens = tokensOf(record, direction)
  const { ink, ...svg } = logosOf(direction, tokens, briefOf(record).brandName)
  return { id, name, summary, rationale, tokens, edited: id in record.edits, svg, ink, imageBy }
}

export const shownDirections = (record: Stage03Memory): ShownDirection[] =>
  currentDirections(record).map(direction => shownDirection(record, direction))

/** The files that later stages read: those of the selected direction, or of the first while none is selected. */
export function deliverablesOf(record: Stage03Memory): IdentityFile[] {
  const shown = currentDirections(record)
  const direction = shown.find(({ id }) => id === selectedOf(record)) ?? shown[0]
  return direction ? filesOf(direction, tokensOf(record, direction), briefOf(record)) : []
}

export const DELIVERABLES = ['logo.svg', 'logo-mono.svg', 'logo-inverse.svg', 'styleguide.md']

export const filePath = (fileName: string): string => `${IDENTITY_DIR}/${fileName}`

export const isSaved = (record: Stage03Memory, { fileName, sha256 }: IdentityFile): boolean =>
  record.artifacts[fileName]?.checksum === sha256

/** The name of the features document's file, which may still have to be written. */
export const featuresDoc = (record: Stage03Memory): string =>
  record.productStage
    ? featuresDocTitle(record.product, record.productStage)
    : (record.product?.fileName ?? 'PRODUCT.md')

/** The stage begins with the user's own brand, so that nobody can start it but the user. */
export const needsBrand = ({ stage }: StageRecord): boolean => stage.mode === 'brand_kit'

/**
 * Why the newest run has ended without a result. Null: it hasn't. Its computer may be another one, and people must see here as well that
 * the work can go on.
 */
export function whyUnfinished({ runs, inputs, stage }: Stage03Memory): Failure | null {
  const run = newestRun({ runs })
  const isOver = run?.status === 'failed' || run?.status === 'canceled'
  const hasResult = !['not_started', 'failed'].includes(stage.status)
  if (!isOver || hasResult || run.number !== inputs?.run) return null
  return (haltOf(run) !== 'stopped' && failureOfRun(run)) || SOMEBODY_STOPPED
}
