// Tools for the stages of a project, their runs, and the artifacts that they have made.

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
import { readRunLog } from './run-log'
import { startStage } from './start-stage'
import { registerAll, tool } from './tool'

/**
 * Stages in these statuses are treated as having nothing under way: waitingOf doesn't look into
 * their driver, and factsOf doesn't count their unsatisfied gate as pending.
 */
const NOT_BEGUN: readonly Stage['status'][] = ['not_started', 'queued']
/**
 * Only in these two statuses does stageState load the premise stage. In the others its list of
 * questions stays empty.
 */
const IN_CONVERSATION: readonly Stage['status'][] = ['running', 'needs_review']

/**
 * What the stage waits for, in a sentence. Loading a stage may begin work there, so this only looks at what is in memory already. When
 * that is missing or outdated, the services know what they were last told.
 */
function waitingOf(stage: Stage): string | null {
  const kind = kindOf(stage)
  const view = kind && !NOT_BEGUN.includes(stage.status) ? driverOf(kind)?.peek(stage.projectId) : null
  // The view in memory counts only while its status equals that of the stage passed in. If the
  // stage says needs_review and the view still says running, the answer comes from askedAt. The
  // same happens when there is no view, because undefined equals no status.
  return view?.stage.status === stage.status ? waitsFor(view) : askedAt(stage)
}

async function stageState(stage: Stage) {
  // For the other stages this is null, so both the load and the later look at the conversation are
  // skipped.
  const premiseDriver =
    kindOf(stage) === 'premise' && IN_CONVERSATION.includes(stage.status) ? driverOf('premise') : null
  // Loading this stage begins no work, and after a restart its questions are only there once it is loaded.
  await premiseDriver?.state(stage.projectId)
  // This has to come after the load above, since waitingOf only peeks at memory and could miss
  // what the load brings in. The local name hides the imported waitsFor function, which waitingOf
  // uses.
  const waitsFor = waitingOf(stage)
  const premiseView = waitsFor ? premiseDriver?.peek(stage.projectId) : null
  return {
    ...factsOf(stage),
    waitsFor,
    questions: premiseView ? openQuestions(premiseView.conversation) : [],
  }
}

/**
 * Missing values become null, because JSON would drop undefined keys and a client couldn't tell
 * them from unknown fields. With pendingGate, needs_review is enough by itself, even without a
 * gate. Otherwise an unsatisfied gate counts only once the stage has begun: true for running,
 * false for queued.
 */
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

/**
 * An artifactId wins over the other two fields, which only work together. The offset from counts
 * UTF-16 units, as string indexes do, so a client should pass back the next it was given.
 */
interface ArtifactQuery {
  artifactId?: string
  projectId?: string
  fileName?: string
  from?: number
}

/** In characters. Some clients refuse longer answers. */
const LONGEST_PART = 50_000

/**
 * Reads one part of a text per call. A text of 120,000 characters comes as 0 to 50,000 with next
 * 50,000, then with next 100,000, and the last 20,000 come without next. When from lies at or
 * behind the end, the content is empty and next is absent as well.
 */
async function readArtifact({
  artifactId,
  projectId,
  fileName,
  from = 0,
}: ArtifactQuery): Promise<Result<unknown>> {
  let foundId = artifactId
  if (!foundId && projectId && fileName) {
    const artifacts = await getArtifacts(projectId)
    if (!artifacts.ok) return artifacts
    foundId = artifacts.data.find(artifact => artifact.fileName === fileName)?.id
    if (!foundId) return fail('not_found', `No artifact named ${fileName} on this project.`)
  }
  // Reached when neither way of naming the artifact is complete. Empty strings count as missing,
  // since the checks go by truthiness.
  if (!foundId) return fail('validation_failed', 'Pass artifactId, or projectId and fileName.')
  const content = await getArtifactContent(foundId)
  if (!content.ok) return content

  // The part must not end within a character that takes two places.
  const part = content.data.slice(from, from + LONGEST_PART).replace(/[\uD800-\uDBFF]$/, '')
  // Counted from the shortened part, not from LONGEST_PART. If the character at 49,999 is the
  // first half of a pair, the part has 49,999 units and next is 49,999, so the following part
  // begins with the whole pair.
  const next = from + part.length
  return ok({ artifactId: foundId, content: part, ...(next < content.data.length && { next }) })
}

/**
 * Gives the dialog its words and succeeds even when the run or its project can't be read, so a
 * failed lookup doesn't keep the user from cancelling. Ids then stand in for the names. The
 * project text ends with a space because the question puts it directly before its next sentence.
 */
async function describeRun(runId: string): Promise<Result<{ label: string; project: string }>> {
  const run = await getRun(runId)
  if (!run.ok) return ok({ label: `“${programName(runId)}”`, project: '' })
  const { number, stageNumber, projectId } = run.data
  const project = await getProject(projectId)
  return ok({
    label: `run #${number} of stage ${pad2(stageNumber)}`,
    project: `Project “${clip(project.ok ? project.data.name : projectId, 80)}”. `,
  })
}

export const registerPipelineTools = registerAll(
  tool({
    name: 'get_stages',
    title: 'Get stages',
    description:
      'The ten (or template) stages of a project, including the approval gate of each, what it waits for, and the questions that are open.',
    input: z.object({ projectId }),
    readOnly: true,
    async run({ projectId }) {
      // Only the project's own answer has the stages with what they wait for.
      const project = await getProject(projectId)
      // The stages are described at the same time, and Promise.all keeps them in the project's
      // order.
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
    run: ({ runId }) => readRunLog(runId),
  }),
  tool({
    name: 'cancel_run',
    title: 'Cancel run',
    description: 'Cancel a run that is still going. Asks the person in Plovin to confirm first.',
    input: z.object({ runId }),
    async run({ runId }, call) {
      // What describeRun returns is what the question is built from, so the lookup happens before
      // the user is asked.
      const confirmed = await confirmDestructive(
        'cancel_run',
        call,
        () => describeRun(runId),
        ({ label, project }) => ({
          title: `Cancel ${label}?`,
          detail: `${project}Work in flight stops. What it did so far is kept.`,
        }),
      )
      // The run is cancelled only after a confirmation. Any other outcome goes back to the caller
      // unchanged.
      return confirmed.ok ? cancelRun(runId) : confirmed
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
