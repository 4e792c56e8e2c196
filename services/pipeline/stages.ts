// The stages of a project, and their approval by a person.

import { z } from 'zod'
import type { Approval } from '../../main/session/records'
import { findingsOfRun } from '../delivery/evidence'
import { type House, newId } from '../house'
import { answer } from '../http/answers'
import { readBody } from '../http/body'
import { type App, allowed } from '../http/caller'
import { refused } from '../http/refusal'
import type { Tx } from '../storage/records'
import { approveVersions } from './artifact-store'
import { chooseFeatures, FeatureChoices } from './iteration-store'
import { stageRecord } from './rows'
import { afterFix, complete } from './rules/completing'
import { type ApprovalFacts, hasMended, refusedApproval } from './rules/gates'
import type { ProjectState, StageState } from './rules/project-state'
import { settle } from './settle'
import { inProject, momentAfter, projectFor, saveProject, stageInPath } from './store'

/** What the stage's branch ended with, here and on the remote. */
export const Commits = z
  .array(z.string().regex(/^[\da-f]{40,64}$/))
  .max(2)
  .optional()

const Sent = z.object({
  artifactVersions: z.array(z.object({ artifactId: z.string(), version: z.int() })).optional(),
  comment: z.string().max(10_000).nullish(),
  featureSelection: FeatureChoices.nullish(),
  selectedLogoDirection: z.string().nullish(),
  confirmedAssumptions: z.array(z.string()).nullish(),
  waivedRequirements: z.array(z.object({ requirementId: z.string(), note: z.string() })).nullish(),
  commits: Commits,
})

export function stageRoutes(app: App, house: House): void {
  app.get('/projects/:id/stages', async c => {
    const { stages } = await projectFor(house.db, c.get('caller'), c.req.param('id'))
    return answer(c, stages.map(stageRecord))
  })

  // Said of the stage that has mended it.
  app.post('/projects/:id/stages/:number/changed-code', allowed('canApproveDocuments'), async c => {
    const number = c.req.param('number')
    const changed = await inProject(house, c.get('caller'), c.req.param('id'), async (tx, project) => {
      const next = afterFix(project, stageInPath(project, number).number)
      return next ? saveProject(tx, house, project, next) : project
    })
    return answer(c, changed.stages.map(stageRecord))
  })

  app.post('/projects/:id/stages/:number/approve', allowed('canApproveDocuments'), async c => {
    const caller = c.get('caller')
    const approval = await readBody(c, Sent)
    const approved = await inProject(house, caller, c.req.param('id'), async (tx, project) => {
      const stage = stageInPath(project, c.req.param('number'))
      const facts = await factsOf(tx, project, stage, approval)
      const no = refusedApproval(project, stage, facts)
      if (no) throw refused(no)

      const at = momentAfter(house, stage.approved_at)
      await tx
        .insertInto('approvals')
        .values({
          id: newId('apr'),
          project_id: project.id,
          stage_number: stage.number,
          iteration: project.iteration,
          approved_by: caller.memberId,
          approved_at: at,
          body: JSON.stringify(approval),
        })
        .execute()
      await approveVersions(tx, project.id, approval.artifactVersions ?? [], at)
      if (approval.featureSelection) await chooseFeatures(tx, project, approval.featureSelection)
      await tx
        .updateTable('runs')
        .set(run => ({ status: 'done', finished_at: run.fn.coalesce('finished_at', run.val(at)) }))
        .where('project_id', '=', project.id)
        .where('stage_number', '=', stage.number)
        .where('status', '=', 'needs_review')
        .execute()
      const next = await settle(
        tx,
        house,
        project,
        complete(project, stage.number, {
          by: caller.memberId,
          at,
          mended: facts.mended,
          commits: approval.commits,
        }),
      )
      return stageInPath(next, c.req.param('number'))
    })
    return answer(c, stageRecord(approved))
  })
}

async function factsOf(
  tx: Tx,
  project: ProjectState,
  stage: StageState,
  { artifactVersions = [] }: Approval,
): Promise<ApprovalFacts> {
  const current = await tx
    .selectFrom('artifacts')
    .select(['id', 'current_version'])
    .where('project_id', '=', project.id)
    .execute()
  const phases = await tx
    .selectFrom('phases')
    .select('status')
    .where('project_id', '=', project.id)
    .where('iteration', '=', project.iteration)
    .where('kind', 'is', null)
    .execute()
  const findings = stage.last_run_id ? await findingsOfRun(tx, stage.last_run_id) : []
  return {
    outdated: artifactVersions.some(
      ({ artifactId, version }) =>
        !current.some(one => one.id === artifactId && one.current_version === version),
    ),
    openFindings: findings.filter(({ resolution }) => resolution === 'open').length,
    mended: hasMended(findings),
    phases: { merged: phases.filter(({ status }) => status === 'merged').length, all: phases.length },
  }
}
