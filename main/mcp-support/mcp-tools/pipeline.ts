// Stages, their runs, and what they have made.

import { z } from 'zod'
import { RUN_STATUSES } from '../../../common/runs'
import { kindOf } from '../../../common/stage-kinds'
import { programName } from '../../../common/texts'
import { askedAt } from '../../../common/whose-turn'
import { fail, ok, type Result } from '../../core/result'
import { cancelRun, driverOf, waitsFor } from '../../pipeline'
import { getArtifactContent, getArtifacts, getProject, getRun, listRuns } from '../../session'
import type { Stage } from '../../session/records'
import { pad2 } from '../../stages/common/record'
import { clip } from '../../team'
import { confirmDestructive } from './confirm'
import { projectId, runId, stageNumber } from './fields'
import { openQuestions } from './questions'
import { tellRunLog } from './run-log'
import { startStage } from './start-stage'
import { registering, tool } from './tool'

const NOT_BEGUN: readonly Stage['status'][] = ['not_started', 'queued']
const IN_TALK: readonly Stage['status'][] = ['running', 'needs_review']

/**
 * A look may begin work: so only what is in memory already counts, while the stage still stands like that, or else what the services
 * were told.
 */
function waitingOf(stage: Stage): string | null {
  const kind = kindOf(stage)
  const view = kind && !NOT_BEGUN.includes(stage.status) ? driverOf(kind)?.peek(stage.projectId) : null
  return view?.stage.status === stage.status ? waitsFor(view) : askedAt(stage)
}

async function stageState(stage: Stage) {
  const premise = kindOf(stage) === 'premise' && IN_TALK.includes(stage.status) ? driverOf('premise') : null
  // A look at this one begins nothing, and its questions are there again only after one.
  await premise?.state(stage.projectId)
  const waitsFor = waitingOf(stage)
  const asks = waitsFor ? premise?.peek(stage.projectId) : null
  return { ...factsOf(stage), waitsFor, questions: asks ? openQuestions(asks.conversation) : [] }
}

const factsOf = ({
  number,
  name,
  kind,
  status,
  stale,
  artifactName,
  currentRunId,
  lastRunAt,
  gate,
}: Stage) => ({
  number,
  name,
  kind: kind ?? null,
  status,
  stale,
  artifactName: artifactName ?? null,
  currentRunId: currentRunId ?? null,
  lastRunAt: lastRunAt ?? null,
  gate,
  pendingGate: status === 'needs_review' || Boolean(gate && !gate.satisfied && !NOT_BEGUN.includes(status)),
})

interface Wanted {
  artifactId?: string
  projectId?: string
  fileName?: string
  from?: number
}

/** Some clients refuse longer answers. */
const LONGEST_PART = 50_000

async function readArtifact({ artifactId, projectId, fileName, from = 0 }: Wanted): Promise<Result<unknown>> {
  let target = artifactId
  if (!target && projectId && fileName) {
    const artifacts = await getArtifacts(projectId)
    if (!artifacts.ok) return artifacts
    target = artifacts.data.find(artifact => artifact.fileName === fileName)?.id
    if (!target) return fail('not_found', `No artifact named ${fileName} on this project.`)
  }
  if (!target) return fail('validation_failed', 'Pass artifactId, or projectId and fileName.')
  const content = await getArtifactContent(target)
  if (!content.ok) return content
  // Half a character can't be sent.
  const part = content.data.slice(from, from + LONGEST_PART).replace(/[\uD800-\uDBFF]$/, '')
  const next = from + part.length
  return ok({ artifactId: target, content: part, ...(next < content.data.length && { next }) })
}

async function nameRun(runId: string): Promise<Result<{ label: string; project: string }>> {
  const run = await getRun(runId)
  if (!run.ok) return ok({ label: `“${programName(runId)}”`, project: '' })
  const { number, stageNumber, projectId } = run.data
  const project = await getProject(projectId)
  return ok({
    label: `run #${number} of stage ${pad2(stageNumber)}`,
    project: `Project “${clip(project.ok ? project.data.name : projectId, 80)}”. `,
  })
}

export const registerPipelineTools = registering(
  tool({
    name: 'get_stages',
    title: 'Get stages',
    description:
      'The ten (or template) stages of a project, including the approval gate of each, what it waits for, and the questions that are open.',
    input: z.object({ projectId }),
    readOnly: true,
    async run({ projectId }) {
      // The stages alone don't say what they wait for.
      const project = await getProject(projectId)
      return project.ok ? ok({ stages: await Promise.all(project.data.stages.map(stageState)) }) : project
    },
  }),
  tool({
    name: 'start_stage',
    title: 'Start stage',
    description: 'Start a run of a stage, as the signed-in person.',
    input: z.object({ projectId, stage: stageNumber.describe('Stage number (1-based)') }),
    run: ({ projectId, stage }, { signal }) => startStage(projectId, stage, signal),
  }),
  tool({
    name: 'list_runs',
    title: 'List runs',
    description: 'Runs in the workspace, newest first. Filter by project, stage or status.',
    input: z.object({
      projectId: z.string().optional(),
      stage: z.int().min(1).optional(),
      status: z.array(z.enum(RUN_STATUSES)).optional(),
      cursor: z.string().optional(),
      limit: z.int().min(1).max(100).optional(),
    }),
    readOnly: true,
    run: query => listRuns(query),
  }),
  tool({
    name: 'get_run',
    title: 'Get run',
    description: 'One run of a stage.',
    input: z.object({ runId }),
    readOnly: true,
    run: ({ runId }) => getRun(runId),
  }),
  tool({
    name: 'get_run_logs',
    title: 'Get run logs',
    description: 'The newest log lines of a run.',
    input: z.object({ runId }),
    readOnly: true,
    run: ({ runId }) => tellRunLog(runId),
  }),
  tool({
    name: 'cancel_run',
    title: 'Cancel run',
    description: 'Cancel a run that is still going. Asks the person in Plovin to confirm first.',
    input: z.object({ runId }),
    async run({ runId }, call) {
      const agreed = await confirmDestructive(
        'cancel_run',
        call,
        () => nameRun(runId),
        ({ label, project }) => ({
          title: `Cancel ${label}?`,
          detail: `${project}Work in flight stops. What it did so far is kept.`,
        }),
      )
      return agreed.ok ? cancelRun(runId) : agreed
    },
  }),
  tool({
    name: 'get_artifacts',
    title: 'Get artifacts',
    description: 'The artifacts of a project (SPEC.md, PRODUCT.md, …).',
    input: z.object({ projectId }),
    readOnly: true,
    run: ({ projectId }) => getArtifacts(projectId),
  }),
  tool({
    name: 'read_artifact',
    title: 'Read artifact',
    description:
      'The latest text of an artifact, by id or by project + file name (SPEC.md, PRODUCT.md, …). A long one comes in parts: pass the answer’s next as from.',
    input: z.object({
      artifactId: z.string().optional(),
      projectId: z.string().optional(),
      fileName: z.string().optional(),
      from: z.int().min(0).optional(),
    }),
    readOnly: true,
    run: readArtifact,
  }),
)
