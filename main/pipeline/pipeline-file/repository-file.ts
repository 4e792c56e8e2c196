// Reads the pipeline file of a repository on GitHub, for a project that is about to be made from it.

import { PIPELINE_FILE_PATH } from '../../../common/pipelines'
import { fail, ok, type Result } from '../../core/result'
import { github } from '../../git'
import { importYaml } from '../templates/import'
import { issuesOf } from '../templates/issues'
import type { RepositoryPipelineFile } from './records'

const REPOSITORY = /^[\w.-]+\/[\w.-]+$/
/** Codes of errors that say what is wrong with the file itself. */
const FILE_ERRORS = ['validation_failed', 'template_version_unsupported']

const noFile = ok({ status: 'none' } as const)

/** Without a branch, the repository's default branch is read. */
export async function repositoryFile(
  repository: string,
  branch: string,
): Promise<Result<RepositoryPipelineFile>> {
  if (!REPOSITORY.test(repository)) return noFile
  const read = await github.readRepositoryFile(repository, PIPELINE_FILE_PATH, branch || undefined)
  if (!read.ok) return fail('github_failed', read.error.message)
  const content = read.data
  if (!content?.trim()) return noFile

  const imported = await importYaml(content)
  if (!imported.ok) {
    const { code, message, data } = imported.error
    // The service is too old to read pipeline files, so it can't use this one either.
    if (code === 'templates_yaml_unsupported') return noFile
    return FILE_ERRORS.includes(code)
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
