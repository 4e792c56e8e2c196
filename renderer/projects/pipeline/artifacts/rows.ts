/** Everything that a project has produced, as rows by stage: its files, and the pull requests of its build phases. */
import { GitPullRequest } from 'lucide-react'
import { kindOf, makes, type StageKind } from '../../../../common/stage-kinds'
import type { ArtifactProducer } from '../../../../main/pipeline/files/producers'
import type { Artifact, Stage } from '../../../../main/session/records'
import { CODING_AGENTS, counted, formatBytes, toolName } from '../../../ui/format'
import type { KitIcon } from '../../../ui/kit'
import { stageAgent, stageTools, type ToolStatuses } from '../stages/rules'
import { byFile, extOf, fileDescription, iconOf, typeLabel } from './files'

/** What the rows need to know of a build phase. */
export interface BuildPhase {
  id: string
  number: number
  /** Only set for a phase of an iteration that is over. */
  iteration?: number
  name: string
  status: 'pending' | 'planning' | 'building' | 'review' | 'merged'
  pullRequest: { number: number; state: 'open' | 'merged' | 'closed'; draft: boolean } | null
  tasks: readonly { files: readonly string[] }[]
  commits: readonly { at: string }[]
  startedAt: string | null
  finishedAt: string | null
  agent: string | null
}

interface ImplementationPhases<Phase extends BuildPhase = BuildPhase> {
  stageNumber: number
  phases: readonly Phase[]
}

/** Who has made each file, by the artifact's id. Null while that is loading. */
export type Producers = Readonly<Record<string, ArtifactProducer>> | null

export const ARTIFACT_STATUS = {
  approved: { label: 'Approved', tone: 'success' },
  needs_review: { label: 'Needs review', tone: 'warning' },
  in_progress: { label: 'In progress', tone: 'accent' },
  superseded: { label: 'Superseded', tone: 'neutral' },
  closed: { label: 'Closed', tone: 'neutral' },
} as const

type ArtifactStatus = keyof typeof ARTIFACT_STATUS

interface Row {
  id: string
  stage: number
  name: string
  description: string
  type: string
  icon: KitIcon
  producedBy: string
  status: ArtifactStatus
  updatedAt: string | null
}

export type ArtifactRow<Phase extends BuildPhase = BuildPhase> = Row &
  ({ kind: 'file'; artifact: Artifact } | { kind: 'pull'; phase: Phase; nextPhase: Phase | null })

export interface ArtifactGroup<Phase extends BuildPhase = BuildPhase> {
  stage: number
  name: string
  rows: ArtifactRow<Phase>[]
}

/** An approval doesn't count while the stage is in review again. It still does when the stage only waits to run again. */
export function statusOf(
  { approval }: Pick<Artifact, 'approval'>,
  stage: Pick<Stage, 'status'> | null | undefined,
): 'approved' | 'needs_review' | 'superseded' {
  if (approval === 'superseded') return 'superseded'
  return approval === 'approved' && stage?.status !== 'needs_review' ? 'approved' : 'needs_review'
}

type ProducingStage = Pick<Stage, 'number' | 'kind' | 'tools'>

/** Whether the stage's files are written by an agent. For most of these kinds, that is the stage's coding agent. */
const isWrittenByAgent = (kind: StageKind | null) => makes(kind, 'documents', 'code')

const isDesignFile = (kind: StageKind | null, fileName: string) =>
  kind === 'screen_flow' && extOf(fileName) === 'pen'

/** Whether the stage alone doesn't tell who made the file: its run knows which agent did the work. */
export function producerFromRun(stage: ProducingStage | null | undefined, fileName: string): boolean {
  const kind = stage ? kindOf(stage) : null
  return isWrittenByAgent(kind) && !isDesignFile(kind, fileName)
}

/** The name of whoever made the file. `engine` is the tool that the run used, where that is known. */
export function producerOf(
  stage: ProducingStage | null | undefined,
  fileName: string,
  engine: string | null,
  statuses: ToolStatuses,
): string {
  if (!stage) return '—'
  const kind = kindOf(stage)
  if (kind === 'testing') return 'Plovin'
  if (isDesignFile(kind, fileName)) return toolName('pen_dev')

  const agent = engine && CODING_AGENTS.includes(engine) ? engine : stageAgent(stage.tools, statuses)
  const [firstTool] = stageTools(stage, statuses)
  if (kind === 'visual_identity') {
    if ((engine ?? firstTool) === 'chatgpt') return toolName('chatgpt')
    return toolName(extOf(fileName) === 'svg' ? 'plovin_platform' : agent)
  }
  if (isWrittenByAgent(kind)) return toolName(agent)
  return firstTool ? toolName(firstTool) : '—'
}

function producedBy(
  { id, fileName }: Artifact,
  stage: Stage | undefined,
  producers: Producers,
  statuses: ToolStatuses,
) {
  if (!producers && producerFromRun(stage, fileName)) return '…'
  const producer = producers?.[id]
  if (producer && !producer.runId) return 'Uploaded by hand'
  return producerOf(stage, fileName, producer?.engine ?? null, statuses)
}

function fileRow(
  artifact: Artifact,
  stage: Stage | undefined,
  producers: Producers,
  statuses: ToolStatuses,
): ArtifactRow<never> {
  const { fileName, currentVersion, sizeBytes } = artifact
  return {
    kind: 'file',
    id: artifact.id,
    stage: artifact.stageNumber,
    name: fileName,
    description: fileDescription(fileName) ?? `v${currentVersion} · ${formatBytes(sizeBytes)}`,
    type: typeLabel(artifact),
    icon: iconOf(artifact),
    producedBy: producedBy(artifact, stage, producers, statuses),
    status: statusOf(artifact, stage),
    updatedAt: artifact.updatedAt,
    artifact,
  }
}

/** How many files the tasks of a phase have changed. */
const phaseFiles = ({ tasks }: BuildPhase) => new Set(tasks.flatMap(({ files }) => files)).size

function pullStatus({ status, pullRequest, iteration }: BuildPhase): ArtifactStatus {
  if (status === 'merged' || pullRequest?.state === 'merged') return 'approved'
  // A pull request that is left open when its iteration is over counts as closed: nobody goes on with it.
  if (pullRequest?.state === 'closed' || iteration) return 'closed'
  return status === 'review' ? 'needs_review' : 'in_progress'
}

/** The row of a build phase's pull request. Null when the phase has none. */
export function pullRow<Phase extends BuildPhase>(
  stageNumber: number,
  phase: Phase,
  nextPhase: Phase | null,
  producer: string,
): ArtifactRow<Phase> | null {
  const pull = phase.pullRequest
  if (!pull) return null

  const phaseLabel = phase.iteration
    ? `Iteration ${phase.iteration}, phase ${phase.number}`
    : `Phase ${phase.number}`
  const state = pull.state === 'open' && pull.draft ? 'draft' : pull.state
  const files = phaseFiles(phase)
  const description = `${phase.name} · ${state}`

  return {
    kind: 'pull',
    id: `pr:${phase.id}`,
    stage: stageNumber,
    name: `PR #${pull.number} · ${phaseLabel}`,
    description: files ? `${description}, ${counted(files, 'file')}` : description,
    type: 'Pull request',
    icon: GitPullRequest,
    producedBy: producer,
    status: pullStatus(phase),
    updatedAt: phase.finishedAt ?? phase.commits.at(-1)?.at ?? phase.startedAt,
    phase,
    nextPhase,
  }
}

export function buildGroups<Phase extends BuildPhase>(
  stages: readonly Stage[],
  artifacts: readonly Artifact[],
  implementation: ImplementationPhases<Phase> | null,
  producers: Producers,
  statuses: ToolStatuses,
): ArtifactGroup<Phase>[] {
  const stageOf = (number: number) => stages.find(stage => stage.number === number)
  const rows: ArtifactRow<Phase>[] = artifacts
    .toSorted(byFile)
    .map(artifact => fileRow(artifact, stageOf(artifact.stageNumber), producers, statuses))
  if (implementation) {
    rows.push(...pullRows(implementation, stageOf(implementation.stageNumber), statuses))
  }

  const stageNumbers = [...new Set(rows.map(row => row.stage))].sort((a, b) => a - b)
  return stageNumbers.map(stage => ({
    stage,
    name: stageOf(stage)?.name ?? `Stage ${stage}`,
    rows: rows.filter(row => row.stage === stage),
  }))
}

/** Phases of the current iteration have no `iteration`. They come last. */
const iterationOf = ({ iteration = Number.MAX_SAFE_INTEGER }: BuildPhase) => iteration
const byIterationAndNumber = (one: BuildPhase, other: BuildPhase) =>
  iterationOf(one) - iterationOf(other) || one.number - other.number

function pullRows<Phase extends BuildPhase>(
  { stageNumber, phases }: ImplementationPhases<Phase>,
  stage: Stage | undefined,
  statuses: ToolStatuses,
) {
  const sortedPhases = phases.toSorted(byIterationAndNumber)
  return sortedPhases.flatMap((phase, index) => {
    const producer = producerOf(stage, '', phase.agent, statuses)
    return pullRow(stageNumber, phase, sortedPhases[index + 1] ?? null, producer) ?? []
  })
}

export type ArtifactFilter = 'all' | 'approved' | 'needs_review'

export const matchesFilter = ({ status }: Pick<ArtifactRow, 'status'>, filter: ArtifactFilter) =>
  filter === 'all' || status === filter
