// Answers the screens about the workspace's templates: the pipelines that new projects are made from. The pipeline
// service keeps them.

import { nameSlug } from '../../../common/texts'
import { handle } from '../../core/bridge/handlers'
import { TemplatesChannels } from '../../core/bridge/templates'
import { fail, ok, type Result } from '../../core/result'
import {
  call,
  callOnce,
  idempotent,
  isMissingRoute,
  path,
  readPages,
  rememberTemplate,
  streamBytes,
  withModes,
} from '../../session'
import type { PipelineTemplate, TemplateChange, TemplateInput } from '../../session/records'
import type { ShellWindow } from '../../shell/types'
import { saveAs } from '../files/save'
import { clean } from './clean'
import { importYaml } from './import'

const MAX_PAGES = 20
const LONGEST_FILE_NAME = 60

const text = (value: unknown) => String(value ?? '')

export function registerTemplatesHandlers(): void {
  handle(TemplatesChannels.list, list)
  handle(TemplatesChannels.create, (_, input) => create(input))
  handle(TemplatesChannels.update, (_, id, version, input) => update(text(id), Number(version), input))
  handle(TemplatesChannels.publish, (_, id, version) =>
    publish(text(id), version === undefined ? undefined : Number(version)),
  )
  handle(TemplatesChannels.exportYaml, (from, id, name) => exportYaml(from, text(id), text(name)))
  handle(TemplatesChannels.importYaml, (_, content) => importYaml(typeof content === 'string' ? content : ''))
}

const templatePath = (id: unknown) => path`/templates/${text(id)}`

/** Headers with the version that the user has seen. The service refuses to change a newer one. */
const ifUnchanged = (id: string, version: number) => ({ 'if-match': `"${id}:${version}"` })

async function list(): Promise<Result<PipelineTemplate[]>> {
  const templates = await readPages(
    '/templates',
    { limit: '100' },
    { each: rememberWithModes, maxPages: MAX_PAGES },
  )
  return !templates.ok && templates.error.code === 'not_found'
    ? fail('templates_unsupported', 'The Pipeline API doesn’t store templates yet.')
    : templates
}

/** Publishes a template. Without a version, the newest one is published, whoever has made it. */
function publish(id: string, version?: number): Promise<Result<PipelineTemplate>> {
  const headers = { ...idempotent(), ...(version !== undefined && ifUnchanged(id, version)) }
  return received(call('POST', `${templatePath(id)}/publish`, undefined, headers))
}

async function create(input: TemplateInput): Promise<Result<PipelineTemplate>> {
  const template = clean(input)
  return template.ok ? received(callOnce('POST', '/templates', template.data)) : template
}

/** Refused when the template has a newer version than the one that was edited. */
async function update(id: string, version: number, input: TemplateChange): Promise<Result<PipelineTemplate>> {
  const template = clean(input)
  if (!template.ok) return template
  // When the user has left `isDefault` as it was, it isn't changed: another template may have become the default since.
  const change = { ...template.data, changesDefault: input.changesDefault !== false }
  return received(callOnce('PUT', templatePath(id), change, ifUnchanged(id, version)))
}

/** Remembers the template that the service answers a request with. */
async function received(request: Promise<Result<PipelineTemplate>>): Promise<Result<PipelineTemplate>> {
  const template = await request
  return template.ok ? ok(rememberWithModes(template.data)) : template
}

/** Remembers the template, so that its projects needn't read it again to learn in which modes their stages work. */
function rememberWithModes(template: PipelineTemplate): PipelineTemplate {
  rememberTemplate(template)
  return withModes(template)
}

function exportYaml(over: ShellWindow, id: string, name: string): Promise<Result<string | null>> {
  const question = {
    title: 'Export template as YAML',
    name: `${nameSlug(name, 'template', LONGEST_FILE_NAME).replace(/-$/, '')}.pipeline.yaml`,
    button: 'Export',
    filters: [{ name: 'YAML', extensions: ['yaml', 'yml'] }],
  }
  return saveAs(over, question, async () => {
    const content = await streamBytes(`${templatePath(id)}/export`)
    return isMissingRoute(content)
      ? fail('templates_yaml_unsupported', 'Update the Pipeline API to export templates as YAML.')
      : content
  })
}
