/** Makes a project from a repository that exists already: which one, on which branch, and how the pipeline begins. */
import { Link2 } from 'lucide-react'
import { useState } from 'react'
import { parseGitUrl } from '../../../common/repositories'
import type { GitHubRepository } from '../../../main/git/github/repositories'
import type { Project } from '../../../main/session/records'
import { useApi } from '../../ui/data'
import { Button, Dialog, Field, InlineAlert, Input, SegmentedControl } from '../../ui/kit'
import { usePublishedTemplates } from '../new-project/template-choice'
import { useRepositoryPipelineFile } from '../pipeline-file'
import { StageNeeds, useStageNeeds } from '../stage-needs'
import { orderBranches } from './branch-list'
import { BranchPicker } from './branch-picker'
import { ChoiceOfTwo } from './choice-of-two'
import styles from './import.module.css'
import { importProject, type StartFrom } from './import-project'
import { NotListed } from './not-listed'
import { PipelineChoice, type PipelineFrom } from './pipeline-choice'
import { ProviderRepositories, useProviders } from './provider-repositories'
import { deriveNameFromUrl, deriveProjectName } from './repository-names'
import { SOURCES, type Source } from './sources'

const START_OPTIONS = [
  {
    value: 'analyze' as const,
    title: 'Analyze codebase first',
    description: 'Rebuild the spec from the code, then resume.',
  },
  {
    value: 'stage01' as const,
    title: 'Start at Stage 01',
    description: 'Ignore the code and run the full pipeline.',
  },
]

interface ImportRepositoryDialogProps {
  /** Those that the workspace's projects use. */
  existingRepos?: readonly string[]
  onClose: () => void
  onImported: (project: Project, startFrom: StartFrom) => void
}

export function ImportRepositoryDialog({
  existingRepos = [],
  onClose,
  onImported,
}: ImportRepositoryDialogProps) {
  const providers = useProviders()
  const templates = usePublishedTemplates()
  const template = templates.templates[0] ?? null

  const [source, setSource] = useState<Source>('github')
  const [repository, setRepository] = useState<GitHubRepository | null>(null)
  const [gitUrl, setGitUrl] = useState('')
  const [branch, setBranch] = useState('')
  /** Null while the name follows the repository. */
  const [typedName, setTypedName] = useState<string | null>(null)
  const [startFrom, setStartFrom] = useState<StartFrom>('analyze')
  const [pipelineFrom, setPipelineFrom] = useState<PipelineFrom>('file')
  const [submitting, setSubmitting] = useState(false)
  const [error, setError] = useState<string | null>(null)
  /** The project is there, but not as it was asked for. */
  const [imported, setImported] = useState<Project | null>(null)

  const byUrl = source === 'giturl'
  const address = parseGitUrl(gitUrl)
  const projectName =
    typedName ?? (byUrl ? deriveNameFromUrl(gitUrl) : deriveProjectName(repository?.name ?? ''))
  const branches = useBranches(source, repository)
  const invalidBranch = Boolean(branch.trim()) && branches.names?.includes(branch.trim()) === false
  const pipeline = useRepositoryPipelineFile(
    source === 'github' && repository && !invalidBranch ? repository.name : null,
    branch,
  )
  const locked = submitting || imported !== null
  const canImport =
    Boolean(projectName.trim()) &&
    templates.known &&
    !invalidBranch &&
    !pipeline.loading &&
    (byUrl ? address !== null : repository !== null)

  function changeSource(next: Source) {
    setSource(next)
    setRepository(null)
    setBranch('')
    setError(null)
  }
  function choose(next: GitHubRepository) {
    setRepository(next)
    setBranch(next.defaultBranch || 'main')
    setPipelineFrom('file')
    setError(null)
  }
  const close = () => (imported ? onImported(imported, startFrom) : onClose())

  async function submit() {
    if (!canImport || locked) return
    setSubmitting(true)
    setError(null)
    const { file } = pipeline
    const outcome = await importProject({
      name: projectName.trim(),
      repository: (byUrl ? address : repository)!,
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

  return (
    <Dialog
      width={640}
      title="Import repository"
      subtitle="Plovin reads the codebase and rebuilds the spec before the pipeline resumes."
      busy={submitting}
      onClose={close}
      footerNote="Read-only until you approve the first push"
      footer={
        imported ? (
          <Button variant="primary" onClick={close}>
            Close
          </Button>
        ) : (
          <>
            <Button disabled={submitting} onClick={onClose}>
              Cancel
            </Button>
            <Button variant="primary" loading={submitting} disabled={!canImport} onClick={submit}>
              {submitting ? 'Importing…' : 'Import repository'}
            </Button>
          </>
        )
      }
    >
      <div className={styles.form}>
        <StageNeeds needs={useStageNeeds(template)} onLeave={onClose} />
        <div className={styles.choice}>
          <span className={styles.label}>Source</span>
          <SegmentedControl label="Source" options={SOURCES} value={source} onChange={changeSource} />
        </div>
        {byUrl ? (
          <Field
            label="Repository URL"
            error={gitUrl.trim() && !address && 'Use an HTTPS or SSH Git URL that ends in owner/repository.'}
          >
            <Input
              mono
              autoFocus
              icon={Link2}
              spellCheck={false}
              placeholder="https://github.com/acme/field-ops.git"
              value={gitUrl}
              disabled={locked}
              onChange={event => setGitUrl(event.target.value)}
            />
            {(address || !gitUrl.trim()) && (
              <p className={styles.hint}>Any HTTPS or SSH Git URL Plovin can reach from this machine.</p>
            )}
          </Field>
        ) : (
          <ProviderRepositories
            providers={providers}
            provider={source}
            selected={repository}
            used={existingRepos}
            disabled={locked}
            onSelect={choose}
          />
        )}
        <div className={styles.two}>
          <BranchPicker
            value={branch}
            onChange={setBranch}
            branches={branches.names}
            defaultBranch={repository?.defaultBranch ?? null}
            loading={branches.loading}
            error={branches.error}
            repository={repository?.name ?? null}
            invalid={invalidBranch}
            disabled={locked || (!byUrl && !repository)}
          />
          <Field label="Project name" hint={byUrl ? 'From URL' : 'From repo name'}>
            <Input
              placeholder="Field Ops App"
              value={projectName}
              disabled={submitting}
              onChange={event => setTypedName(event.target.value)}
            />
          </Field>
        </div>
        {source === 'github' && repository && (
          <PipelineChoice
            {...pipeline}
            template={template}
            value={pipelineFrom}
            onChange={setPipelineFrom}
            disabled={locked}
          />
        )}
        <ChoiceOfTwo label="Start from" options={START_OPTIONS} value={startFrom} onChange={setStartFrom} />
        {!templates.known && templates.error && (
          <NotListed error={templates.error} onRetry={templates.reload} />
        )}
        {error && <InlineAlert tone="danger">{error}</InlineAlert>}
      </div>
    </Dialog>
  )
}

/** Those of the chosen repository; null while they aren't known. */
function useBranches(source: Source, repository: GitHubRepository | null) {
  const { data, loading, error } = useApi(
    'mcp.listBranches',
    repository && (() => window.plovin!.mcp.listBranches(source, repository.name)),
    [source, repository?.name],
  )
  return { names: repository && data && !error ? orderBranches(data, repository) : null, loading, error }
}
