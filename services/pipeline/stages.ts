// The stages of a project, and their approval by a person.

import { z } from 'zod'
import { EDIT_LINE, type SeenLines } from '../../common/edits'
import type { Approval } from '../../main/session/records'
import { findingsOfRun } from '../delivery/evidence'
import { type House, newId } from '../house'
import { answer } from '../http/answers'
import { readBody } from '../http/body'
import { type App, allowed, type Caller } from '../http/caller'
import { refused } from '../http/refusal'
import { lockRow } from '../storage/database'
import type { Tx } from '../storage/records'
import { approveVersions } from './artifact-store'
import { chooseFeatures, FeatureChoices } from './iteration-store'
import { stageRecord } from './rows'
import { afterFix, complete } from './rules/completing'
import { type ApprovalFacts, hasMended, refusedApproval } from './rules/gates'
import type { ProjectState, StageState } from './rules/project-state'
import { settle } from './settle'
import { inProject, momentAfter, projectFor, saveProject, stageInPath } from './store'

/** The commits that the stage's branch ends with, on the user's computer and on the remote. */
export const Commits = z
  .array(z.string().regex(/^[\da-f]{40,64}$/))
  .max(2)
  .optional()

const ApprovalFields = z.object({
  artifactVersions: z.array(z.object({ artifactId: z.string(), version: z.int() })).optional(),
  comment: z.string().max(10_000).nullish(),
  featureSelection: FeatureChoices.nullish(),
  selectedLogoDirection: z.string().nullish(),
  confirmedAssumptions: z.array(z.string()).nullish(),
  waivedRequirements: z.array(z.object({ requirementId: z.string(), note: z.string() })).nullish(),
  commits: Commits,
  /** How far the one who approves has read the log of each run. */
  seenLines: z.record(z.string(), z.int().min(0)).optional(),
})

export function stageRoutes(app: App, house: House): void {
  app.get('/projects/:id/stages', async c => {
    const { stages } = await projectFor(house.db, c.get('caller'), c.req.param('id'))
    return answer(c, stages.map(stageRecord))
  })

  // An application says here that a stage has changed the code, as by mending it. Checks
  // before that stage are out of date then.
  app.post('/projects/:id/stages/:number/changed-code', allowed('canApproveDocuments'), async c => {
    const number = c.req.param('number')
    const { stages } = await inProject(house, c.get('caller'), c.req.param('id'), async (tx, project) => {
      const changed = afterFix(project, stageInPath(project, number).number)
      return changed ? saveProject(tx, house, project, changed) : project
    })
    return answer(c, stages.map(stageRecord))
  })

  app.post('/projects/:id/stages/:number/approve', allowed('canApproveDocuments'), async c => {
    const approval = await readBody(c, ApprovalFields)
    const stage = await inProject(house, c.get('caller'), c.req.param('id'), (tx, project) =>
      approveStage(tx, house, c.get('caller'), project, c.req.param('number'), approval),
    )
    return answer(c, stageRecord(stage))
  })
}

/**
 * Notes the approval, approves what the stage has made, and lets the project go on. Answers the stage as it is then.
 */
async function approveStage(
  tx: Tx,
  house: House,
  { memberId }: Caller,
  project: ProjectState,
  numberInPath: string,
  approval: z.infer<typeof ApprovalFields>,
): Promise<StageState> {
  const stage = stageInPath(project, numberInPath)
  const facts = await factsOf(tx, project, stage, approval)
  const refusal = refusedApproval(project, stage, facts)
  if (refusal) throw refused(refusal)

  // Later than the last approval in any case: clients notice another one by its time.
  const approvedAt = momentAfter(house, stage.approved_at)
  await tx
    .insertInto('approvals')
    .values({
      id: newId('apr'),
      project_id: project.id,
      stage_number: stage.number,
      iteration: project.iteration,
      approved_by: memberId,
      approved_at: approvedAt,
      body: JSON.stringify(approval),
    })
    .execute()
  await approveVersions(tx, project.id, approval.artifactVersions ?? [], approvedAt)
  if (approval.featureSelection) await chooseFeatures(tx, project, approval.featureSelection)
  await tx
    .updateTable('runs')
    .set(run => ({ status: 'done', finished_at: run.fn.coalesce('finished_at', run.val(approvedAt)) }))
    .where('project_id', '=', project.id)
    .where('stage_number', '=', stage.number)
    .where('status', '=', 'needs_review')
    .execute()

  const completed = complete(project, stage.number, {
    by: memberId,
    at: approvedAt,
    mended: facts.mended,
    commits: approval.commits,
    seenLines: approval.seenLines,
  })
  return stageInPath(await settle(tx, house, project, completed), numberInPath)
}

/** What the rules have to know to allow an approval. */
async function factsOf(
  tx: Tx,
  project: ProjectState,
  stage: StageState,
  { artifactVersions = [], seenLines = {} }: Approval,
): Promise<ApprovalFacts> {
  const artifacts = await tx
    .selectFrom('artifacts')
    .select(['id', 'current_version'])
    .where('project_id', '=', project.id)
    .execute()
  const phases = await tx
    .selectFrom('phases')
    .select('status')
    .where('project_id', '=', project.id)
    .where('iteration', '=', project.iteration)
    // Only those of the build plan. Another one, of the kind "fixes", collects what later stages have found.
    .where('kind', 'is', null)
    .execute()
  const findings = stage.last_run_id ? await findingsOfRun(tx, stage.last_run_id) : []
  const hasNewerVersion = artifactVersions.some(
    ({ artifactId, version }) =>
      !artifacts.some(artifact => artifact.id === artifactId && artifact.current_version === version),
  )
  return {
    outdated: hasNewerVersion || (await hasEditBehind(tx, stage, seenLines)),
    openFindings: findings.filter(({ resolution }) => resolution === 'open').length,
    mended: hasMended(findings),
    phases: { merged: phases.filter(({ status }) => status === 'merged').length, all: phases.length },
  }
}

/** Whether somebody has edited the stage's result since the logs of its runs were read up to these lines. */
async function hasEditBehind(tx: Tx, stage: StageState, seenLines: SeenLines): Promise<boolean> {
  for (const [runId, line] of Object.entries(seenLines)) {
    // Whoever adds to the log changes the run's row first. So an edit comes before this look, or behind the approval.
    await lockRow(tx, 'runs', runId)
    const edit = await tx
      .selectFrom('run_logs')
      .innerJoin('runs', 'runs.id', 'run_logs.run_id')
      .select('seq')
      .where('runs.id', '=', runId)
      .where('runs.project_id', '=', stage.project_id)
      .where('seq', '>', line)
      .where('text', 'like', `${EDIT_LINE}%`)
      .executeTakeFirst()
    if (edit) return true
  }
  return false
}
