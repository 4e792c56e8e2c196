// Pipeline templates. `update` and `publish` are refused when the template has a newer version than the one that is named.

import type { ImportedTemplate } from '../../pipeline/templates/import'
import type { PipelineTemplate, TemplateChange, TemplateInput } from '../../session/records'
import type { Result } from '../result'
import { ask, channels } from './operations'

export const TemplatesChannels = channels(
  'templates:',
  {
    list: ask<() => Result<PipelineTemplate[]>>(),
    create: ask<(input: TemplateInput) => Result<PipelineTemplate>>(),
    update: ask<(id: string, version: number, input: TemplateChange) => Result<PipelineTemplate>>(),
    publish: ask<(id: string, version?: number) => Result<PipelineTemplate>>(),
    exportYaml: ask<(id: string, name: string) => Result<string | null>>(),
    importYaml: ask<(content: string) => Result<ImportedTemplate>>(),
  },
  // By the rule for names, these channels would be called "templates:export-yaml" and "templates:import-yaml".
  {
    exportYaml: 'templates:exportYaml',
    importYaml: 'templates:importYaml',
  },
)
