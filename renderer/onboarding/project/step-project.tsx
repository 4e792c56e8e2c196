/** The welcome's step "project": the first one begins as soon as it is there. */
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

const HEAD = {
  title: 'Import or create your first project',
  subtitle: 'Bring in a repository that already exists, or start a new one from a one-line premise.',
}

const MODES = [
  {
    value: 'import' as const,
    title: 'Import a repository',
    description: 'Analyse existing code and pick up at the right stage.',
  },
  {
    value: 'create' as const,
    title: 'Create a new project',
    description: 'Start at Stage 01 from a premise. A new repository is created.',
  },
]

const GitHubMark = toolIconComponent('github')

interface StepProjectProps {
  templateId: string | null
  /** The user has chosen it a moment ago. */
  templateFromStep: boolean
  onRepository: () => void
  onFinish: (project: Project | null) => void
  onBack: () => void
  onSkip: () => void
}

export function StepProject(props: StepProjectProps) {
  const { canRun } = useStageAccess()
  return canRun ? <StartProject {...props} /> : <ReviewersEnd {...props} />
}

const ReviewersEnd = ({ onBack, onFinish }: StepProjectProps) => (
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

function StartProject({
  templateId,
  templateFromStep,
  onRepository,
  onFinish,
  onBack,
  onSkip,
}: StepProjectProps) {
  const project = useFirstProject(templateId, onFinish)
  const { mode, selected, repository, pipeline, locked, submitting } = project
  const { status } = repository
  const isConnected = status?.github.valid === true
  const isReady = !useStageNeeds(project.template).some(({ stages }) => stages.includes(1))
  return (
    <WizardStep
      {...HEAD}
      footer={
        <WizardFooter
          onBack={onBack}
          onSkip={onSkip}
          primary={{
            label: 'Finish and open project',
            busy: submitting,
            disabled: !project.isReady,
            onClick: () => void project.finish(),
          }}
        />
      }
    >
      {project.error && <ErrorBanner onDismiss={project.dismiss}>{project.error}</ErrorBanner>}
      <ChoiceOfTwo
        label="Start from"
        options={MODES}
        value={mode}
        disabled={locked}
        onChange={project.setMode}
      />
      {repository.loading ? (
        <Loading>Checking your repository providers…</Loading>
      ) : !isConnected ? (
        <ConnectFirst mode={mode} status={status} onRepository={onRepository} />
      ) : mode === 'import' ? (
        <RepositoryPicker
          provider="github"
          from="GitHub"
          selected={selected}
          usedRepositories={project.used}
          onlyNew
          disabled={locked}
          onSelect={project.pick}
        />
      ) : (
        <NewRepositoryField repository={repository} disabled={locked} />
      )}
      <div className={styles.two}>
        <Field label="Project name">
          <Input
            placeholder="Field Ops App"
            value={project.name}
            disabled={locked}
            onChange={event => project.setName(event.target.value)}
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
            disabled={locked}
            onChange={event => project.setPremise(event.target.value)}
          />
        </Field>
      )}
      {selected && pipeline.file?.status === 'invalid' && (
        <Note icon={CircleAlert}>
          {selected.name} has {PIPELINE_FILE_PATH}, but Plovin can’t read it ({problemOf(pipeline.file)}). The
          project uses the template; fix the file and Plovin shows it as a change to review.
        </Note>
      )}
      {isConnected && (
        <Note icon={mode === 'import' ? Folder : FolderPlus}>
          {mode === 'import' ? importNote(project) : createNote(project, isReady)}
        </Note>
      )}
    </WizardStep>
  )
}

interface ConnectFirstProps {
  mode: Mode
  status: ReposStatus | null
  onRepository: () => void
}

function ConnectFirst({ mode, status, onRepository }: ConnectFirstProps) {
  const { online } = useConnectivity()
  const isImport = mode === 'import'
  const purpose = isImport ? 'so Plovin can list your repositories.' : 'so Plovin can create the repository.'
  if (!online) {
    return (
      <InlineAlert tone="warning">
        You’re offline. This step needs GitHub, and goes on as soon as the connection is back.
      </InlineAlert>
    )
  }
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

function PipelineField({ project, templateFromStep }: { project: FirstProject; templateFromStep: boolean }) {
  const { pipeline, template } = project
  const file = pipeline.file?.status === 'valid' ? pipeline.file : null
  const origin = templateFromStep ? 'From step 2' : 'Workspace default'
  const text = file
    ? repositoryFileSummary(file)
    : template
      ? `${template.name} · ${counted(template.stages.length, 'stage')}`
      : 'Loading…'
  return (
    <Field label="Pipeline template" note={file ? `From ${PIPELINE_FILE_PATH}` : origin}>
      {pipeline.loading ? (
        <SkeletonBlock label={`Looking for ${PIPELINE_FILE_PATH}`} className={styles.looking} />
      ) : (
        <Input readOnly title={text} value={text} />
      )}
    </Field>
  )
}

function problemOf({ issues: [first], message }: Extract<RepositoryPipelineFile, { status: 'invalid' }>) {
  return first ? `${first.field}${first.line == null ? '' : `, line ${first.line}`}: ${first.issue}` : message
}

const rootOf = ({ repository }: FirstProject) => repository.status?.cloneFolder?.display ?? '~/Plovin'

function importNote(project: FirstProject): string {
  const root = rootOf(project)
  const { selected } = project
  if (!selected) {
    return `Pick a repository: Plovin clones it into ${root} on this device and reads the code to pre-fill the spec.`
  }
  const folder = selected.name.slice(selected.name.lastIndexOf('/') + 1).replace(/\.git$/i, '')
  return `Clones into ${root}/${folder} on this device when the first stage runs, then reads the code to pre-fill the spec. Each stage works on its own branch; ${selected.defaultBranch ?? 'the default branch'} only changes when you approve one.`
}

function createNote(project: FirstProject, isReady: boolean): string {
  const { fullName, name, isPrivate } = project.repository
  const folder = name ? `${rootOf(project)}/${name}` : rootOf(project)
  return `Plovin creates ${fullName || 'the repository'} on GitHub (${isPrivate ? 'private' : 'public'}) with a first commit, clones it into ${folder} and ${isReady ? 'starts Stage 01 from the premise' : 'opens Stage 01, which says what it still needs'}.`
}
