// Reads the pipeline that a repository on GitHub brings along, for a project that doesn't exist yet.

import { PIPELINE_FILE_PATH } from '../../../common/pipelines'
import { fail, ok, type Result } from '../../core/result'
import { github } from '../../git'
import { importYaml } from '../templates/import'
import { issuesOf } from '../templates/issues'
import type { RepositoryPipelineFile } from './records'

const REPOSITORY = /^[\w.-]+\/[\w.-]+$/
const UNREADABLE = ['validation_failed', 'template_version_unsupported']

const none = ok({ status: 'none' } as const)

/** Without a branch, on the repository's default branch. */
export async function repositoryFile(
  repository: string,
  branch: string,
): Promise<Result<RepositoryPipelineFile>> {
  if (!REPOSITORY.test(repository)) return none
  const read = await github.readRepositoryFile(repository, PIPELINE_FILE_PATH, branch || undefined)
  if (!read.ok) return fail('github_failed', read.error.message)
  const content = read.data
  if (!content?.trim()) return none
  const imported = await importYaml(content)
  if (!imported.ok) {
    const { code, message, data } = imported.error
    if (code === 'templates_yaml_unsupported') return none
    return UNREADABLE.includes(code)
      ? ok({ status: 'invalid', message, issues: issuesOf(data?.issues) })
      : imported
  }
  const { input, warnings } = imported.data
  if (!input.stages.length) return ok(withoutStages)
  return ok({
    status: 'valid',
    content,
    name: input.name,
    kind: input.kind === 'loop' && input.loop ? 'loop' : 'linear',
    stageCount: input.stages.length,
    warnings,
  })
}

const withoutStages: RepositoryPipelineFile = {
  status: 'invalid',
  message: 'The pipeline file has a problem: spec.stages: required: at least one stage',
  issues: [{ field: 'spec.stages', issue: 'required: at least one stage', line: null }],
}
