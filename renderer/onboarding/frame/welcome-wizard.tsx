/** The welcome at the first sign-in on a computer: its four steps, and the way from one to the next. */
import type { OnboardingState, WizardStep } from '../../../main/pipeline/onboarding/state'
import type { MeRecord } from '../../../main/session/account-records'
import type { Project } from '../../../main/session/records'
import { asResult, useApi } from '../../ui/data'
import { firstName, OS, roleLabel } from '../../ui/format'
import { Button, dragRegion, noDragRegion, Titlebar } from '../../ui/kit'
import { useAuth, useWorkspace } from '../../ui/session'
import { StepIntegrations } from '../integrations/step-integrations'
import { StepProject } from '../project/step-project'
import { StepRepository } from '../repository/step-repository'
import { StepTemplate } from '../template/step-template'
import { WIZARD_STEPS } from './steps'
import styles from './welcome-wizard.module.css'
import { WizardRail } from './wizard-rail'

/**
 * The wizard holds no state of the welcome itself: it draws the state it is given and reports each
 * move as a complete new one through onChange. The owner must pass that back for the next step to
 * appear.
 */
export interface WelcomeWizardProps {
  state: OnboardingState
  onChange: (next: OnboardingState) => void
  /** Opens the project that the last step has begun, or the list of projects where it is null. */
  onDone: (project: Project | null) => Promise<void>
}

export function WelcomeWizard({ state, onChange, onDone }: WelcomeWizardProps) {
  const { user } = useAuth()
  const { me } = useWorkspace()
  const deviceName = useDeviceName()
  const index = WIZARD_STEPS.indexOf(state.step)

  // Moves without noting an outcome, so looking at an earlier step doesn't undo what was done in
  // it.
  const goTo = (step: WizardStep) => onChange({ ...state, step })
  // Stops at the first step: from index 0 it leads to index 0 again.
  const goBack = () => goTo(WIZARD_STEPS[Math.max(0, index - 1)]!)
  const toRepository = () => goTo('repository')

  // The steps can be passed in because state is the one of this render: an outcome noted just
  // before the call isn't in it yet. The default serves “Skip setup for now”, which leaves the
  // outcomes as they are.
  async function finish(project: Project | null, steps = state.steps) {
    // The welcome stays until the next screen is loaded: an application that opens without one goes to the projects.
    await onDone(project)
    // finishedAt is what ends the welcome for good, and it is set only once onDone has resolved.
    onChange({ ...state, steps, finishedAt: new Date().toISOString() })
  }

  /** Notes how the current step has ended, and shows the next one. */
  function goOn(outcome: 'done' | 'skipped', changes: Partial<OnboardingState> = {}) {
    // A new outcome replaces the earlier one of the same step. Skipping the first step of a fresh
    // state gives { repository: 'skipped' } and the step “template”.
    const steps = { ...state.steps, [state.step]: outcome }
    // Undefined after the last step: at index 3 there is no index 4, so the welcome is finished
    // without a project.
    const nextStep = WIZARD_STEPS[index + 1]
    if (nextStep) onChange({ ...state, ...changes, steps, step: nextStep })
    else void finish(null, steps)
  }
  const skip = () => goOn('skipped')
  /** For “Continue”: whoever presses it with nothing set up has skipped the step. */
  const continueFrom = (isSetUp: boolean, changes?: Partial<OnboardingState>) =>
    goOn(isSetUp ? 'done' : 'skipped', changes)

  // Falls back on an empty name too, not just on a missing one. A name that contains “@” is an
  // address, and the rail gets an empty first name in its place.
  const name = me?.user.displayName || user?.displayName || ''
  const shared = { onBack: goBack, onSkip: skip, templateId: state.templateId }
  // Functions and not elements, so that only the screen of the current step is built. A new step
  // in the state's type needs an entry here as well as in WIZARD_STEPS, which gives its position.
  const screens = {
    repository: () => (
      <StepRepository workspaceName={me?.workspace?.name ?? null} onNext={continueFrom} onSkip={skip} />
    ),
    // Going on with null counts as skipped and also clears a template chosen earlier, since the id
    // is written in both cases. Until the account is known, the user is taken to be able to manage
    // templates.
    template: () => (
      <StepTemplate
        {...shared}
        canManage={me?.permissions.canManageTemplates ?? true}
        onNext={templateId => continueFrom(templateId !== null, { templateId })}
      />
    ),
    integrations: () => <StepIntegrations {...shared} onRepository={toRepository} onNext={continueFrom} />,
    // A finished project ends the welcome directly instead of through goOn, so its outcome has to
    // be added to the steps here.
    project: () => (
      <StepProject
        {...shared}
        templateFromStep={state.steps.template === 'done'}
        onRepository={toRepository}
        onFinish={project => void finish(project, { ...state.steps, project: 'done' })}
      />
    ),
  }

  return (
    <div className={styles.window}>
      <Titlebar />
      <div className={styles.panes}>
        <WizardRail
          firstName={name.includes('@') ? '' : firstName(name)}
          state={state}
          onGo={goTo}
          device={deviceName}
          account={accountLine(me, user?.email)}
        />
        <main className={styles.plane}>
          <header className={`${styles.bar} ${dragRegion}`}>
            <div className={styles.head}>
              <span className={styles.position}>
                Step {index + 1} of {WIZARD_STEPS.length}
              </span>
              <span aria-hidden className={styles.segments}>
                {WIZARD_STEPS.map((step, at) => (
                  <span key={step} data-reached={at <= index} className={styles.segment} />
                ))}
              </span>
              <Button
                variant="ghost"
                className={`${styles.skip} ${noDragRegion}`}
                onClick={() => void finish(null)}
              >
                Skip setup for now
              </Button>
            </div>
          </header>
          {screens[state.step]()}
        </main>
      </div>
    </div>
  )
}

/**
 * Until the answer comes, or when there is none, the general words for this device stand in its
 * place. The bridge has to exist when this runs.
 */
function useDeviceName(): string {
  const { data } = useApi('onboarding.device', asResult(window.plovin!.onboarding.device))
  return data ? `${data.model} · ${data.os}` : OS.ThisDevice
}

/** "ines@halden.example · Owner, Halden Works" */
function accountLine(me: MeRecord | null, email: string | undefined): string {
  // Either record may still be missing: each part is optional, and what is absent is left out.
  const role = me?.membership?.role
  // Both are needed: an admin of the workspace who also owns the organization. An owner of the
  // organization with another role here is shown by that role.
  const isOwner = role === 'admin' && me?.access.organization?.role === 'owner'
  const roleAndWorkspace = [role && roleLabel({ role, isOwner }), me?.workspace?.name]
    .filter(Boolean)
    .join(', ')
  // Empty parts are dropped before joining, so no separator is left over: with no role and no
  // workspace, the address stands alone.
  return [me?.user.email || email, roleAndWorkspace].filter(Boolean).join(' · ')
}
