/** Which of the workspace's templates a new project goes through. */
import { useState } from 'react'
import { useNavigate } from 'react-router'
import type { PipelineTemplate } from '../../../main/session/records'
import { useApi } from '../../ui/data'
import { counted } from '../../ui/format'
import { Button, Loading, RadioCard } from '../../ui/kit'
import { NotListed } from '../import/not-listed'
import styles from './new-project.module.css'
import { Section } from './section'

/**
 * The templates that a project can be made from, the workspace's default first. Without any, projects get the built-in
 * pipeline.
 */
export function usePublishedTemplates() {
  const { data, error, errorCode, reload } = useApi('templates.list', () => window.plovin!.templates.list())
  // Also empty while nothing has loaded, so an empty list alone doesn't mean that the workspace
  // has no templates. Callers have to read isKnown with it.
  const published = (data ?? []).filter(template => template.status === 'published')
  // toSorted copies the list and keeps the order of equals, so only the default moves: A, B
  // (default), C becomes B, A, C. The error code for unsupported templates counts as known: the
  // list is then empty for good reason, and the built-in pipeline is used.
  return {
    templates: published.toSorted((a, b) => Number(b.isDefault) - Number(a.isDefault)),
    /** Whether the templates are loaded. Before, no project can be made: the workspace may have a default. */
    isKnown: data !== null || errorCode === 'templates_unsupported',
    error,
    reload,
  }
}

export function useTemplateChoice() {
  const published = usePublishedTemplates()
  const { templates } = published
  const [pickedId, setPickedId] = useState<string | null>(null)
  // Looked up again on each render, so a reload brings the new object, and a picked template that
  // is no longer published gives way to the first, which is the default if there is one. The cards
  // compare by identity with this object, so it has to come from the same list.
  const selected = templates.find(({ id }) => id === pickedId) ?? templates[0] ?? null
  return { ...published, selected, pick: ({ id }: PipelineTemplate) => setPickedId(id) }
}

/**
 * Title of the card that stands in when no template is published. It is read-only, as there is
 * nothing to choose: the selection stays null.
 */
export const BUILT_IN_CHOICE = 'Standard MVP · 10 stages'

/**
 * Built on the hook's result, because the dialog spreads that result into the component. What the
 * hook returns is therefore a prop here.
 */
interface TemplateChoiceProps extends ReturnType<typeof useTemplateChoice> {
  disabled: boolean
  onLeave: () => void
}

/**
 * An error matters only while the templates aren't known: then it replaces the loading line and
 * offers a retry. With unsupported templates isKnown is true despite the error, so the built-in
 * card appears instead.
 */
export function TemplateChoice({
  templates,
  isKnown,
  error,
  reload,
  selected,
  pick,
  disabled,
  onLeave,
}: TemplateChoiceProps) {
  const navigate = useNavigate()
  return (
    <Section
      label="Pipeline template"
      aside={
        <Button
          variant="link"
          disabled={disabled}
          onClick={() => {
            // Leaving closes the dialog first, as the templates are managed on a screen of their
            // own.
            onLeave()
            void navigate('/templates')
          }}
        >
          Manage templates
        </Button>
      }
    >
      {!isKnown &&
        (error ? <NotListed error={error} onRetry={reload} /> : <Loading>Loading templates…</Loading>)}
      {isKnown && (
        <div role="radiogroup" aria-label="Pipeline template" className={styles.templates}>
          {templates.map(template => (
            <RadioCard
              key={template.id}
              name="pipeline-template"
              title={`${template.name} · ${counted(template.stages.length, 'stage')}`}
              description={
                <span className={styles.twoLines}>{template.description || 'No description'}</span>
              }
              checked={template === selected}
              disabled={disabled}
              onChange={() => pick(template)}
            />
          ))}
          {templates.length === 0 && (
            <RadioCard
              readOnly
              checked
              title={BUILT_IN_CHOICE}
              description="Premise to production with approval gates"
            />
          )}
        </div>
      )}
    </Section>
  )
}
