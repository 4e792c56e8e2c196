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

/** "acme/field-ops_app.git" → "Field Ops App", and unlike elsewhere "acme/next.js" → "Next Js". */
export const titleCase = (repositoryName: string) =>
  deriveProjectName(repositoryName.replace(/\.git$/i, '').replaceAll('.', '-'))

export function useFirstProject(templateId: string | null, onFinish: (project: Project) => void) {
  const templates = useWizardTemplates()
  const template = pickTemplate(templates, templateId)
  // The dialog for new projects has the same drafts: what is typed here and left is found again there.
  const [typedName, setTypedName] = useDraft('new-project:name', '')
  const [premise, setPremise] = useDraft('new-project:premise', '')
  const [isNameTyped, setNameTyped] = useState(typedName !== '')
  const [mode, setMode] = useState<Mode>(premise ? 'create' : 'import')
  const [selectedRepository, setSelectedRepository] = useState<GitHubRepository | null>(null)
  const [isSubmitting, setSubmitting] = useState(false)
  const [error, setError] = useState<string | null>(null)
  /** The project whose import has succeeded but for its branch. Null as long as there is none. */
  const [projectWithoutBranch, setProjectWithoutBranch] = useState<Project | null>(null)

  const isImport = mode === 'import'
  const name = isImport && selectedRepository && !isNameTyped ? titleCase(selectedRepository.name) : typedName
  const product = {
    name: name.trim(),
    premise: isImport ? '' : premise.trim(),
    template: templates.supported ? template : null,
  }
  // Remembers earlier tries, also those whose answer was lost: trying again must not make a second project.
  const madeOnce = useMadeOnce(product)
  const usedRepositories = madeOnce.repositories.filter(madeOnce.isTaken)
  const newRepository = useNewRepository(isImport ? '' : name, usedRepositories, madeOnce)
  const pipeline = useRepositoryPipelineFile(
    isImport ? (selectedRepository?.name ?? null) : null,
    selectedRepository?.defaultBranch ?? null,
  )

  const canImport =
    selectedRepository !== null &&
    !pipeline.loading &&
    !usedRepositories.some(used => isSameRepository(used, selectedRepository.name))
  const canCreate = newRepository.available && Boolean(product.premise)
  const isReady =
    Boolean(product.name && newRepository.status?.github.valid) && (isImport ? canImport : canCreate)

  /** Makes the project of a repository, unless an earlier try has made it already. */
  async function makeProjectOf(repository: GitHubRepository): Promise<Result<Project>> {
    if (projectWithoutBranch) return { ok: true, data: projectWithoutBranch }
    const earlierProject = await madeOnce.findProject(repository.name)
    if (earlierProject) return earlierProject

    const { file } = pipeline
    // Null: the repository was there before, and wasn't created for this project.
    return madeOnce.create(repository.name, null, () =>
      createImported({
        name: product.name,
        repository,
        branch: repository.defaultBranch ?? '',
        startFrom: 'analyze',
        template: product.template,
        pipelineFile: file?.status === 'valid' ? file.content : null,
      }),
    )
  }

  /** Answers the project, or why there is none. */
  async function importRepository(repository: GitHubRepository): Promise<Project | string> {
    const made = await makeProjectOf(repository)
    if (!made.ok) return made.error.message

    const onBranch = await takeToBranch(made.data, repository.defaultBranch ?? '')
    if (onBranch.error) {
      setProjectWithoutBranch(made.data)
      return onBranch.error
    }
    madeOnce.forget()
    return onBranch.project ?? made.data
  }

  async function finish() {
    setSubmitting(true)
    setError(null)
    const outcome = await (isImport
      ? importRepository(selectedRepository!)
      : startProduct(newRepository, product, madeOnce))
    // Null: the field of the new repository says why there is no project.
    if (outcome === null || typeof outcome === 'string') {
      setSubmitting(false)
      return setError(outcome)
    }

    setTypedName('')
    if (!isImport) setPremise('')
    // It stays submitting, so that nothing can be pressed until the project's first stage is shown.
    onFinish(outcome)
  }

  return {
    mode,
    template,
    usedRepositories,
    selectedRepository,
    newRepository,
    pipeline,
    name,
    premise,
    setPremise,
    isSubmitting,
    error,
    isReady,
    finish,
    /** Whether nothing can be changed any more: an imported project that only lacks its branch is there already. */
    isLocked: isSubmitting || projectWithoutBranch !== null,
    dismissError: () => setError(null),
    chooseMode(newMode: Mode) {
      setMode(newMode)
      setError(null)
    },
    pick(repository: GitHubRepository) {
      setSelectedRepository(repository)
      setError(null)
    },
    changeName(newName: string) {
      setTypedName(newName)
      setNameTyped(true)
    },
  }
}

export type FirstProject = ReturnType<typeof useFirstProject>
