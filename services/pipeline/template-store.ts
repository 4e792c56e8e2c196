// The workspace's templates. Each workspace has at least the standard one.

import { standardPipeline } from '../../common/stage-kinds'
import type { PipelineTemplate, TemplateStage } from '../../main/session/records'
import { type House, newId } from '../house'
import { notFound } from '../http/refusal'
import type { Db } from '../storage/records'
import type { Row } from './rows'
import { type Pipeline, pipelineOfTemplate } from './rules/pipeline-form'

export const STANDARD: TemplateStage[] = standardPipeline()

/** The columns of a project whose pipeline comes from its repository and not from a template. */
export const NO_TEMPLATE = { template_id: null, template_name: null, template_version: null } as const

const BUILT_IN_KEY = 'standard'

/** Adds the standard template to a workspace that doesn't have it yet. Called before templates are looked for. */
export async function addStandardTemplate(db: Db, house: House, workspaceId: string): Promise<void> {
  const now = house.now().toISOString()
  await db
    .insertInto('templates')
    .values({
      id: newId('tpl'),
      workspace_id: workspaceId,
      name: 'Standard MVP',
      description: 'Premise to production with approval gates',
      is_default: 1,
      kind: 'linear',
      loop: null,
      stages: JSON.stringify(STANDARD),
      version: 1,
      status: 'published',
      built_in_key: BUILT_IN_KEY,
      created_at: now,
      updated_at: now,
      updated_by: null,
    })
    .onConflict(conflict => conflict.columns(['workspace_id', 'built_in_key']).doNothing())
    .execute()
}

export async function templateRow(db: Db, workspaceId: string, id: string): Promise<Row<'templates'>> {
  const row = await db
    .selectFrom('templates')
    .selectAll()
    .where('workspace_id', '=', workspaceId)
    .where('id', '=', id)
    .executeTakeFirst()
  if (!row) throw notFound('template')
  return row
}

export async function standardTemplate(db: Db, house: House, workspaceId: string) {
  await addStandardTemplate(db, house, workspaceId)
  return db
    .selectFrom('templates')
    .selectAll()
    .where('workspace_id', '=', workspaceId)
    .where('built_in_key', '=', BUILT_IN_KEY)
    .executeTakeFirstOrThrow()
}

export const pipelineOfRow = (row: Row<'templates'>): Pipeline =>
  pipelineOfTemplate({
    kind: row.kind,
    stages: JSON.parse(row.stages),
    loop: row.loop && JSON.parse(row.loop),
  })

/** `projects` are the names of the projects that were made from the template. */
export const templateRecord = (row: Row<'templates'>, projects: string[]): PipelineTemplate => ({
  id: row.id,
  name: row.name,
  description: row.description,
  isDefault: row.is_default === 1,
  kind: row.kind,
  loop: row.loop && JSON.parse(row.loop),
  stages: JSON.parse(row.stages),
  version: row.version,
  status: row.status,
  builtIn: row.built_in_key !== null,
  builtInKey: row.built_in_key,
  usage: { projectCount: projects.length, projects: projects.map(name => ({ name })) },
  createdAt: row.created_at,
  updatedAt: row.updated_at,
  updatedBy: row.updated_by,
})
