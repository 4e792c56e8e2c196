/** What the user has chosen in the dialog that imports a repository, whether that will do, and the import itself. */
import { useState } from 'react'
import { parseGitUrl } from '../../../common/repositories'
import type { GitHubRepository } from '../../../main/git/github/repositories'
import type { Project } from '../../../main/session/records'
import { useApi } from '../../ui/data'
import { usePublishedTemplates } from '../new-project/template-choice'
import { useRepositoryPipelineFile } from '../pipeline-file'
import { orderBranches } from './branch-list'
import { importProject, type StartFrom } from './import-project'
import type { PipelineFrom } from './pipeline-choice'
import { deriveNameFromUrl, deriveProjectName } from './repository-names'
import type { Source } from './sources'

export function useImportForm(onImported: (project: Project, startFrom: StartFrom) => void) {
  const [source, setSource] = useState<Source>('github')
  const [repository, setRepository] = useState<GitHubRepository | null>(null)
  const [gitUrl, setGitUrl] = useState('')
  const [branch, setBranch] = useState('')
  // Null while the name follows the repository's.
  const [typedName, setTypedName] = useState<string | null>(null)
  const [startFrom, setStartFrom] = useState<StartFrom>('analyze')
  const [pipelineFrom, setPipelineFrom] = useState<PipelineFrom>('file')

  const [submitting, setSubmitting] = useState(false)
  const [error, setError] = useState<string | null>(null)
  // Set when the project was made, but something after that failed.
  const [imported, setImported] = useState<Project | null>(null)
  const locked = submitting || imported !== null

  const templates = usePublishedTemplates()
  const template = templates.templates[0] ?? null

  const isByUrl = source === 'giturl'
  const address = parseGitUrl(gitUrl)
  const derivedName = isByUrl ? deriveNameFromUrl(gitUrl) : deriveProjectName(repository?.name ?? '')
  const projectName = typedName ?? derivedName

  const branches = useBranches(source, repository)
  const isBranchInvalid = Boolean(branch.trim()) && branches.names?.includes(branch.trim()) === false
  const pipeline = useRepositoryPipelineFile(
    source === 'github' && repository && !isBranchInvalid ? repository.name : null,
    branch,
  )

  const hasRepository = isByUrl ? address !== null : repository !== null
  const isLoaded = templates.isKnown && !pipeline.loading
  const canImport = Boolean(projectName.trim()) && hasRepository && !isBranchInvalid && isLoaded

  function changeSource(newSource: Source) {
    setSource(newSource)
    setRepository(null)
    setBranch('')
    setError(null)
  }

  function chooseRepository(newRepository: GitHubRepository) {
    setRepository(newRepository)
    setBranch(newRepository.defaultBranch || 'main')
    setPipelineFrom('file')
    setError(null)
  }

  async function submit() {
    if (!canImport || locked) return
    setSubmitting(true)
    setError(null)
    const { file } = pipeline
    const outcome = await importProject({
      name: projectName.trim(),
      repository: (isByUrl ? address : repository)!,
      branch: branch.trim(),
      startFrom,
      template,
      pipelineFile: file?.status === 'valid' && pipelineFrom === 'file' ? file.content : null,
    })

    // After a success nothing can be pressed until the dialog's owner takes it away.
    if (outcome.project && !outcome.error) return onImported(outcome.project, startFrom)
    setSubmitting(false)
    setError(outcome.error)
    setImported(outcome.project)
  }

  return {
    source,
    changeSource,
    isByUrl,
    repository,
    chooseRepository,
    gitUrl,
    setGitUrl,
    /** Null while the URL isn't one of a repository. */
    address,
    branch,
    setBranch,
    branches,
    isBranchInvalid,
    projectName,
    setTypedName,
    /** What would have to be typed again. */
    isTyped: gitUrl.trim() !== '' || Boolean(typedName?.trim()),
    startFrom,
    setStartFrom,
    templates,
    template,
    /** The pipeline that the repository brings along. */
    pipeline,
    pipelineFrom,
    setPipelineFrom,
    canImport,
    submit,
    submitting,
    imported,
    /** Whether the choices can't be changed any more. */
    locked,
    error,
  }
}

export type ImportForm = ReturnType<typeof useImportForm>

/** `names` has the branches of the chosen repository. Null while they aren't known. */
function useBranches(source: Source, repository: GitHubRepository | null) {
  const { data, loading, error } = useApi(
    'mcp.listBranches',
    repository && (() => window.plovin!.mcp.listBranches(source, repository.name)),
    [source, repository?.name],
  )
  return { names: repository && data && !error ? orderBranches(data, repository) : null, loading, error }
}
