/** Moves a project to another template, once the user has seen what that changes. */
import { ArrowLeftRight } from 'lucide-react'
import { useId, useState } from 'react'
import { useNavigate } from 'react-router'
import type { Result } from '../../../../main/core/result'
import type { PipelineTemplate, Project, TemplatePlan } from '../../../../main/session/records'
import { useAction, useApi, useConnectivity } from '../../../ui/data'
import { Button, Dialog, InlineAlert, Pill, RadioCard, SkeletonBar, SkeletonBlock } from '../../../ui/kit'
import { StageActionsGuard } from '../../../ui/session'
import { BlockedAlert, effectNote, STALE_PLAN_CODES, StageChanges, stageCounts } from '../../changes'
import { TARGET_GONE_CODE, useSwitchPreview } from './preview'
import styles from './template-switch.module.css'
import {
  pipelineKindLabel,
  type SwitchOption,
  shippedNote,
  switchDisabledReason,
  switchLabel,
  switchOptions,
  switchStep,
} from './words'

interface Templates {
  /** The service keeps none. */
  supported: boolean
  items: PipelineTemplate[]
}

async function loadTemplates(): Promise<Result<Templates>> {
  const listed = await window.plovin!.templates.list()
  if (listed.ok) return { ok: true, data: { supported: true, items: listed.data } }
  return listed.error.code === 'templates_unsupported'
    ? { ok: true, data: { supported: false, items: [] } }
    : listed
}

interface TemplateSwitchDialogProps {
  project: Project
  /** The template that is picked at first. */
  pick?: string | null
  onClose: () => void
  /** The project is out of date. */
  onChanged: () => void
}

export function TemplateSwitchDialog({
  project,
  pick = null,
  onClose,
  onChanged,
}: TemplateSwitchDialogProps) {
  const { online } = useConnectivity()
  const templates = useApi('templates.switchable', loadTemplates)
  const [picked, setPicked] = useState(pick)
  const [error, setError] = useState<string | null>(null)
  const { busy, run } = useAction<'switch'>()
  const applying = busy !== null
  const targetGone = (message: string) => {
    setError(message)
    setPicked(null)
    templates.reload()
  }
  const { reload, ...change } = useSwitchPreview(project.id, picked, targetGone)
  const { preview } = change
  const disabledReason = switchDisabledReason(online, change)

  const apply = async () => {
    if (!picked || !preview) return
    setError(null)
    const result = await run(
      'switch',
      () => window.plovin!.pipeline.applyTemplateSwitch(project.id, picked, preview.toVersion),
      'Couldn’t change the pipeline.',
    )
    if (result.ok) {
      onClose()
      return onChanged()
    }
    if (result.error.code === TARGET_GONE_CODE) return targetGone(result.error.message)
    setError(result.error.message)
    if (STALE_PLAN_CODES.has(result.error.code)) {
      reload()
      onChanged()
    }
  }

  const options = templates.data && switchOptions(templates.data.items, project.templateId)
  return (
    <Dialog
      icon={ArrowLeftRight}
      title="Change pipeline"
      subtitle={`Move ${project.name} to another template. Stages with work keep their number, approval and artifacts; nothing starts on its own.`}
      busy={applying}
      onClose={onClose}
      footer={
        <>
          <Button disabled={applying} onClick={onClose}>
            Cancel
          </Button>
          <StageActionsGuard>
            <Button
              variant="primary"
              loading={applying}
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
        {!options ? (
          <NoTemplates loading={templates.loading} error={templates.error} onRetry={templates.reload} />
        ) : templates.data?.supported ? (
          <Options
            options={options}
            picked={picked}
            disabled={applying}
            onPick={id => {
              setError(null)
              setPicked(id)
            }}
            onLeave={onClose}
          />
        ) : (
          <InlineAlert tone="warning">
            The Pipeline API doesn’t serve templates yet, so the pipeline can’t change.
          </InlineAlert>
        )}
        {error && <InlineAlert tone="danger">{error}</InlineAlert>}
        {picked ? (
          <section aria-label="What changes" className={styles.body}>
            {preview ? (
              <WhatChanges plan={preview} project={project} />
            ) : (
              <NoPreview error={change.error} onRetry={reload} />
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

interface NoTemplatesProps {
  loading: boolean
  error: string | null
  onRetry: () => void
}

const NoTemplates = ({ loading, error, onRetry }: NoTemplatesProps) =>
  loading ? (
    <SkeletonBlock label="Loading templates" className={styles.options}>
      {[1, 2, 3, 4].map(tile => (
        <SkeletonBar key={tile} className={styles.tile} />
      ))}
    </SkeletonBlock>
  ) : (
    <Failure onRetry={onRetry}>{error}</Failure>
  )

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
  picked: string | null
  disabled: boolean
  onPick: (id: string) => void
  /** The user goes to the templates instead. */
  onLeave: () => void
}

function Options({ options, picked, disabled, onPick, onLeave }: OptionsProps) {
  const name = useId()
  const navigate = useNavigate()
  return (
    <>
      <div role="radiogroup" aria-label="Pipeline template" className={styles.options}>
        {options.map(({ id, name: title, summary, current }) => (
          <RadioCard
            key={id}
            name={name}
            title={
              <span className={styles.named}>
                <span className={styles.name}>{title}</span>
                {current && (
                  <Pill size="sm" tone="accent">
                    Current
                  </Pill>
                )}
              </span>
            }
            description={current ? `${summary} · what this project runs now` : summary}
            aria-labelledby={undefined}
            aria-label={`${title} · ${summary}${current ? ' · current' : ''}`}
            checked={!current && id === picked}
            disabled={current || disabled}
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
