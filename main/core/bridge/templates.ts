// Pipeline templates.

import type { ImportedTemplate } from '../../pipeline/templates/import'
import type { PipelineTemplate, TemplateChange, TemplateInput } from '../../session/records'
import type { Result } from '../result'

export const TemplatesChannels = {
  list: 'templates:list',
  create: 'templates:create',
  update: 'templates:update',
  publish: 'templates:publish',
  exportYaml: 'templates:exportYaml',
  importYaml: 'templates:importYaml',
} as const

export interface TemplatesRequests {
  'templates:list': () => Result<PipelineTemplate[]>
  'templates:create': (input: TemplateInput) => Result<PipelineTemplate>
  'templates:update': (id: string, version: number, input: TemplateChange) => Result<PipelineTemplate>
  /** Refused when the template has a newer version than the one that is named. */
  'templates:publish': (id: string, version?: number) => Result<PipelineTemplate>
  'templates:exportYaml': (id: string, name: string) => Result<string | null>
  'templates:importYaml': (content: string) => Result<ImportedTemplate>
}
