/** The first project as the user puts it together, and how it is made. */
import { useState } from 'react'
import type { Result } from '../../../main/core/result'
import type { GitHubRepository } from '../../../main/git/github/repositories'
import type { Project } from '../../../main/session/records'
import { createImported, takeToBranch } from '../../projects/import/import-project'
import { deriveProjectName, isSameRepository } from '../../projects/import/repository-names'
import { useMadeOnce } from '../../projects/new-project/made-once'
import { useNewRepository } from '../../projects/new-project/new-repository'
import { startProduct } from '../../projects/new-project/start-product'
import { useRepositoryPipelineFile } from '../../projects/pipeline-file'
import { useDraft } from '../../ui/data'
import { pickTemplate, useWizardTemplates } from '../template/wizard-templates'

export type Mode = 'import' | 'create'

/** "acme/field-ops_app.git" → "Field Ops App"; here dots part words too. */
export const titleCase = (repositoryName: string) =>
  deriveProjectName(repositoryName.replace(/\.git$/i, '').replaceAll('.', '-'))

export function useFirstProject(templateId: string | null, onFinish: (project: Project) => void) {
  const templates = useWizardTemplates()
  const template = pickTemplate(templates, templateId)
  // What is typed here and left is found again in the dialog for new projects.
  const [typedName, setTypedName] = useDraft('new-project:name', '')
  const [premise, setPremise] = useDraft('new-project:premise', '')
  const [isNamed, setNamed] = useState(typedName !== '')
  const [mode, setMode] = useState<Mode>(premise ? 'create' : 'import')
  const [selected, setSelected] = useState<GitHubRepository | null>(null)
  const [submitting, setSubmitting] = useState(false)
  const [error, setError] = useState<string | null>(null)
  const [imported, setImported] = useState<Project | null>(null)

  const isImport = mode === 'import'
  const name = isImport && selected && !isNamed ? titleCase(selected.name) : typedName
  const product = {
    name: name.trim(),
    premise: isImport ? '' : premise.trim(),
    template: templates.supported ? template : null,
  }
  const made = useMadeOnce(product)
  const used = made.repositories.filter(made.isTaken)
  const repository = useNewRepository(isImport ? '' : name, used, made)
  const pipeline = useRepositoryPipelineFile(
    isImport ? (selected?.name ?? null) : null,
    selected?.defaultBranch ?? null,
  )
  const isReady =
    Boolean(product.name && repository.status?.github.valid) &&
    (isImport
      ? selected !== null && !pipeline.loading && !used.some(other => isSameRepository(other, selected.name))
      : repository.available && Boolean(product.premise))

  /** Gives the project, or why there is none. */
  async function importIt({ name: fullName, ...repository }: GitHubRepository): Promise<Project | string> {
    const branch = repository.defaultBranch ?? ''
    const { file } = pipeline
    const project: Result<Project> = imported
      ? { ok: true, data: imported }
      : ((await made.findProject(fullName)) ??
        (await made.create(fullName, null, () =>
          createImported({
            name: product.name,
            repository: { ...repository, name: fullName },
            branch,
            startFrom: 'analyze',
            template: product.template,
            pipelineFile: file?.status === 'valid' ? file.content : null,
          }),
        )))
    if (!project.ok) return project.error.message
    const placed = await takeToBranch(project.data, branch)
    if (placed.error) {
      setImported(project.data)
      return placed.error
    }
    made.forget()
    return placed.project ?? project.data
  }

  async function finish() {
    setSubmitting(true)
    setError(null)
    const done = await (isImport ? importIt(selected!) : startProduct(repository, product, made))
    if (done === null || typeof done === 'string') {
      setSubmitting(false)
      return setError(done)
    }
    setTypedName('')
    if (!isImport) setPremise('')
    // After a success nothing can be pressed until the application has taken the welcome's place.
    onFinish(done)
  }

  return {
    mode,
    templates,
    template,
    used,
    selected,
    repository,
    pipeline,
    name,
    premise,
    setPremise,
    submitting,
    error,
    isReady,
    finish,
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
