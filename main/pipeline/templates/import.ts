// Reads a template from the text of a YAML file. The pipeline service does the reading, since it knows the form of
// these files. It stores nothing.

import { validMode } from '../../../common/stage-modes'
import { fail, ok, type Result } from '../../core/result'
import { isMissingRoute, send } from '../../session'
import type { FileIssue, TemplateInput } from '../../session/records'
import { issuesOf } from './issues'

const TEMPLATE_FILE_MAX_BYTES = 256 * 1024

export interface ImportedTemplate {
  input: TemplateInput
  /** What the file says and the template can't have. It is left out. */
  warnings: FileIssue[]
}

export async function importYaml(content: string): Promise<Result<ImportedTemplate>> {
  if (!content.trim()) return fail('validation_failed', 'The file is empty.')
  if (Buffer.byteLength(content) > TEMPLATE_FILE_MAX_BYTES) {
    const limit = TEMPLATE_FILE_MAX_BYTES / 1024
    return fail(
      'validation_failed',
      `The file is larger than ${limit} KB. A template file is much smaller than that.`,
    )
  }

  const answer = await send<TemplateInput | null>('POST', '/templates/import', { content, dryRun: true })
  if (isMissingRoute(answer)) {
    return fail(
      'templates_yaml_unsupported',
      'Update the Pipeline API to import YAML templates. JSON template files still import.',
    )
  }
  if (!answer.ok) return answer

  const { data, meta } = answer.data
  if (!Array.isArray(data?.stages)) {
    return fail('invalid_response', 'The Pipeline API answered the import without a template.')
  }
  const stages = data.stages.map(stage => ({ ...stage, mode: validMode(stage.kind, stage.mode) }))
  return ok({ input: { ...data, stages }, warnings: issuesOf(meta?.warnings) })
}
