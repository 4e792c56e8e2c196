// The routes of projects. A project is made from a template or from the pipeline file of its repository, and
// can be changed, paused and deleted.

import { sql } from 'kysely'
import { z } from 'zod'
import { PROJECT_SOURCES } from '../../common/projects'
import { isBranchName, isRepository } from '../../common/repositories'
import type { PipelineFileSync } from '../../main/session/records'
import { type House, newId } from '../house'
import { answer, answerPage } from '../http/answers'
import { queryCursor, queryNumber, readBody } from '../http/body'
import { type App, allowed, type Caller, type Request } from '../http/caller'
import { Refusal } from '../http/refusal'
import type { Tx } from '../storage/records'
import { withoutLogin } from './address'
import { takenFromDriver } from './drives'
import { openIteration } from './iteration-store'
import { readPipelineFile } from './pipeline-yaml'
import { fullRecord, projectList } from './project-answers'
import { oncePerChange, preparedAnswer } from './project-lists'
import { projectRecord, projectRow } from './rows'
import { newStage } from './rules/change-plan'
import { resume } from './rules/completing'
import { digestOf, pipelineOfTemplate } from './rules/pipeline-form'
import type { ProjectState } from './rules/project-state'
import { settle } from './settle'
import { inProject, projectFor, saveProject } from './store'
import { NO_TEMPLATE, pipelineOfRow, standardTemplate } from './template-store'

/**
 * Trimming comes before the length checks, so a name of nothing but spaces counts as empty and is
 * refused, and the 200 characters are counted without the spaces around them.
 */
const Name = z.string().trim().min(1, 'Give the project a name.').max(200)
const Premise = z.string().trim().min(1, 'Say what the product is for.')
/**
 * A field that is left out becomes an empty string, which the routes below store as null. Because
 * `withoutLogin` runs while the body is parsed, the code after it only ever sees the transformed
 * URL.
 */
const Repository = z.object({
  repositoryName: z.string().max(300).default(''),
  repositoryUrl: z.string().max(2000).default('').transform(withoutLogin),
})
const NewProject = z.object({
  name: Name,
  premise: Premise,
  description: z.string().nullish(),
  templateId: z.string().nullish(),
  template: z.literal('standard').nullish(),
  pipelineFile: z.object({ content: z.string() }).nullish(),
  source: Repository.extend({
    mode: z.enum(PROJECT_SOURCES),
    repositoryId: z.union([z.string(), z.number()]).nullish(),
  }),
})
/**
 * A field that is left out keeps its value. Only the description may also be null, which clears
 * it.
 */
const ProjectChange = z.object({
  name: Name.optional(),
  description: z.string().nullish(),
  branch: z.string().trim().max(300).refine(isBranchName, 'This can’t be the name of a branch.').optional(),
  /** For a repository that has moved, or whose name was mistyped. */
  repository: Repository.optional(),
})

/**
 * Members' computers clone this repository. With the embedded services, it may also be a folder of the one computer.
 */
function mustBeRepository(house: House, { repositoryName, repositoryUrl }: z.infer<typeof Repository>) {
  // The URL decides when both are sent. The name is checked as an address only when there is no
  // URL, so `owner/name` alone is enough.
  const address = repositoryUrl || repositoryName
  if (isRepository(address) || (house.embedded && address.startsWith('file:///'))) return
  throw new Refusal(
    'validation_failed',
    'Name the repository: https://host/owner/name, git@host:owner/name, or owner/name on GitHub.',
  )
}

export function projectRoutes(app: App, house: House): void {
  const { db } = house

  // Made once, when the routes are registered. Making it inside the handler would give every
  // request its own, and nothing could be shared between them.
  const projectListAnswer = oncePerChange(house, async workspaceId =>
    preparedAnswer(house, await projectList(db, workspaceId)),
  )
  app.get('/projects', async c => {
    const answerWithList = await projectListAnswer(c.get('caller').workspaceId)
    return answerWithList(c)
  })

  app.post('/projects', allowed('canApproveDocuments'), async c => {
    const newProject = await readBody(c, NewProject)
    mustBeRepository(house, newProject.source)
    // A new project has no phase of a build plan yet, hence the null. The record is made from the
    // state that was just saved, without reading it again.
    return answer(c, projectRecord(await createProject(house, c.get('caller'), newProject), null), 201)
  })

  app.get('/projects/:id', async c => {
    const project = await projectFor(db, c.get('caller'), c.req.param('id'))
    return answer(c, await fullRecord(db, project))
  })

  app.patch('/projects/:id', allowed('canApproveDocuments'), async c => {
    // Name and branch are called the same in the body and in the project, so `change` can be
    // spread over it as it is. Description and repository need their own handling.
    const { description, repository, ...change } = await readBody(c, ProjectChange)
    if (repository) mustBeRepository(house, repository)
    // Both columns of the repository are replaced together. Sending only `repositoryName:
    // 'acme/shop'` therefore sets the URL to null, so that the old address can't stay beside the
    // new name.
    return changeProject(c, (tx, project) =>
      saveProject(tx, house, project, {
        ...project,
        ...change,
        ...(description !== undefined && { description }),
        ...(repository && {
          repository: repository.repositoryName || null,
          repository_url: repository.repositoryUrl || null,
        }),
      }),
    )
  })

  // Pausing sets a flag and nothing else here: 1 stands for true in this column, and
  // `projectRecord` compares with exactly that.
  app.post('/projects/:id/pause', allowed('canApproveDocuments'), c =>
    changeProject(c, (tx, project) => saveProject(tx, house, project, { ...project, paused: 1 })),
  )

  // Resuming can change more than the flag, so the state that `resume` works out goes through
  // `settle`, together with the state before it, and not straight to `saveProject`.
  app.post('/projects/:id/resume', allowed('canApproveDocuments'), c =>
    changeProject(c, (tx, project) => settle(tx, house, project, resume(project))),
  )

  app.delete('/projects/:id', allowed('canApproveDocuments'), async c => {
    await inProject(house, c.get('caller'), c.req.param('id'), async (tx, { id }) => {
      // The row stays and only gets a time of deletion, so queries for lists have to filter on
      // `deleted_at` themselves. The database does the counting in `changes`, because
      // `readProject` drops that column and the state has no number to add to.
      await tx
        .updateTable('projects')
        .set({ deleted_at: house.now().toISOString(), changes: sql`changes + 1` })
        .where('id', '=', id)
        .execute()
      // Lists of runs leave them out from now on, and whoever works on one loses it.
      await tx
        .updateTable('runs')
        .set(run => ({ workspace_id: null, ...takenFromDriver(run) }))
        .where('project_id', '=', id)
        .execute()
    })
    return c.body(null, 204)
  })

  // The repositories of the workspace's projects whose names contain what somebody has typed.
  app.get('/repositories', async c => {
    // Without `q` the search is an empty string, which every name contains, so all named
    // repositories are returned.
    const search = (c.req.query('q') ?? '').trim().toLowerCase()
    // Distinct applies to the pair: two projects with the same name and URL give one row, but the
    // same name with two URLs gives two.
    const rows = await db
      .selectFrom('projects')
      .select(['repository', 'repository_url'])
      .distinct()
      .where('workspace_id', '=', c.get('caller').workspaceId)
      .where('deleted_at', 'is', null)
      .orderBy('repository')
      .execute()
    // A project that has only a URL has a null name and is left out here. Typing " Shop " finds
    // `acme/shop-api`, since both sides are compared in lower case.
    const repositories = rows.flatMap(({ repository: name, repository_url: url }) =>
      name?.toLowerCase().includes(search) ? [{ id: name, name, url }] : [],
    )
    return answer(c, repositories)
  })

  app.get('/projects/:id/audit', async c => {
    const project = await projectFor(db, c.get('caller'), c.req.param('id'))
    const limit = queryNumber(c, 'limit', { min: 1, max: 100, default: 100 })
    const cursor = queryCursor(c)
    // Newest first, and one row more than asked for, by which a further page can be told. With a
    // limit of 100, up to 101 rows are read. A cursor of 57 goes on with serial 56 and lower, so
    // events added meanwhile don't shift the pages.
    const rows = await db
      .selectFrom('audit_events')
      .selectAll()
      .where('project_id', '=', project.id)
      .$if(cursor !== null, events => events.where('serial', '<', cursor))
      .orderBy('serial', 'desc')
      .limit(limit + 1)
      .execute()
    return answerPage(c, rows, limit, 'serial', ({ action, target_id, metadata, actor, at }) => ({
      action,
      target: { id: target_id },
      metadata: JSON.parse(metadata),
      actor,
      at,
    }))
  })

  // The three routes that change a project share this. `change` gets the transaction and the
  // loaded project and returns the new state. The answer is built only after `inProject` has
  // finished, and reads through `db`, not through the transaction.
  async function changeProject(c: Request, change: (tx: Tx, project: ProjectState) => Promise<ProjectState>) {
    const project = await inProject(house, c.get('caller'), c.req.param('id') ?? '', change)
    return answer(c, await fullRecord(db, project))
  }
}

async function createProject(
  house: House,
  caller: Caller,
  sent: z.infer<typeof NewProject>,
): Promise<ProjectState> {
  // `origin` holds the columns for the template and the pipeline file, which are spread into the
  // project below. This runs before the transaction, so a refused template leaves nothing behind.
  const { pipeline, ...origin } = await pipelineFor(house, caller, sent)
  const id = newId('prj')
  const now = house.now().toISOString()
  // Stages are numbered from 1 by their place in the pipeline: index 0 becomes stage 1. Empty
  // texts are stored as null, and the branch is `main` until a change names another.
  const project: ProjectState = {
    id,
    workspace_id: caller.workspaceId,
    name: sent.name,
    premise: sent.premise,
    description: sent.description || null,
    repository: sent.source.repositoryName || null,
    repository_url: sent.source.repositoryUrl || null,
    branch: 'main',
    source: sent.source.mode,
    owner: caller.displayName,
    created_at: now,
    paused: 0,
    follow_up: null,
    iteration: 1,
    kind: pipeline.kind,
    loop: pipeline.loop,
    ...origin,
    last_activity: now,
    deleted_at: null,
    stages: pipeline.stages.map((stage, index) => newStage(id, index + 1, stage)),
  }
  // The three writes succeed or fail together. The project's row goes first, so that it exists
  // when the iteration and the stages that belong to it are written.
  return house.db.transaction().execute(async tx => {
    // The card is what lists show of a project. `saveProject` writes it below.
    await tx
      .insertInto('projects')
      .values({ ...projectRow(project), card: '{}' })
      .execute()
    await openIteration(tx, project, caller, now)
    // Compared with a project without stages, so that all of them are stored.
    return saveProject(tx, house, { ...project, stages: [] }, project)
  })
}

/**
 * The pipeline of a new project, with the columns that say where it is from. The repository's own pipeline file comes
 * first, then the template that was chosen, then the standard one.
 */
async function pipelineFor(house: House, caller: Caller, sent: z.infer<typeof NewProject>) {
  // With a pipeline file, a template id in the same request isn't looked up. The digest is taken
  // from the pipeline that was read, not from the text, so it doesn't depend on how the file is
  // laid out.
  if (sent.pipelineFile) {
    const pipeline = pipelineOfTemplate(readPipelineFile(sent.pipelineFile.content).template)
    const synced: PipelineFileSync = {
      source: 'repository',
      digest: digestOf(pipeline),
      commit: null,
      at: house.now().toISOString(),
    }
    return { pipeline, ...NO_TEMPLATE, pipeline_file: synced }
  }

  // A template of another workspace, one that isn't published and one that doesn't exist all give
  // no row, and so the same refusal.
  const template = sent.templateId
    ? await house.db
        .selectFrom('templates')
        .selectAll()
        .where('workspace_id', '=', caller.workspaceId)
        .where('id', '=', sent.templateId)
        .where('status', '=', 'published')
        .executeTakeFirst()
    : await standardTemplate(house.db, house, caller.workspaceId)
  if (!template) throw new Refusal('validation_failed', 'This template isn’t published. Choose another one.')
  return {
    pipeline: pipelineOfRow(template),
    template_id: template.id,
    template_name: template.name,
    template_version: template.version,
    pipeline_file: null,
  }
}
