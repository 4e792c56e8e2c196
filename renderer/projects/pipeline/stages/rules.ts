/** What is said of a stage, and why it can't be started or approved right now: the same on every screen. */

import { kindOf, makes, traitsOf } from '../../../../common/stage-kinds'
import { uncapitalized } from '../../../../common/texts'
import {
  blockingTools,
  lackOfChatGpt,
  lackText,
  type ToolsHere,
  whoCan,
  workerOf,
} from '../../../../common/who-can'
import { askedAt, shownStatus } from '../../../../common/whose-turn'
import type { Artifact, Project, Run, Stage } from '../../../../main/session/records'
import { NEEDS_CONNECTION } from '../../../ui/data'
import {
  APPROVAL_RULE,
  CODING_AGENTS,
  endOf,
  formatDuration,
  heldReason,
  NON_FILE_OUTPUT,
  pad2,
  RUN_STATUS_PHRASE,
  STATUS_PHRASE,
} from '../../../ui/format'

/** Null until they are known, and then no tool is held against a stage. */
export type ToolStatuses = ToolsHere | null

const UNKNOWN: ToolsHere = new Map()

/** The coding agent that a stage with these tools runs. */
export const stageAgent = (tools: readonly string[], statuses: ToolStatuses) =>
  workerOf(tools, statuses ?? UNKNOWN)

/** The tools that the stage will really use, in the order in which they are shown. */
export function stageTools(
  stage: Pick<Stage, 'tools' | 'number' | 'kind'>,
  statuses: ToolStatuses = null,
  agent: string = stageAgent(stage.tools, statuses),
): string[] {
  const { tools } = stage
  const kind = kindOf(stage)
  if (!kind || makes(kind, 'deployment')) return tools
  if (kind === 'visual_identity') {
    const designs = tools.includes('chatgpt') && !lackOfChatGpt(statuses ?? UNKNOWN)
    return designs ? ['chatgpt'] : [agent, 'plovin_platform']
  }
  const others = tools.filter(tool => !CODING_AGENTS.includes(tool))
  return kind === 'testing' ? [...others, agent] : [agent, ...others]
}

/** "Stage 7 of 10 · Testing in progress" */
export function progressLabel(
  project: Pick<Project, 'pipelineKind' | 'iteration' | 'stages' | 'state' | 'currentStage' | 'paused'>,
): string {
  const { stages, currentStage, paused } = project
  const iteration = project.pipelineKind === 'loop' ? `Iteration ${project.iteration || 1} · ` : ''
  if (project.state === 'in_production') {
    return `${iteration}Stage ${stages.length} of ${stages.length} · ${endOf(stages.at(-1))}`
  }
  const stage = stages.find(({ number }) => number === currentStage)
  const asked = stage && askedAt(stage)
  const phrase = asked ? `waits for ${uncapitalized(asked)}` : stage && STATUS_PHRASE[shownStatus(stage)]
  const doing = stage ? ` · ${stage.name} ${phrase}` : ''
  return `${iteration}Stage ${currentStage} of ${stages.length}${doing}${paused ? ' · paused' : ''}`
}

export interface StageOutput {
  label: string
  kind: 'file' | 'repo' | 'url'
}

/** What the stage has produced, or will. */
export function stageOutput(
  stage: Pick<Stage, 'number' | 'kind' | 'artifactName'>,
  artifacts: readonly Pick<Artifact, 'stageNumber' | 'approval' | 'fileName'>[],
): StageOutput {
  const files = artifacts.filter(
    ({ stageNumber, approval }) => stageNumber === stage.number && approval !== 'superseded',
  )
  if (files.length) return { label: files.map(({ fileName }) => fileName).join(' + '), kind: 'file' }
  if (stage.artifactName) return { label: stage.artifactName, kind: 'file' }
  const kind = kindOf(stage)
  return (kind && NON_FILE_OUTPUT[kind]) || { label: '—', kind: 'file' }
}

const OPENS_BY_ITSELF: Partial<Record<Stage['gateMode'], string>> = {
  auto: 'continues on its own as soon as the output is ready',
  pause_on_failure: 'continues on its own when it passes; pauses and notifies you when it fails',
}

type Gated = Pick<Stage, 'number' | 'kind' | 'gateMode'>

/** How the gate opens without a person; never for a release to production, whatever its gate says. */
export const opensByItself = (stage: Gated) =>
  kindOf(stage) === 'deploy_production' ? undefined : OPENS_BY_ITSELF[stage.gateMode]

/** What the stage's gate asks for. */
export function gateText(stage: Gated): string {
  const kind = kindOf(stage)
  return opensByItself(stage) ?? (kind ? APPROVAL_RULE[kind] : 'you approve the output')
}

/** "Run #9 · started 6 min ago by Ines Moreau" */
export function runSummary(
  run: Pick<Run, 'number' | 'status' | 'startedAt' | 'finishedAt' | 'durationMs' | 'trigger' | 'triggeredBy'>,
  relativeTime: (time: string) => string,
  memberName: string | null = null,
): string {
  const parts = [`Run #${run.number}`]
  if (run.status === 'running' && run.startedAt) {
    parts.push(`started ${relativeTime(run.startedAt)}`)
  } else if (run.finishedAt && run.status !== 'queued') {
    parts.push(`${RUN_STATUS_PHRASE[run.status]} ${relativeTime(run.finishedAt)}`)
    if (run.durationMs != null) parts.push(formatDuration(run.durationMs))
  } else {
    parts.push(RUN_STATUS_PHRASE[run.status])
  }
  const facts = parts.join(' · ')
  return run.status === 'canceled' ? facts : `${facts} ${startedBy(run, memberName)}`
}

/** Anything else that stands for a person is a name. */
export const isMemberId = (id: string) => /^[a-z]+_[A-Za-z0-9_-]{8,}$/.test(id)

function startedBy(
  { trigger, triggeredBy }: Pick<Run, 'trigger' | 'triggeredBy'>,
  memberName: string | null,
) {
  if (trigger === 'auto') return 'automatically'
  const name = memberName ?? (triggeredBy && !isMemberId(triggeredBy) ? triggeredBy : null)
  return name ? `by ${name}` : 'manually'
}

export interface StartBlock {
  /** Null: the stage may start. */
  reason: string | null
  /** The tool that holds the stage. */
  toolId?: string
}

/** Null for a stage that has nothing to start. */
export function startBlock(
  project: { stages: readonly Pick<Stage, 'number' | 'status'>[]; paused: boolean },
  stage: Pick<Stage, 'number' | 'kind' | 'status' | 'stale' | 'tools'>,
  online: boolean,
  statuses: ToolStatuses = null,
): StartBlock | null {
  if (stage.status !== 'not_started' && stage.status !== 'failed') return null
  if (stage.stale) return { reason: 'This stage is stale: re-approve the earlier stage first.' }
  const earlier = project.stages.find(({ number, status }) => number < stage.number && status !== 'done')
  if (earlier) return { reason: approveFirst(earlier.number) }
  if (project.paused) return { reason: 'The pipeline is paused. Resume it to start a stage.' }
  if (!online) return { reason: NEEDS_CONNECTION }
  return missingFor(stage, statuses) ?? { reason: null }
}

/** A tool that needs attention, or nobody here who can do it. Null: the stage can be done, or says itself what it lacks. */
export function missingFor(
  stage: Pick<Stage, 'number' | 'kind' | 'tools'>,
  statuses: ToolStatuses,
): { reason: string; toolId: string } | null {
  const [held] = blockingTools(stage, toolId => statuses?.get(toolId)?.status)
  if (held) return { reason: heldReason(held), toolId: held.toolId }
  if (!statuses || traitsOf(kindOf(stage))?.worksWithoutTools) return null
  const [lack] = whoCan(stage, statuses).lacks
  return lack ? { reason: lackText(lack), toolId: lack.toolId } : null
}

/** The stage has never run, and nothing holds it: starting it is what leads on. */
export const startsNext = ({ status }: Pick<Stage, 'status'>, block: StartBlock | null): boolean =>
  status === 'not_started' && block?.reason === null

const approveFirst = (stageNumber: number) => `Approve stage ${pad2(stageNumber)} first.`

const NOTHING_TO_APPROVE: Partial<Record<Stage['status'], string>> = {
  running: 'The stage is still working. Approve it once its output is ready for review.',
  queued: 'The stage is still working. Approve it once its output is ready for review.',
  failed: 'The last run failed. Run the stage again, then review its output.',
  not_started: 'Nothing to approve yet: run the stage first.',
}

/** Why the stage can't be approved; `pendingBefore` is an earlier stage that has to be approved before it. */
export function approveBlock(
  { stale, status }: Pick<Stage, 'stale' | 'status'>,
  pendingBefore: number | null = null,
): string | null {
  if (stale) {
    return 'This stage is stale: an earlier artifact changed. Re-approve that stage, then run this one again.'
  }
  return pendingBefore ? approveFirst(pendingBefore) : (NOTHING_TO_APPROVE[status] ?? null)
}
