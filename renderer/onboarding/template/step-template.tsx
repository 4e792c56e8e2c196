/** The welcome's second step: the template that says which stages the first project goes through. */
import { Info } from 'lucide-react'
import type { PipelineTemplate } from '../../../main/session/records'
import { SwitchRow, SwitchRows } from '../../settings/switch-row'
import { counted, OS } from '../../ui/format'
import { Button, InlineAlert, Loading, Pill } from '../../ui/kit'
import { ErrorBanner, Note, OptionCard, WizardFooter, WizardStep } from '../frame/parts'
import { CUSTOM, LEAN } from './presets'
import { StageGrid } from './stage-grid'
import styles from './template.module.css'
import { useTemplateStep } from './template-step'
import { isStandard, NOT_LOADED, templateSummary } from './wizard-templates'

/**
 * The choice itself lives in `useTemplateStep`. `templateId` only says what to select first, and
 * is handed back by “Continue” when no template could be chosen.
 */
interface StepTemplateProps {
  /** What was chosen when the user was here before. */
  templateId: string | null
  /** Whether this person may change the workspace's templates. */
  canManage: boolean
  /** Null where there was no template to choose. */
  onNext: (templateId: string | null) => void
  /**
   * Like `onSkip`, it goes straight to the footer: leaving this way saves nothing and doesn't call
   * `onNext`.
   */
  onBack: () => void
  onSkip: () => void
}

/**
 * What is drawn depends on separate states. While the list loads, the options give way to a
 * notice, but a choice already made keeps its grid. A failed load hides the options only if no
 * published templates are at hand. Without the right to change templates, or with a service that
 * has none, a note takes the place of the switches.
 */
export function StepTemplate({ templateId, canManage, onNext, onBack, onSkip }: StepTemplateProps) {
  // The hook calls `onNext` itself once saving has succeeded, so nothing here may call it as well.
  // It also selects a published template while rendering, as soon as the list is there.
  const step = useTemplateStep(templateId, canManage, onNext)
  // This `error` is about loading the list and can be retried; `step.error` is about saving and
  // can be dismissed. It is null for a service without templates, where the note explains the
  // situation instead.
  const { published, supported, loading, error, reload } = step.templates
  // `picking` is set for the custom preset alone and turns the grid's cells into buttons. `stages`
  // is empty there until a kind is picked, which keeps “Continue” disabled.
  const { choice, stages, picking } = step
  return (
    <WizardStep
      title="Set up your pipeline template"
      subtitle="A template defines the stages a project moves through and the tools each stage calls. Pick a starting point — you can edit it in Templates."
      footer={
        <WizardFooter
          onBack={onBack}
          onSkip={onSkip}
          primary={{
            label: 'Continue',
            busy: step.isSaving,
            disabled: choice?.kind === 'custom' && stages.length === 0,
            // The promise can be dropped because a refused save comes back as `step.error`, and
            // `isSaving` shows that it is under way.
            onClick: () => void step.next(),
          }}
        />
      }
    >
      {step.error && <ErrorBanner onDismiss={step.dismissError}>{step.error}</ErrorBanner>}
      {error && (
        <InlineAlert
          tone="danger"
          actions={
            <Button variant="link" onClick={reload}>
              Try again
            </Button>
          }
        >
          {error === NOT_LOADED ? error : `Couldn’t load the templates: ${error}`}
        </InlineAlert>
      )}
      {loading ? (
        <Loading>Loading the workspace’s templates…</Loading>
      ) : (
        (published.length > 0 || !error) && <TemplateOptions step={step} />
      )}
      {choice && (
        <StageGrid
          title={picking ? `Pick the stages for ${step.name}` : `Stages in ${step.name}`}
          hint={picking ? `${picking.pickedKinds.length} of 10 picked` : templateSummary(stages)}
          stages={stages}
          picking={picking}
        />
      )}
      {step.canChange ? (
        choice && <TemplateSwitches step={step} />
      ) : (
        <Note icon={Info}>
          {supported
            ? `Templates are managed by admins and product builders. The one picked here sets which tools the next step checks on ${OS.thisDevice}.`
            : 'This workspace runs every project on the built-in Standard MVP for now; templates can be edited once the Pipeline API serves them.'}
        </Note>
      )}
    </WizardStep>
  )
}

/**
 * Both parts get the step that `StepTemplate` holds. Calling the hook in them would give each a
 * choice of its own.
 */
interface TemplatePartProps {
  step: ReturnType<typeof useTemplateStep>
}

/** The workspace's templates, and the presets that aren't among them yet. */
function TemplateOptions({ step }: TemplatePartProps) {
  // Drafts don't appear, as only published templates are listed. Presets need the right to change
  // templates, since going on with one creates a template.
  const { choice, choose } = step
  return (
    <div role="radiogroup" aria-label="Template" className={styles.options}>
      {step.templates.published.map(template => {
        // Templates are told apart by id, presets by kind, so one card at a time is selected.
        const selected = choice?.kind === 'template' && choice.id === template.id
        return (
          <OptionCard
            key={template.id}
            name="template"
            selected={selected}
            onSelect={() => choose({ kind: 'template', id: template.id })}
            title={`${template.name} · ${counted(template.stages.length, 'stage')}`}
            desc={template.description || templateSummary(template.stages)}
            tag={<Tag selected={selected} template={template} />}
          />
        )
      })}
      {step.offersLean && (
        <OptionCard
          name="template"
          selected={choice?.kind === 'lean'}
          onSelect={() => choose({ kind: 'lean' })}
          title={`${LEAN.name} · ${counted(LEAN.stages.length, 'stage')}`}
          desc={LEAN.description}
        />
      )}
      {step.canChange && (
        <OptionCard
          name="template"
          selected={choice?.kind === 'custom'}
          onSelect={() => choose({ kind: 'custom' })}
          title={CUSTOM.name}
          desc={CUSTOM.description}
        />
      )}
    </div>
  )
}

/** What “Continue” changes about the template. */
function TemplateSwitches({ step }: TemplatePartProps) {
  // The switches only note what is wanted; `next` saves it. Choosing another card forgets the
  // pause setting but keeps the one for the default. Turning the pause on and off again leaves the
  // stages as they were.
  const { stages, pauseSwitch, defaultSwitch } = step
  return (
    <SwitchRows>
      <SwitchRow
        title="Pause for approval at every stage"
        description="Nothing moves to the next stage until you approve its output."
        on={pauseSwitch.isOn}
        disabled={stages.length === 0}
        onChange={pauseSwitch.change}
      />
      <SwitchRow
        title="Use as the default for new projects"
        description={
          defaultSwitch.isFixed
            ? 'It already is: new projects start from it unless you pick another.'
            : 'Applies to projects you create or import from this workspace.'
        }
        on={defaultSwitch.isOn}
        disabled={defaultSwitch.isFixed}
        onChange={defaultSwitch.change}
      />
    </SwitchRows>
  )
}

function Tag({ template, selected }: { template: PipelineTemplate; selected: boolean }) {
  // The standard template reads “Recommended” even when it is the default too. For one that is
  // neither, `text` is false and no pill is drawn.
  const text = isStandard(template) ? 'Recommended' : template.isDefault && 'Workspace default'
  return (
    text && (
      <Pill size="sm" tone={selected ? 'accent' : 'neutral'}>
        {text}
      </Pill>
    )
  )
}
