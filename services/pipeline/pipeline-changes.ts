// A project can change its pipeline: to its template's newest version, to another template, or to the
// pipeline file in its repository. People see each change before they make it. It is refused when what
// they have seen isn't true any more.

import { z } from 'zod'
import { PIPELINE_FILE_PATH } from '../../common/pipelines'
import type { ChangePlan, FileCheck, PipelineFileSync, TemplatePlan } from '../../main/session/records'
import type { House } from '../house'
import { answer } from '../http/answers'
import { readBody } from '../http/body'
import { type App, allowed, type Caller } from '../http/caller'
import { Refusal } from '../http/refusal'
import type { Db, Tx } from '../storage/records'
import { moveHistory } from './history'
import { type ReadPipeline, readPipelineFile, writePipelineFile } from './pipeline-yaml'
import { fullRecord } from './project-answers'
import type { Row } from './rows'
import { applyChange, movesOf, planChange } from './rules/change-plan'
import { digestOf, type Pipeline, pipelineOfProject, pipelineOfTemplate } from './rules/pipeline-form'
import { outcome, type ProjectState } from './rules/project-state'
import { settle } from './settle'
import { inProject, projectFor } from './store'
import { NO_TEMPLATE, pipelineOfRow } from './template-store'

/** The version of the template that the user has seen. */
const Version = z.object({ templateVersion: z.int() })
const Switch = Version.extend({ templateId: z.string() })
const Commit = z.string().max(100).nullish()
/** `content` is the text of the pipeline file. Without one, the repository has no such file. */
const Check = z.object({ content: z.string().nullish(), commit: Commit })
/** `digest` is that of the pipeline that the user has seen. */
const Apply = z.object({ content: z.string(), digest: z.string(), commit: Commit })
const Written = z.object({ digest: z.string().min(1).max(200), commit: Commit })

export function pipelineChangeRoutes(app: App, house: House): void {
  const { db } = house

  app.get('/projects/:id/template-sync', async c => {
    const caller = c.get('caller')
    const project = await projectFor(db, caller, c.req.param('id'))
    // A project without a template and one whose template isn't published any more are both
    // answered without a plan. The POST below refuses in the same two cases, since it would have
    // nothing to apply.
    const template = project.template_id ? await publishedTemplate(db, caller, project.template_id) : null
    return answer(c, template && templatePlan(project, template))
  })

  app.post('/projects/:id/template-sync', allowed('canApproveDocuments'), async c => {
    const caller = c.get('caller')
    const { templateVersion } = await readBody(c, Version)
    const changed = await inProject(house, caller, c.req.param('id'), async (tx, project) => {
      const template = project.template_id ? await publishedTemplate(tx, caller, project.template_id) : null
      if (!template) {
        throw new Refusal('template_unavailable', 'This project’s template isn’t there any more.')
      }
      return followTemplate(tx, project, template, templateVersion)
    })
    return answer(c, await fullRecord(db, changed))
  })

  app.get('/projects/:id/template-switch', async c => {
    const caller = c.get('caller')
    const project = await projectFor(db, caller, c.req.param('id'))
    const template = await publishedTemplate(db, caller, c.req.query('templateId') ?? '')
    if (!template) throw templateGone()
    return answer(c, templatePlan(project, template))
  })

  app.post('/projects/:id/template-switch', allowed('canApproveDocuments'), async c => {
    const caller = c.get('caller')
    const { templateId, templateVersion } = await readBody(c, Switch)
    const changed = await inProject(house, caller, c.req.param('id'), async (tx, project) => {
      const template = await publishedTemplate(tx, caller, templateId)
      if (!template) throw templateGone()
      return followTemplate(tx, project, template, templateVersion)
    })
    return answer(c, await fullRecord(db, changed))
  })

  app.post('/projects/:id/pipeline-file/check', async c => {
    const { content, commit } = await readBody(c, Check)
    const result = await inProject(house, c.get('caller'), c.req.param('id'), async (tx, project) => {
      const check = checkFile(project, content ?? null)
      const { digest } = check.export
      // A digest that is noted already isn't written again, so repeated checks of an unchanged
      // file leave `commit` and `at` as they were when the two first matched.
      if (check.status !== 'in_sync' || project.pipeline_file?.digest === digest) return check
      return { ...check, synced: await noteSync(tx, project, digest, commit) }
    })
    return answer(c, result)
  })

  app.post('/projects/:id/pipeline-file', allowed('canApproveDocuments'), async c => {
    const { content, digest, commit } = await readBody(c, Apply)
    const pipeline = pipelineOfTemplate(readPipelineFile(content).template)
    // The digest is worked out anew from the content that was sent, so what gets applied is the
    // pipeline that the user has seen. It is taken of the pipeline as read, not of the text. An
    // unreadable file is refused one step earlier, before the project is touched.
    if (digestOf(pipeline) !== digest) {
      throw new Refusal('pipeline_file_changed', 'The pipeline file has changed. Look at it again.')
    }
    const changed = await inProject(house, c.get('caller'), c.req.param('id'), (tx, project) =>
      changePipeline(tx, project, pipeline, {
        ...NO_TEMPLATE,
        pipeline_file: {
          source: 'repository',
          digest,
          commit: commit ?? null,
          at: house.now().toISOString(),
        },
      }),
    )
    return answer(c, await fullRecord(db, changed))
  })

  // Changes nothing in the pipeline itself: it records the digest as the last common one. Later
  // checks depend on it to tell whether the project or the file has moved on since.
  app.post('/projects/:id/pipeline-file/written', allowed('canApproveDocuments'), async c => {
    const { digest, commit } = await readBody(c, Written)
    const pipelineFile = await inProject(house, c.get('caller'), c.req.param('id'), (tx, project) =>
      noteSync(tx, project, digest, commit),
    )
    return answer(c, { pipelineFile })
  })

  // Both template routes end here. The versions must be equal: someone who has looked at version 4
  // is refused once the template is at 5, and has to look at the changes again.
  function followTemplate(tx: Tx, project: ProjectState, template: Row<'templates'>, seenVersion: number) {
    if (template.version !== seenVersion) {
      throw new Refusal(
        'template_changed',
        `${template.name} has changed meanwhile. Look at the changes again.`,
      )
    }
    // Of `pipeline_file`, just the source changes. The digest must stay that of the last common
    // pipeline: if it is A, the template brings B and the file still holds A, `checkFile` then
    // finds that the project has changed, not that there is a conflict. A project that has never
    // been in step with a file keeps its null.
    return changePipeline(tx, project, pipelineOfRow(template), {
      template_id: template.id,
      template_name: template.name,
      template_version: template.version,
      pipeline_file: project.pipeline_file && { ...project.pipeline_file, source: 'template' },
    })
  }

  /** `origin` holds the columns that say where the project has its pipeline from. */
  async function changePipeline(
    tx: Tx,
    project: ProjectState,
    target: Pipeline,
    origin: Partial<ProjectState>,
  ) {
    // The plan is made again from the project as it is now, so a change that has become blocked
    // since the user looked is refused here, before anything is written. Of several blocked
    // entries, the first gives its reason.
    const { blocked, restarts } = planChange(project, target)
    if (blocked[0]) throw new Refusal('template_sync_blocked', blocked[0].reason)
    // The moves are worked out from the project as it was and the target, so this takes `project`,
    // not `changed`.
    await moveHistory(tx, project.id, movesOf(project, target))
    // `origin` comes last, so its columns win over those that the project had before.
    const changed = { ...applyChange(project, target), ...origin }
    return settle(tx, house, project, outcome(changed, { do: 'cancel runs', stages: restarts }))
  }

  /**
   * Notes that the project and the file in its repository have the same pipeline. It doesn't count as a change of the
   * project, so nobody loads that again.
   */
  async function noteSync(tx: Tx, project: ProjectState, digest: string, commit: string | null | undefined) {
    const synced: PipelineFileSync = {
      source: project.pipeline_file?.source ?? 'template',
      digest,
      commit: commit ?? null,
      at: house.now().toISOString(),
    }
    // Writes this one column directly, without `settle`, and so has to turn the object into JSON
    // itself.
    await tx
      .updateTable('projects')
      .set({ pipeline_file: JSON.stringify(synced) })
      .where('id', '=', project.id)
      .execute()
    return synced
  }
}

const templateGone = () =>
  new Refusal('validation_failed', 'This template isn’t published any more. Choose another one.')

/**
 * Gives undefined for an unknown id, for a template of another workspace and for one that isn't
 * published, so callers can't tell these apart.
 */
const publishedTemplate = (db: Db, caller: Caller, id: string) =>
  db
    .selectFrom('templates')
    .selectAll()
    .where('workspace_id', '=', caller.workspaceId)
    .where('id', '=', id)
    .where('status', '=', 'published')
    .executeTakeFirst()

/**
 * `upToDate` needs both the same template and an empty list of changes. The version doesn't count:
 * a project at version 3 is up to date with version 5 if nothing in its pipeline would change.
 * Another template with an equal pipeline isn't, because switching would still change where the
 * project has its pipeline from.
 */
function templatePlan(project: ProjectState, template: Row<'templates'>): TemplatePlan {
  const plan = planChange(project, pipelineOfRow(template))
  return {
    ...plan,
    templateName: template.name,
    toVersion: template.version,
    updatedAt: template.updated_at,
    upToDate: project.template_id === template.id && plan.changes.length === 0,
  }
}

/**
 * Compares the project's pipeline with the file in its repository. Where they differ, the digest from when they last
 * were the same tells which of the two has changed.
 */
function checkFile(project: ProjectState, content: string | null): FileCheck {
  const pipeline = pipelineOfProject(project)
  const digest = digestOf(pipeline)
  const about = { name: project.template_name ?? project.name, description: project.description ?? '' }
  // The base of each answer below, which adds its status and replaces `file` or `plan` where it
  // has them. The export is there even when the file is missing or invalid, so there is something
  // to write in its place.
  const check = {
    path: PIPELINE_FILE_PATH,
    file: null,
    plan: null,
    synced: project.pipeline_file,
    export: { content: writePipelineFile(about, pipeline), digest },
  }
  // A file with nothing but white space counts as missing, not as invalid.
  if (!content?.trim()) return { ...check, status: 'missing' }

  let pipelineFile: ReadPipeline
  try {
    pipelineFile = readPipelineFile(content)
  } catch (error) {
    // A refusal means that the file can't be used, and becomes part of the answer. Any other error
    // is passed on, so that a fault in the program doesn't look like a mistake in the file.
    if (!(error instanceof Refusal)) throw error
    return { ...check, status: 'invalid', file: { digest: null, issues: issuesOf(error), warnings: [] } }
  }

  const target = pipelineOfTemplate(pipelineFile.template)
  const file = { digest: digestOf(target), issues: [], warnings: pipelineFile.warnings }
  const lastCommonDigest = project.pipeline_file?.digest
  // Comes before the comparison with the last common digest: if that is A and both sides have
  // since become B, they are in step and there is no conflict.
  if (file.digest === digest) return { ...check, status: 'in_sync', file }
  if (file.digest === lastCommonDigest) return { ...check, status: 'project_changed', file }

  const plan: ChangePlan = planChange(project, target)
  // The file differs here from the project and from the last common digest. With A as the last
  // common one and C in the file, a project still at A gives `file_changed`, and one at B gives
  // `conflict`. Without a common digest nothing shows that the project has changed, so it counts
  // as `file_changed`.
  const onlyFileHasChanged = !lastCommonDigest || lastCommonDigest === digest
  return { ...check, status: onlyFileHasChanged ? 'file_changed' : 'conflict', file, plan }
}

/**
 * A refusal without a list of issues gives an empty one, so the status `invalid` can come without
 * any. The cast checks nothing at run time.
 */
const issuesOf = ({ data }: Refusal) => (data?.issues ?? []) as NonNullable<FileCheck['file']>['issues']
