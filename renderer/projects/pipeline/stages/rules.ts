/** What every screen says of a stage, and why it can't be started or approved right now. */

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
import { askedAt, haltOf, standingOf } from '../../../../common/whose-turn'
import type { Artifact, PipelineTemplate, Project, Run, Stage } from '../../../../main/session/records'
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

/** Null until they are known. Until then, no stage is said to lack a tool. */
export type ToolStatuses = ToolsHere | null

const NO_TOOLS: ToolsHere = new Map()

/** The coding agent that a stage with these tools runs. */
export const stageAgent = (tools: readonly string[], statuses: ToolStatuses) =>
  workerOf(tools, statuses ?? NO_TOOLS)

/** The tools that the stage will really use, in the order in which they are shown. `agent` is its coding agent. */
export function stageTools(
  stage: Pick<Stage, 'tools' | 'number' | 'kind'>,
  statuses: ToolStatuses = null,
  agent: string = stageAgent(stage.tools, statuses),
): string[] {
  const { tools } = stage
  const kind = kindOf(stage)
  if (!kind || makes(kind, 'deployment')) return tools
  if (kind === 'visual_identity') {
    const canUseChatGpt = tools.includes('chatgpt') && !lackOfChatGpt(statuses ?? NO_TOOLS)
    return canUseChatGpt ? ['chatgpt'] : [agent, 'plovin_platform']
  }
  // The platform has no part of its own here: it serves models to some agents, whose names say so.
  const otherTools = tools.filter(tool => !CODING_AGENTS.includes(tool) && tool !== 'plovin_platform')
  return kind === 'testing' ? [...otherTools, agent] : [agent, ...otherTools]
}

/** The stages that a project made from this template would have. */
export const numbered = (template: Pick<PipelineTemplate, 'stages'> | null | undefined) =>
  (template?.stages ?? []).map((stage, index) => ({ ...stage, number: index + 1 }))

/** The stages that a tool is for: those that ask for it, whether or not it works now, and those that it stands in at. */
export const stagesUsing = (
  toolId: string,
  stages: readonly Pick<Stage, 'tools' | 'number' | 'kind'>[],
  statuses: ToolStatuses,
): Pick<Stage, 'number' | 'kind'>[] =>
  stages.filter(stage => [...stageTools(stage), ...stageTools(stage, statuses)].includes(toolId))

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
  const standing = stage ? ` · ${stage.name} ${standingPhrase(stage)}` : ''
  return `${iteration}Stage ${currentStage} of ${stages.length}${standing}${paused ? ' · paused' : ''}`
}

/** "in progress", or "waits for your answers" */
function standingPhrase(stage: Stage): string {
  const awaited = askedAt(stage)
  return awaited ? `waits for ${uncapitalized(awaited)}` : STATUS_PHRASE[standingOf(stage)]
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

const GATES_WITHOUT_APPROVAL: Partial<Record<Stage['gateMode'], string>> = {
  auto: 'continues on its own as soon as the output is ready',
  pause_on_failure: 'continues on its own when it passes; pauses and notifies you when it fails',
}

type GatedStage = Pick<Stage, 'number' | 'kind' | 'gateMode'>

/**
 * How the stage's gate opens without a person. Undefined for a gate that needs one, as that of a release to production
 * always does, whatever its mode.
 */
export const howGateOpens = (stage: GatedStage) =>
  kindOf(stage) === 'deploy_production' ? undefined : GATES_WITHOUT_APPROVAL[stage.gateMode]

/** What the stage's gate asks for. */
export function gateText(stage: GatedStage): string {
  const kind = kindOf(stage)
  return howGateOpens(stage) ?? (kind ? APPROVAL_RULE[kind] : 'you approve the output')
}

/** "Run #9 · started 6 min ago by Ines Moreau" */
export function runSummary(
  run: Pick<
    Run,
    'number' | 'status' | 'error' | 'startedAt' | 'finishedAt' | 'durationMs' | 'trigger' | 'triggeredBy'
  >,
  relativeTime: (time: string) => string,
  memberName: string | null = null,
): string {
  const parts = [`Run #${run.number}`]
  const phrase = RUN_STATUS_PHRASE[haltOf(run) === 'interrupted' ? 'interrupted' : run.status]
  if (run.status === 'running' && run.startedAt) {
    parts.push(`started ${relativeTime(run.startedAt)}`)
  } else if (run.finishedAt && run.status !== 'queued') {
    parts.push(`${phrase} ${relativeTime(run.finishedAt)}`)
    if (run.durationMs != null) parts.push(formatDuration(run.durationMs))
  } else {
    parts.push(phrase)
  }
  const facts = parts.join(' · ')
  return run.status === 'canceled' ? facts : `${facts} ${startedBy(run, memberName)}`
}

/** Records name a person by their member id, "mbr_4fK2…", or simply by name. */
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
  /** Why the stage can't start now. Null: it can. */
  reason: string | null
  /** The tool that is in the way, if it is one. */
  toolId?: string
}

/** What keeps a stage from being started. Null for one that nobody needs to start, as it is at work or done. */
export function startBlock(
  project: { stages: readonly Pick<Stage, 'number' | 'status'>[]; paused: boolean },
  stage: Pick<Stage, 'number' | 'kind' | 'status' | 'stale' | 'tools'>,
  online: boolean,
  statuses: ToolStatuses = null,
): StartBlock | null {
  if (stage.status !== 'not_started' && stage.status !== 'failed') return null
  if (stage.stale) return { reason: 'This stage is stale: re-approve the earlier stage first.' }
  const openStage = project.stages.find(({ number, status }) => number < stage.number && status !== 'done')
  if (openStage) return { reason: approveFirst(openStage.number) }
  if (project.paused) return { reason: 'The pipeline is paused. Resume it to start a stage.' }
  if (!online) return { reason: NEEDS_CONNECTION }
  return missingFor(stage, statuses) ?? { reason: null }
}

/**
 * What a stage lacks: a tool needs attention, or nothing on this computer can do its work. Null when the stage can be done,
 * or when its own screen says what it lacks.
 */
export function missingFor(
  stage: Pick<Stage, 'number' | 'kind' | 'tools'>,
  statuses: ToolStatuses,
): { reason: string; toolId: string } | null {
  const [blockingTool] = blockingTools(stage, toolId => statuses?.get(toolId)?.status)
  if (blockingTool) return { reason: heldReason(blockingTool), toolId: blockingTool.toolId }
  if (!statuses || traitsOf(kindOf(stage))?.worksWithoutTools) return null
  const [lack] = whoCan(stage, statuses).lacks
  return lack ? { reason: lackText(lack), toolId: lack.toolId } : null
}

/** Whether starting this stage is the project's next step: it hasn't begun, and nothing keeps it from that. */
export const startsNext = ({ status }: Pick<Stage, 'status'>, block: StartBlock | null): boolean =>
  status === 'not_started' && block?.reason === null

const approveFirst = (stageNumber: number) => `Approve stage ${pad2(stageNumber)} first.`

const NOTHING_TO_APPROVE: Partial<Record<Stage['status'], string>> = {
  running: 'The stage is still working. Approve it once its output is ready for review.',
  queued: 'The stage is still working. Approve it once its output is ready for review.',
  failed: 'The last run failed. Run the stage again, then review its output.',
  not_started: 'Nothing to approve yet: run the stage first.',
}

/** Why the stage can't be approved now, or null. `pendingBefore` is the number of a stage that has to be approved first. */
export function approveBlock(
  { stale, status }: Pick<Stage, 'stale' | 'status'>,
  pendingBefore: number | null = null,
): string | null {
  if (stale) {
    return 'This stage is stale: an earlier artifact changed. Re-approve that stage, then run this one again.'
  }
  return pendingBefore ? approveFirst(pendingBefore) : (NOTHING_TO_APPROVE[status] ?? null)
}
