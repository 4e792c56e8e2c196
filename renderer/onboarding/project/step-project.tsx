/** The welcome's last step: the first project, whose first stage begins as soon as the project is there. */
import { Check, CircleAlert, Folder, FolderPlus, Info } from 'lucide-react'
import { PIPELINE_FILE_PATH } from '../../../common/pipelines'
import type { ReposStatus } from '../../../main/git/repositories/records'
import type { RepositoryPipelineFile } from '../../../main/pipeline/pipeline-file/records'
import type { Project } from '../../../main/session/records'
import { toolIconComponent } from '../../integrations/catalog'
import { ChoiceOfTwo } from '../../projects/import/choice-of-two'
import { RepositoryPicker } from '../../projects/import/repository-picker'
import { NewRepositoryField } from '../../projects/new-project/repository-field'
import { repositoryFileSummary } from '../../projects/pipeline-file'
import { useStageNeeds } from '../../projects/stage-needs'
import { useConnectivity } from '../../ui/data'
import { counted } from '../../ui/format'
import { Button, Field, InlineAlert, Input, Loading, SkeletonBlock, Textarea } from '../../ui/kit'
import { useStageAccess } from '../../ui/session'
import { ErrorBanner, Note, WizardFooter, WizardStep } from '../frame/parts'
import { type FirstProject, type Mode, useFirstProject } from './first-project'
import styles from './project.module.css'

/**
 * Shared by both variants of the step, so that the heading is the same whether or not the person
 * can start projects.
 */
const HEAD = {
  title: 'Import or create your first project',
  subtitle: 'Bring in a repository that already exists, or start a new one from a one-line premise.',
}

/**
 * The values are marked as const to keep the types 'import' and 'create'. As plain strings they
 * would no longer fit chooseMode, which takes a Mode.
 */
const MODES = [
  {
    value: 'import' as const,
    title: 'Import a repository',
    description: 'Stage 01 reads its code before it writes the spec.',
  },
  {
    value: 'create' as const,
    title: 'Create a new project',
    description: 'Start at Stage 01 from a premise. A new repository is created.',
  },
]

/**
 * Made once, outside the components. A component type created during rendering would be a new one
 * each time, and React would mount the icon again.
 */
const GitHubMark = toolIconComponent('github')

interface StepProjectProps {
  templateId: string | null
  /** Whether the user has chosen the template in the welcome, rather than getting the workspace's default. */
  templateFromStep: boolean
  /** Leads to the step in which GitHub is connected. */
  onRepository: () => void
  /** Null for somebody who can't start projects. */
  onFinish: (project: Project | null) => void
  onBack: () => void
  onSkip: () => void
}

/**
 * The two variants are separate components because hooks can't be called conditionally. This way
 * the drafts, repository checks and template lookups of StartProject don't run for somebody who
 * can't use them.
 */
export function StepProject(props: StepProjectProps) {
  const { canRun } = useStageAccess()
  return canRun ? <StartProject {...props} /> : <FinishAsReviewer {...props} />
}

/**
 * Passes no onSkip, since there is nothing to skip: finishing hands over null in place of a
 * project.
 */
const FinishAsReviewer = ({ onBack, onFinish }: StepProjectProps) => (
  <WizardStep
    {...HEAD}
    footer={
      <WizardFooter
        onBack={onBack}
        primary={{ label: 'Finish setup', icon: Check, onClick: () => onFinish(null) }}
      />
    }
  >
    <Note icon={Info}>
      As a reviewer you review what each stage produces and comment on it; admins and product builders start
      projects and approve. The workspace’s projects are in Projects once you finish.
    </Note>
  </WizardStep>
)

/**
 * Lays out the form, while useFirstProject keeps its state and does the work. The fields get the
 * whole project object, so they all read the same mode, lock and selection. Once isLocked is set,
 * the inputs are disabled but the finish button still follows isReady, because an import that
 * lacks only its branch has to be tried again.
 */
function StartProject({
  templateId,
  templateFromStep,
  onRepository,
  onFinish,
  onBack,
  onSkip,
}: StepProjectProps) {
  const project = useFirstProject(templateId, onFinish)
  const { mode, selectedRepository, pipeline, isLocked } = project
  // Comparing with true turns a status that isn't there yet into false, so the note at the bottom
  // waits until GitHub is known to be connected.
  const isConnected = project.newRepository.status?.github.valid === true
  // The first stage can start if no open need names stage 1: a need for stages 1 and 4 holds it
  // back, one for stage 3 alone doesn't. This changes only the wording of the note for a new
  // project; it doesn't disable the finish button.
  const canFirstStageStart = !useStageNeeds(project.template).some(({ stages }) => stages.includes(1))
  return (
    <WizardStep
      {...HEAD}
      footer={
        <WizardFooter
          onBack={onBack}
          onSkip={onSkip}
          primary={{
            label: 'Finish and open project',
            busy: project.isSubmitting,
            disabled: !project.isReady,
            // The promise is dropped on purpose: finish hands a success to onFinish and puts a
            // refusal into project.error, which the banner above the form shows.
            onClick: () => void project.finish(),
          }}
        />
      }
    >
      {project.error && <ErrorBanner onDismiss={project.dismissError}>{project.error}</ErrorBanner>}
      <ChoiceOfTwo
        label="Start from"
        options={MODES}
        value={mode}
        disabled={isLocked}
        onChange={project.chooseMode}
      />
      <RepositoryField project={project} onRepository={onRepository} />
      <div className={styles.two}>
        <Field label="Project name">
          <Input
            placeholder="Field Ops App"
            value={project.name}
            disabled={isLocked}
            onChange={event => project.changeName(event.target.value)}
          />
        </Field>
        <PipelineField project={project} templateFromStep={templateFromStep} />
      </div>
      {mode === 'create' && (
        <Field label="Premise" hint="One or two sentences. Stage 01 expands this into SPEC.md.">
          <Textarea
            rows={3}
            placeholder="Field technicians lose 40 minutes a day re-entering job data from paper forms. Build a mobile-first tracker that works offline."
            value={project.premise}
            disabled={isLocked}
            onChange={event => project.setPremise(event.target.value)}
          />
        </Field>
      )}
      {selectedRepository && pipeline.file?.status === 'invalid' && (
        <Note icon={CircleAlert}>
          {selectedRepository.name} has {PIPELINE_FILE_PATH}, but Plovin can’t read it (
          {problemOf(pipeline.file)}). The project uses the template; fix the file and Plovin shows it as a
          change to review.
        </Note>
      )}
      {isConnected && (
        <Note icon={mode === 'import' ? Folder : FolderPlus}>
          {mode === 'import' ? importNote(project) : createNote(project, canFirstStageStart)}
        </Note>
      )}
    </WizardStep>
  )
}

/** The repository to import or to create, or the way to GitHub as long as it isn't connected. */
function RepositoryField({ project, onRepository }: { project: FirstProject; onRepository: () => void }) {
  const { mode, newRepository, isLocked } = project
  const { status, loading } = newRepository
  // Loading is asked first. Otherwise the status, still missing, would count as not connected, and
  // the request to connect GitHub would flash up before each form.
  if (loading) return <Loading>Checking your repository providers…</Loading>
  // Also catches a status that is still null after loading, so the two fields below can rely on a
  // valid GitHub connection.
  if (!status?.github.valid) return <ConnectFirst mode={mode} status={status} onRepository={onRepository} />
  if (mode === 'create') return <NewRepositoryField repository={newRepository} disabled={isLocked} />
  return (
    <RepositoryPicker
      provider="github"
      from="GitHub"
      selected={project.selectedRepository}
      usedRepositories={project.usedRepositories}
      onlyNew
      disabled={isLocked}
      onSelect={project.pick}
    />
  )
}

interface ConnectFirstProps {
  mode: Mode
  /**
   * Null if loading ended without a status; the text then asks to connect GitHub for the first
   * time.
   */
  status: ReposStatus | null
  onRepository: () => void
}

function ConnectFirst({ mode, status, onRepository }: ConnectFirstProps) {
  const { online } = useConnectivity()
  const isImport = mode === 'import'
  // The second half of a sentence that begins further down, as in "Connect GitHub so Plovin can
  // list your repositories."
  const purpose = isImport ? 'so Plovin can list your repositories.' : 'so Plovin can create the repository.'
  // Comes before the look at the status, because without a connection the button to set up GitHub
  // would lead nowhere.
  if (!online) {
    return (
      <InlineAlert tone="warning">
        You’re offline. This step needs GitHub, and goes on as soon as the connection is back.
      </InlineAlert>
    )
  }
  // This is shown only while GitHub isn't valid. If it is connected all the same, the connection
  // exists but no longer works, hence the wording "connected again".
  return (
    <InlineAlert
      tone="info"
      icon={GitHubMark}
      variant="banner"
      actions={<Button onClick={onRepository}>Set up repository</Button>}
    >
      {status?.github.connected ? 'GitHub needs to be connected again' : 'Connect GitHub'} {purpose}
      {isImport && ' Any other Git address can be imported later, under Projects.'}
    </InlineAlert>
  )
}

/** The pipeline that the project gets: its repository's own, if there is one, else the template's. */
function PipelineField({ project, templateFromStep }: { project: FirstProject; templateFromStep: boolean }) {
  const { pipeline, template } = project
  // Only a valid file counts; with none or an invalid one the template is shown. makeProjectOf in
  // first-project.ts sends the file's content under the same condition, so change both together,
  // or the field will name another pipeline than the project gets.
  const file = pipeline.file?.status === 'valid' ? pipeline.file : null
  const templateOrigin = templateFromStep ? 'From step 2' : 'Workspace default'
  const templateText = template
    ? `${template.name} · ${counted(template.stages.length, 'stage')}`
    : 'Loading…'
  // The text goes into the title too, so that a summary too long for the input can still be read
  // in full.
  const text = file ? repositoryFileSummary(file) : templateText
  return (
    <Field label="Pipeline template" note={file ? `From ${PIPELINE_FILE_PATH}` : templateOrigin}>
      {pipeline.loading ? (
        <SkeletonBlock label={`Looking for ${PIPELINE_FILE_PATH}`} className={styles.looking} />
      ) : (
        <Input readOnly title={text} value={text} />
      )}
    </Field>
  )
}

/** "spec.stages, line 3: required: at least one stage" */
function problemOf({ issues, message }: Extract<RepositoryPipelineFile, { status: 'invalid' }>): string {
  // Only the first issue is told, to keep the note to one sentence. If the list is empty, the
  // general message takes its place.
  const [firstIssue] = issues
  if (!firstIssue) return message
  const { field, line, issue } = firstIssue
  return line == null ? `${field}: ${issue}` : `${field}, line ${line}: ${issue}`
}

/** The folder that all projects are cloned into, as it is shown to people. */
const cloneFolderOf = ({ newRepository }: FirstProject) =>
  newRepository.status?.cloneFolder?.display ?? '~/Plovin'

function importNote(project: FirstProject): string {
  const cloneFolder = cloneFolderOf(project)
  const { selectedRepository } = project
  // Before a repository is picked there is no folder or branch to name, so the note tells only
  // where clones go.
  if (!selectedRepository) {
    return `Pick a repository: Plovin clones it into ${cloneFolder} on this device and reads the code to pre-fill the spec.`
  }
  const { name, defaultBranch } = selectedRepository
  // Takes what follows the last slash: in "halden/field-ops.app" the slash is at 6, so the slice
  // from 7 gives "field-ops.app". Without a slash, lastIndexOf gives -1 and the slice starts at 0,
  // which keeps the whole name. Only a final ".git" is cut; other dots stay.
  const folder = name.slice(name.lastIndexOf('/') + 1).replace(/\.git$/i, '')
  return `Clones into ${cloneFolder}/${folder} on this device when the first stage runs, then reads the code to pre-fill the spec. Each stage works on its own branch; ${defaultBranch ?? 'the default branch'} only changes when you approve one.`
}

/**
 * Describes the new repository as it stands at each render, so the text follows the name, owner
 * and visibility while they are being changed.
 */
function createNote(project: FirstProject, canFirstStageStart: boolean): string {
  const { fullName, name, isPrivate } = project.newRepository
  // As long as the name is empty, only the parent folder is shown, rather than a path that ends in
  // a slash.
  const folder = name ? `${cloneFolderOf(project)}/${name}` : cloneFolderOf(project)
  // Uses || rather than ??, because a full name that is still empty must also give way to "the
  // repository". The ending depends on the open needs: the project is made either way, but Stage
  // 01 is promised to start only if nothing holds it back.
  return `Plovin creates ${fullName || 'the repository'} on GitHub (${isPrivate ? 'private' : 'public'}) with a first commit, clones it into ${folder} and ${canFirstStageStart ? 'starts Stage 01 from the premise' : 'opens Stage 01, which says what it still needs'}.`
}
