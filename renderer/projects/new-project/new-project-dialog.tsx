/** Starts a product from nothing: first its repository on GitHub, then the project that is bound to it. */
import { useState } from 'react'
import type { Project } from '../../../main/session/records'
import { useApi, useDraft } from '../../ui/data'
import { counted } from '../../ui/format'
import { Dialog, Field, FormButtons, InlineAlert, Input, Textarea } from '../../ui/kit'
import { StageNeeds, useStageNeeds } from '../stage-needs'
import { useMadeOnce } from './made-once'
import styles from './new-project.module.css'
import { useNewRepository } from './new-repository'
import { RepositoryField } from './repository-field'
import { startProduct } from './start-product'
import { TemplateChoice, useTemplateChoice } from './template-choice'

/**
 * Appears as the field's error only when the field has been left and the trimmed premise is empty,
 * so a premise of nothing but spaces counts as missing too.
 */
const PREMISE_REQUIRED =
  'Write the premise: one or two sentences about the product. The pipeline starts from it.'

interface NewProjectDialogProps {
  /** The repositories that the workspace's projects use. */
  existingRepos?: readonly string[]
  /**
   * Also handed to the parts of the form as their onLeave, since their links to other screens have
   * to close the dialog first.
   */
  onClose: () => void
  /**
   * Gets the finished project. The dialog doesn't call onClose after a success, so whoever handles
   * this has to take the dialog away as well.
   */
  onCreated: (project: Project) => void
}

export function NewProjectDialog({ existingRepos = [], onClose, onCreated }: NewProjectDialogProps) {
  // Name and premise are drafts, which submit empties by hand after a success. The repository's
  // name is a third draft, kept in useNewRepository and emptied by startProduct.
  const [projectName, setProjectName] = useDraft('new-project:name', '')
  const [premise, setPremise] = useDraft('new-project:premise', '')
  // A missing premise is only complained about once the user has left its field.
  const [hasLeftPremise, setLeftPremise] = useState(false)
  // Locks the fields and makes submit return early. It goes back to false only when an attempt has
  // failed.
  const [submitting, setSubmitting] = useState(false)
  const [error, setError] = useState<string | null>(null)

  const choice = useTemplateChoice()
  // Trimmed once here, so that the check in canCreate and the request in startProduct see the same
  // text. A name of two spaces becomes '' and blocks the button. The template is null when the
  // workspace has published none, and startProduct then asks for the standard pipeline.
  const product = { name: projectName.trim(), premise: premise.trim(), template: choice.selected }
  // When the answer to an attempt was lost, its project may be there already: the next attempt then makes no second one.
  const madeOnce = useMadeOnce(product)
  // Takes the name as typed, since the hook trims it and makes the slug itself. It needs madeOnce
  // to accept a repository that an earlier attempt has left behind, which would otherwise count as
  // taken.
  const repository = useNewRepository(projectName, existingRepos, madeOnce)
  // choice.isKnown has to be part of this: while the templates load, the selected one is null just
  // as when there are none, and the project would get the standard pipeline instead of the
  // workspace's default.
  const canCreate = Boolean(product.name && product.premise) && repository.available && choice.isKnown

  const needs = useStageNeeds(choice.selected)
  // Each need lists the numbers of the stages it holds up. A need for stages 2 and 3 leaves this
  // true; one that includes 1 makes it false, and the subtitle then says that Stage 01 "opens"
  // instead of "starts".
  const canStageOneStart = !needs.some(({ stages }) => stages.includes(1))
  // Without a template, or with one that has no stages, the first stage counts as a premise stage.
  // This also decides which hint the premise field shows.
  const beginsWithPremise = (choice.selected?.stages[0]?.kind ?? 'premise') === 'premise'

  async function submit() {
    // Checked here as well as on the button, because the dialog calls submit through onSubmit. A
    // second run during the first would ask GitHub for the repository again.
    if (!canCreate || submitting) return
    setSubmitting(true)
    setError(null)
    const projectOrError = await startProduct(repository, product, madeOnce)
    // A project is the only object among the three results. Null needs a test of its own, since
    // its typeof is 'object' too.
    if (projectOrError === null || typeof projectOrError === 'string') {
      setSubmitting(false)
      // Null: the repository's field says why there is no project.
      return setError(projectOrError)
    }

    // Emptied only after a success. After a failure the text has to stay, so that the next attempt
    // describes the same product.
    setProjectName('')
    setPremise('')
    // After a success nothing can be pressed until the dialog's owner takes it away.
    onCreated(projectOrError)
  }

  return (
    <Dialog
      title="New project"
      subtitle={`Stage 01 ${beginsWithPremise && canStageOneStart ? 'starts' : 'opens'} as soon as the project is created.`}
      busy={submitting}
      onClose={onClose}
      onSubmit={submit}
      footerNote={<ToolsNote />}
      footer={
        <FormButtons busy={submitting} onCancel={onClose} disabled={!canCreate}>
          {submitting ? 'Creating…' : 'Create project'}
        </FormButtons>
      }
    >
      <div className={styles.form}>
        <StageNeeds needs={needs} onLeave={onClose} />
        {error && <InlineAlert tone="danger">{error}</InlineAlert>}
        <Field label="Project name">
          <Input
            autoFocus
            placeholder="Field Ops App"
            value={projectName}
            disabled={submitting}
            onChange={event => setProjectName(event.target.value)}
          />
        </Field>
        <RepositoryField repository={repository} disabled={submitting} onLeave={onClose} />
        <Field
          label="Premise"
          hint={
            beginsWithPremise
              ? 'One or two sentences. Stage 01 expands this into SPEC.md.'
              : 'One or two sentences. The stages read it to know the product.'
          }
          error={hasLeftPremise && !product.premise && PREMISE_REQUIRED}
        >
          <Textarea
            rows={3}
            placeholder="Field technicians lose 40 minutes a day re-entering job data from paper forms. Build a mobile-first tracker that works offline."
            value={premise}
            disabled={submitting}
            className={styles.premise}
            onBlur={() => setLeftPremise(true)}
            onChange={event => setPremise(event.target.value)}
          />
        </Field>
        <TemplateChoice {...choice} disabled={submitting} onLeave={onClose} />
      </div>
    </Dialog>
  )
}

/**
 * The number is left out until the summary has arrived, so the footer has a complete sentence from
 * the start.
 */
function ToolsNote() {
  const { data } = useApi('pipeline.integrationsSummary', () => window.plovin!.pipeline.integrationsSummary())
  return data
    ? `Uses the ${counted(data.connected, 'tool')} connected to this workspace`
    : 'Uses the tools connected to this workspace'
}
