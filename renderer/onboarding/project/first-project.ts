/** The first project as the user puts it together, and how it is made. */
import { useState } from 'react'
import type { Result } from '../../../main/core/result'
import type { CreatedRepository, GitHubRepository } from '../../../main/git/github/repositories'
import type { Project } from '../../../main/session/records'
import { createImported, putOnBranch, takeToBranch } from '../../projects/import/import-project'
import { deriveProjectName, sameRepository } from '../../projects/import/repository-names'
import { useNewRepository } from '../../projects/new-project/new-repository'
import { createHome, createProjectIn, withoutProject } from '../../projects/new-project/start-product'
import { useRepositoryPipelineFile } from '../../projects/pipeline-file'
import { ask, useApi, useDraft } from '../../ui/data'
import { pickTemplate, useWizardTemplates } from '../template/wizard-templates'
import { type Attempt, madeOnce } from './made-once'

export type Mode = 'import' | 'create'

const NO_ANSWER = 'Something went wrong talking to the app.'

/** "acme/field-ops_app.git" → "Field Ops App"; here dots part words too. */
export const titleCase = (repositoryName: string) =>
  deriveProjectName(repositoryName.replace(/\.git$/i, '').replaceAll('.', '-'))

export function useFirstProject(templateId: string | null, onFinish: (project: Project) => void) {
  const templates = useWizardTemplates()
  const template = pickTemplate(templates, templateId)
  const projects = useApi('projects.list', () => window.plovin!.pipeline.listProjects())
  // What is typed here and left is found again in the dialog for new projects.
  const [typedName, setTypedName] = useDraft('new-project:name', '')
  const [premise, setPremise] = useDraft('new-project:premise', '')
  const [isNamed, setNamed] = useState(typedName !== '')
  const [mode, setMode] = useState<Mode>(premise ? 'create' : 'import')
  const [selected, setSelected] = useState<GitHubRepository | null>(null)
  const [submitting, setSubmitting] = useState(false)
  const [error, setError] = useState<string | null>(null)

  // How far an earlier try has come: the next one goes on there, also after the application has ended in the middle.
  const [attempt, setAttempt] = useDraft<Attempt | null>('welcome.attempt', null)
  const [created, setCreated] = useDraft<CreatedRepository | null>('welcome.repository', null)
  const [imported, setImported] = useState<Project | null>(null)

  const isTried = (repository: string) => attempt !== null && sameRepository(attempt.repository, repository)
  const used = (projects.data ?? []).flatMap(({ repository }) =>
    !repository || isTried(repository) ? [] : [repository],
  )
  const isImport = mode === 'import'
  const name = isImport && selected && !isNamed ? titleCase(selected.name) : typedName
  const asked = useNewRepository(isImport ? '' : name, used)
  const isCreated = created !== null && sameRepository(created.fullName, asked.fullName)
  const repository = isCreated ? { ...asked, available: true, error: null } : asked
  const pipeline = useRepositoryPipelineFile(
    isImport ? (selected?.name ?? null) : null,
    selected?.defaultBranch ?? null,
  )
  const isReady =
    Boolean(name.trim() && asked.status?.github.valid) &&
    (isImport
      ? selected !== null && !pipeline.loading && !used.some(other => sameRepository(other, selected.name))
      : repository.available && Boolean(premise.trim()))

  async function once(repository: string, create: () => Promise<Result<Project>>): Promise<Result<Project>> {
    if (attempt && isTried(repository)) return madeOnce(attempt, true, create)
    const before = projects.data
      ? { ok: true as const, data: projects.data }
      : await ask(() => window.plovin!.pipeline.listProjects(), NO_ANSWER)
    if (!before.ok) return before
    const first = { repository, before: before.data.map(({ id }) => id) }
    setAttempt(first)
    return madeOnce(first, false, create)
  }

  function forgetTry() {
    setTypedName('')
    setAttempt(null)
    setCreated(null)
  }

  /** Gives what went wrong, if anything did. */
  async function importIt({ name: fullName, ...repository }: GitHubRepository): Promise<string | null> {
    const branch = repository.defaultBranch ?? ''
    const { file } = pipeline
    const made: Result<Project> = imported
      ? { ok: true, data: imported }
      : await once(fullName, () =>
          createImported({
            name: name.trim(),
            repository: { ...repository, name: fullName },
            branch,
            startFrom: 'analyze',
            template: templates.supported ? template : null,
            pipelineFile: file?.status === 'valid' ? file.content : null,
          }),
        )
    if (!made.ok) return made.error.message
    const placed = await takeToBranch(made.data, branch)
    if (placed.error) {
      setImported(made.data)
      return placed.error
    }
    forgetTry()
    onFinish(placed.project ?? made.data)
    return null
  }

  async function createIt(): Promise<string | null> {
    const text = premise.trim()
    let home = isCreated ? created : null
    if (!home) {
      const answer = await createHome(repository, text)
      if (!answer.ok) return answer.error.message
      home = answer.data
      setCreated(home)
    }
    const { fullName, defaultBranch } = home
    const product = { name: name.trim(), premise: text, template: templates.supported ? template : null }
    const made = await once(fullName, () => createProjectIn(home, product))
    if (!made.ok) return withoutProject(fullName, made.error.message)
    // Git finds the branch by itself: a failure here only leaves the wrong name on the screen.
    const placed = await putOnBranch(made.data, defaultBranch)
    forgetTry()
    setPremise('')
    repository.forget()
    onFinish(placed.ok ? placed.data : made.data)
    return null
  }

  async function finish() {
    setSubmitting(true)
    setError(null)
    const failure = await (isImport ? importIt(selected!) : createIt())
    // After a success nothing can be pressed until the application has taken the welcome's place.
    if (failure === null) return
    setSubmitting(false)
    setError(failure)
  }

  return {
    ...{ mode, templates, template, used, selected, repository, pipeline, name, premise, setPremise },
    ...{ submitting, error, isReady, finish },
    /** The project is there: only its branch is still to be set. */
    locked: submitting || imported !== null,
    dismiss: () => setError(null),
    setMode(next: Mode) {
      setMode(next)
      setError(null)
    },
    pick(next: GitHubRepository) {
      setSelected(next)
      setError(null)
    },
    setName(next: string) {
      setTypedName(next)
      setNamed(true)
    },
  }
}

export type FirstProject = ReturnType<typeof useFirstProject>
