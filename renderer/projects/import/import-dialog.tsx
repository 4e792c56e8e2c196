/** Makes a project from a repository that exists already: which one, on which branch, and how the pipeline begins. */
import { Link2 } from 'lucide-react'
import type { Project } from '../../../main/session/records'
import { Button, Dialog, Field, InlineAlert, Input, SegmentedControl } from '../../ui/kit'
import { StageNeeds, useStageNeeds } from '../stage-needs'
import { BranchPicker } from './branch-picker'
import { ChoiceOfTwo } from './choice-of-two'
import styles from './import.module.css'
import { type ImportForm, useImportForm } from './import-form'
import type { StartFrom } from './import-project'
import { NotListed } from './not-listed'
import { PipelineChoice } from './pipeline-choice'
import { ProviderRepositories, useProviders } from './provider-repositories'
import { SOURCES } from './sources'

/**
 * `as const` keeps each value a literal type, so that ChoiceOfTwo accepts them as a StartFrom
 * instead of a plain string. The choice ends up as the source's mode: 'analyze' is sent as
 * "import", and 'stage01' as "existing".
 */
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
  /** The repositories that the workspace's projects use. */
  existingRepos?: readonly string[]
  /**
   * Called when the user leaves without a project having been made, whether by Cancel, by closing
   * the dialog, or through the notice about the stages' needs.
   */
  onClose: () => void
  /**
   * Called once there is a project to open: by the form right after an import without errors, or
   * by `close` when the project was made but its branch couldn't be set. The owner has to take the
   * dialog away then, because the form stays in its submitting state after a success.
   */
  onImported: (project: Project, startFrom: StartFrom) => void
}

export function ImportRepositoryDialog({
  existingRepos = [],
  onClose,
  onImported,
}: ImportRepositoryDialogProps) {
  // The form holds all choices and runs the import. This component only lays them out and decides
  // what closing means.
  const form = useImportForm(onImported)
  // `locked` outlasts `submitting`. After a partial failure `submitting` is false again, so the
  // dialog can be closed, while `locked` keeps the repository, branch and pipeline as they were
  // imported.
  const { source, repository, template, templates, imported, submitting, locked } = form
  // Looks at the same template that the import will use, which is the first published one, or null
  // when there is none.
  const needs = useStageNeeds(template)

  // A project that was made with a failure at the end is opened once the user has read about that.
  const close = () => (imported ? onImported(imported, form.startFrom) : onClose())

  // Say the project is made but setting its branch to "develop" fails. Then `imported` and
  // `form.error` are both set: the footer swaps Cancel and Import for a single Close, nothing
  // counts as unsaved any more, and closing hands the project to `onImported`. If making the
  // project fails, `imported` stays null and the user can correct the choices and import again.
  return (
    <Dialog
      width={640}
      title="Import repository"
      subtitle="Plovin reads the codebase and rebuilds the spec before the pipeline resumes."
      busy={submitting}
      unsaved={form.isTyped && !imported}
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
            <Button variant="primary" loading={submitting} disabled={!form.canImport} onClick={form.submit}>
              {submitting ? 'Importing…' : 'Import repository'}
            </Button>
          </>
        )
      }
    >
      <div className={styles.form}>
        <StageNeeds needs={needs} onLeave={onClose} />
        <div className={styles.choice}>
          <span className={styles.label}>Source</span>
          <SegmentedControl label="Source" options={SOURCES} value={source} onChange={form.changeSource} />
        </div>
        <RepositoryChoice form={form} existingRepos={existingRepos} />
        <div className={styles.two}>
          <BranchPicker
            value={form.branch}
            onChange={form.setBranch}
            branches={form.branches.names}
            defaultBranch={repository?.defaultBranch ?? null}
            loading={form.branches.loading}
            error={form.branches.error}
            repository={repository?.name ?? null}
            invalid={form.isBranchInvalid}
            disabled={locked || (!form.isByUrl && !repository)}
          />
          <Field label="Project name" hint={form.isByUrl ? 'From URL' : 'From repo name'}>
            <Input
              placeholder="Field Ops App"
              value={form.projectName}
              disabled={submitting}
              onChange={event => form.setTypedName(event.target.value)}
            />
          </Field>
        </div>
        {source === 'github' && repository && (
          <PipelineChoice
            {...form.pipeline}
            template={template}
            value={form.pipelineFrom}
            onChange={form.setPipelineFrom}
            disabled={locked}
          />
        )}
        <ChoiceOfTwo
          label="Start from"
          options={START_OPTIONS}
          value={form.startFrom}
          onChange={form.setStartFrom}
        />
        {!templates.isKnown && templates.error && (
          <NotListed error={templates.error} onRetry={templates.reload} />
        )}
        {form.error && <InlineAlert tone="danger">{form.error}</InlineAlert>}
      </div>
    </Dialog>
  )
}

interface RepositoryChoiceProps {
  form: ImportForm
  existingRepos: readonly string[]
}

/** The list of a provider's repositories, or the field for a repository's URL. */
function RepositoryChoice({ form, existingRepos }: RepositoryChoiceProps) {
  // Called before the source is looked at, since hooks have to run in the same order on each
  // render. It also keeps the providers' state in this component while the user switches to a URL
  // and back.
  const providers = useProviders()
  const { source, gitUrl, address, locked } = form
  // Past this check `source` can only be a provider, which is what ProviderRepositories takes.
  if (source !== 'giturl') {
    return (
      <ProviderRepositories
        providers={providers}
        provider={source}
        selected={form.repository}
        usedRepositories={existingRepos}
        disabled={locked}
        onSelect={form.chooseRepository}
      />
    )
  }
  // The error and the hint never show together. A blank field has only the hint;
  // "github.com/acme/shop" has no protocol, so `address` is null and only the error shows; with a
  // valid address the hint returns.
  return (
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
        onChange={event => form.setGitUrl(event.target.value)}
      />
      {(address || !gitUrl.trim()) && (
        <p className={styles.hint}>Any HTTPS or SSH Git URL Plovin can reach from this machine.</p>
      )}
    </Field>
  )
}
