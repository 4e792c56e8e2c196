/** Moves a project to another template, once the user has seen what that changes. */
import { ArrowLeftRight } from 'lucide-react'
import { useId } from 'react'
import { useNavigate } from 'react-router'
import type { Result } from '../../../../main/core/result'
import type { PipelineTemplate, Project, TemplatePlan } from '../../../../main/session/records'
import { type Loaded, useApi } from '../../../ui/data'
import { Button, Dialog, InlineAlert, Pill, RadioCard, SkeletonBar, SkeletonBlock } from '../../../ui/kit'
import { StageActionsGuard } from '../../../ui/session'
import { BlockedAlert, effectNote, StageChanges, stageCounts } from '../../changes'
import { useTemplateSwitch } from './switching'
import styles from './template-switch.module.css'
import {
  pipelineKindLabel,
  type SwitchOption,
  shippedNote,
  switchLabel,
  switchOptions,
  switchStep,
} from './words'

interface Templates {
  /** False for an earlier service, which keeps no templates. */
  supported: boolean
  items: PipelineTemplate[]
}

async function loadTemplates(): Promise<Result<Templates>> {
  const listed = await window.plovin!.templates.list()
  if (listed.ok) return { ok: true, data: { supported: true, items: listed.data } }
  if (listed.error.code !== 'templates_unsupported') return listed
  return { ok: true, data: { supported: false, items: [] } }
}

interface TemplateSwitchDialogProps {
  project: Project
  /** The template that is picked at first. */
  initialTemplateId?: string | null
  onClose: () => void
  /** Has to load the project again. */
  onChanged: () => void
}

export function TemplateSwitchDialog({
  project,
  initialTemplateId = null,
  onClose,
  onChanged,
}: TemplateSwitchDialogProps) {
  const templates = useApi('templates.switchable', loadTemplates)
  const options = templates.data && switchOptions(templates.data.items, project.templateId)
  const { pickedId, pick, preview, previewError, reloadPreview, disabledReason, apply, isApplying, error } =
    useTemplateSwitch({
      project,
      initialTemplateId,
      onTemplateGone: templates.reload,
      onClose,
      onChanged,
    })

  return (
    <Dialog
      icon={ArrowLeftRight}
      title="Change pipeline"
      subtitle={`Move ${project.name} to another template. Stages with work keep their number, approval and artifacts; nothing starts on its own.`}
      busy={isApplying}
      onClose={onClose}
      footer={
        <>
          <Button disabled={isApplying} onClick={onClose}>
            Cancel
          </Button>
          <StageActionsGuard>
            <Button
              variant="primary"
              loading={isApplying}
              disabled={disabledReason !== undefined}
              title={disabledReason}
              className={styles.apply}
              onClick={apply}
            >
              {switchLabel(preview)}
            </Button>
          </StageActionsGuard>
        </>
      }
    >
      <div className={styles.body}>
        <TemplateChoice
          templates={templates}
          options={options}
          pickedId={pickedId}
          disabled={isApplying}
          onPick={pick}
          onLeave={onClose}
        />
        {error && <InlineAlert tone="danger">{error}</InlineAlert>}
        {pickedId ? (
          <section aria-label="What changes" className={styles.body}>
            {preview ? (
              <WhatChanges plan={preview} project={project} />
            ) : (
              <NoPreview error={previewError} onRetry={reloadPreview} />
            )}
          </section>
        ) : (
          options?.some(({ current }) => !current) && (
            <p className={styles.quiet}>Pick a template to see what changes in this project.</p>
          )
        )}
      </div>
    </Dialog>
  )
}

interface TemplateChoiceProps extends Omit<OptionsProps, 'options'> {
  templates: Loaded<Templates>
  /** Null until the templates are loaded. */
  options: readonly SwitchOption[] | null
}

function TemplateChoice({ templates, options, ...choice }: TemplateChoiceProps) {
  if (!options) return <NoTemplates {...templates} />
  if (!templates.data?.supported) {
    return (
      <InlineAlert tone="warning">
        The Pipeline API doesn’t serve templates yet, so the pipeline can’t change.
      </InlineAlert>
    )
  }
  return <Options options={options} {...choice} />
}

function NoTemplates({ loading, error, reload }: Pick<Loaded<Templates>, 'loading' | 'error' | 'reload'>) {
  if (!loading) return <Failure onRetry={reload}>{error}</Failure>
  return (
    <SkeletonBlock label="Loading templates" className={styles.options}>
      {[1, 2, 3, 4].map(tile => (
        <SkeletonBar key={tile} className={styles.tile} />
      ))}
    </SkeletonBlock>
  )
}

const Failure = ({ children, onRetry }: { children: string | null; onRetry: () => void }) => (
  <InlineAlert
    tone="danger"
    actions={
      <Button size="sm" onClick={onRetry}>
        Try again
      </Button>
    }
  >
    {children}
  </InlineAlert>
)

interface OptionsProps {
  options: readonly SwitchOption[]
  pickedId: string | null
  disabled: boolean
  onPick: (id: string) => void
  /** Closes the dialog, since the user goes to the templates instead. */
  onLeave: () => void
}

function Options({ options, pickedId, disabled, onPick, onLeave }: OptionsProps) {
  const radioName = useId()
  const navigate = useNavigate()
  return (
    <>
      <div role="radiogroup" aria-label="Pipeline template" className={styles.options}>
        {options.map(({ id, name, summary, current: isCurrent }) => (
          <RadioCard
            key={id}
            name={radioName}
            title={
              <span className={styles.named}>
                <span className={styles.name}>{name}</span>
                {isCurrent && (
                  <Pill size="sm" tone="accent">
                    Current
                  </Pill>
                )}
              </span>
            }
            description={isCurrent ? `${summary} · what this project runs now` : summary}
            aria-labelledby={undefined}
            aria-label={`${name} · ${summary}${isCurrent ? ' · current' : ''}`}
            checked={!isCurrent && id === pickedId}
            disabled={isCurrent || disabled}
            onChange={() => onPick(id)}
          />
        ))}
      </div>
      {options.every(({ current }) => current) && (
        <p className={styles.quiet}>
          No other published template. Publish one in Templates to move this project to it.{' '}
          <Button
            variant="link"
            onClick={() => {
              onLeave()
              void navigate('/templates')
            }}
          >
            Manage templates
          </Button>
        </p>
      )}
    </>
  )
}

interface NoPreviewProps {
  /** Null while the preview is loading. */
  error: { code: string; message: string } | null
  onRetry: () => void
}

function NoPreview({ error, onRetry }: NoPreviewProps) {
  if (!error) {
    return (
      <SkeletonBlock label="Loading what changes">
        {['70%', '100%', '85%'].map(width => (
          <SkeletonBar key={width} style={{ width }} />
        ))}
      </SkeletonBlock>
    )
  }
  return error.code === 'template_switch_unsupported' ? (
    <InlineAlert tone="warning">{error.message}</InlineAlert>
  ) : (
    <Failure onRetry={onRetry}>{error.message}</Failure>
  )
}

function WhatChanges({ plan, project }: { plan: TemplatePlan; project: Project }) {
  const step = switchStep(plan, project)
  const shipped = shippedNote(plan, project)
  const note = !plan.blocked.length && effectNote(plan, project.stages)
  return (
    <>
      <div className={styles.step}>
        <strong className={styles.name}>{step}</strong>
        <Pill tone={plan.pipelineKind.from === plan.pipelineKind.to ? 'neutral' : 'success'}>
          {pipelineKindLabel(plan)}
        </Pill>
        <span className={styles.counts}>{stageCounts(plan)}</span>
      </div>
      <BlockedAlert title="This switch can’t be applied yet." blocked={plan.blocked} />
      {shipped && <InlineAlert tone="info">{shipped}</InlineAlert>}
      {plan.changes.length > 0 ? (
        <StageChanges changes={plan.changes} stages={project.stages} />
      ) : (
        <p className={styles.quiet}>
          The stages stay as they are. Only the template the project follows changes.
        </p>
      )}
      {note && <p className={styles.note}>{note}</p>}
    </>
  )
}
