// The routes of templates: the pipelines from which the projects of a workspace are made.

import { z } from 'zod'
import type { TemplateInput } from '../../main/session/records'
import { type House, newId } from '../house'
import { answer, answerPage } from '../http/answers'
import { queryCursor, queryNumber, readBody } from '../http/body'
import { type App, allowed, type Caller } from '../http/caller'
import { Refusal } from '../http/refusal'
import { lockRow } from '../storage/database'
import type { Db, Tx } from '../storage/records'
import { readPipelineFile, writePipelineFile } from './pipeline-yaml'
import type { Row } from './rows'
import { Template } from './template-form'
import { addStandardTemplate, pipelineOfRow, templateRecord, templateRow } from './template-store'

/** `changesDefault`: the user has changed `isDefault`. Otherwise a colleague's choice of the default stays. */
const Change = z.object({ changesDefault: z.boolean().default(true) })
/** A file is only read here, and nothing is stored (`dryRun`). What it has comes back as a new template once the user saves it. */
const Import = z.object({ content: z.string(), dryRun: z.literal(true) })

export function templateRoutes(app: App, house: House): void {
  const { db } = house

  app.get('/templates', async c => {
    const { workspaceId } = c.get('caller')
    const limit = queryNumber(c, 'limit', { min: 1, max: 100, default: 100 })
    await addStandardTemplate(db, house, workspaceId)
    const rows = await db
      .selectFrom('templates')
      .selectAll()
      .where('workspace_id', '=', workspaceId)
      .where('serial', '>', queryCursor(c) ?? 0)
      .orderBy('serial')
      .limit(limit + 1)
      .execute()
    const projects = await projectsByTemplate(db, workspaceId)
    return answerPage(c, rows, limit, 'serial', row => templateRecord(row, projects.get(row.id) ?? []))
  })

  app.post('/templates', allowed('canManageTemplates'), async c => {
    const caller = c.get('caller')
    const template = await readBody(c, Template)
    if (template.isDefault) throw notPublished()
    const id = newId('tpl')
    const now = house.now().toISOString()
    await db
      .insertInto('templates')
      .values({
        id,
        workspace_id: caller.workspaceId,
        ...templateColumns(template),
        version: 1,
        status: 'draft',
        built_in_key: null,
        created_at: now,
        updated_at: now,
        updated_by: caller.memberId,
      })
      .execute()
    return answer(c, await templateFor(db, caller, id), 201)
  })

  app.post('/templates/import', async c => {
    const { content } = await readBody(c, Import)
    const { template, warnings } = readPipelineFile(content)
    return c.json({ data: template, meta: { warnings } })
  })

  app.get('/templates/:id', async c => answer(c, await templateFor(db, c.get('caller'), c.req.param('id'))))

  app.put('/templates/:id', allowed('canManageTemplates'), async c => {
    const caller = c.get('caller')
    const id = c.req.param('id')
    const changedTemplate = await readBody(c, Template)
    const { changesDefault } = await readBody(c, Change)
    const saved = await db.transaction().execute(async tx => {
      // Locks the workspace, so that two templates can't become its default at the same time.
      if (changedTemplate.isDefault) await lockRow(tx, 'workspaces', caller.workspaceId)
      await lockRow(tx, 'templates', id)
      const row = await templateRow(tx, caller.workspaceId, id)
      mustBeNewest(row, c.req.header('if-match'))
      const isDefault = changesDefault ? changedTemplate.isDefault : row.is_default === 1
      const template = { ...changedTemplate, isDefault }
      if (template.isDefault && row.status !== 'published') throw notPublished()
      if (row.status === 'published' && !template.stages.length) throw withoutStages()

      await tx
        .updateTable('templates')
        .set({
          ...templateColumns(template),
          version: row.version + 1,
          updated_at: house.now().toISOString(),
          updated_by: caller.memberId,
        })
        .where('id', '=', id)
        .execute()
      if (template.isDefault) await clearOtherDefaults(tx, caller, id)
      return templateFor(tx, caller, id)
    })
    return answer(c, saved)
  })

  app.post('/templates/:id/publish', allowed('canManageTemplates'), async c => {
    const caller = c.get('caller')
    const id = c.req.param('id')
    const published = await db.transaction().execute(async tx => {
      await lockRow(tx, 'templates', id)
      const row = await templateRow(tx, caller.workspaceId, id)
      mustBeNewest(row, c.req.header('if-match'))
      if (!JSON.parse(row.stages).length) throw withoutStages()
      await tx.updateTable('templates').set({ status: 'published' }).where('id', '=', id).execute()
      return templateFor(tx, caller, id)
    })
    return answer(c, published)
  })

  app.get('/templates/:id/export', async c => {
    const row = await templateRow(db, c.get('caller').workspaceId, c.req.param('id'))
    return c.body(writePipelineFile(row, pipelineOfRow(row)), 200, { 'content-type': 'application/yaml' })
  })
}

/**
 * Refuses a change when somebody else has saved the template since. `seenTag` names the
 * version that the user has changed.
 */
function mustBeNewest({ id, name, version }: Row<'templates'>, seenTag: string | undefined) {
  if (seenTag !== undefined && seenTag !== `"${id}:${version}"`) {
    throw new Refusal('precondition_failed', `${name} was saved by someone else meanwhile.`)
  }
}

const notPublished = () =>
  new Refusal('validation_failed', 'Publish the template first: only then can it be the default.')
const withoutStages = () => new Refusal('validation_failed', 'Add a stage first: this template has none.')

const templateColumns = (template: TemplateInput) => ({
  name: template.name,
  description: template.description,
  is_default: template.isDefault ? (1 as const) : (0 as const),
  kind: template.kind,
  loop: template.loop && JSON.stringify(template.loop),
  stages: JSON.stringify(template.stages),
})

const clearOtherDefaults = (tx: Tx, caller: Caller, id: string) =>
  tx
    .updateTable('templates')
    .set({ is_default: 0 })
    .where('workspace_id', '=', caller.workspaceId)
    .where('id', '!=', id)
    .where('is_default', '=', 1)
    .execute()

async function templateFor(db: Db, caller: Caller, id: string) {
  const row = await templateRow(db, caller.workspaceId, id)
  const projects = await projectsByTemplate(db, caller.workspaceId)
  return templateRecord(row, projects.get(id) ?? [])
}

/** The names of the projects that were made from each template, by the template's id. */
async function projectsByTemplate(db: Db, workspaceId: string): Promise<Map<string, string[]>> {
  const projects = await db
    .selectFrom('projects')
    .select(['template_id', 'name'])
    .where('workspace_id', '=', workspaceId)
    .where('deleted_at', 'is', null)
    .where('template_id', 'is not', null)
    .orderBy('name')
    .execute()
  const names = new Map<string, string[]>()
  for (const { template_id, name } of projects) {
    if (template_id) names.set(template_id, [...(names.get(template_id) ?? []), name])
  }
  return names
}
