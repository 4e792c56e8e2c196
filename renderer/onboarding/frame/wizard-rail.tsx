/** The left side of the welcome: who and where, and the four steps. */
import { Check, Laptop } from 'lucide-react'
import type { OnboardingState, WizardStep } from '../../../main/pipeline/onboarding/state'
import { Brand, dragRegion, Icon, noDragRegion } from '../../ui/kit'
import { isReachable, STEP_META, type StepStatus, statusOf, WIZARD_STEPS } from './steps'
import styles from './wizard-rail.module.css'

/** What stands under a step's title once the user has been there. */
const OUTCOMES: Partial<Record<StepStatus, string>> = {
  done: 'Done',
  skipped: 'Skipped — finish it later in Settings',
}

/**
 * The rail keeps no state of its own: a marker changes only when the owner passes a new `state`.
 */
interface WizardRailProps {
  /** Empty where it isn't known. */
  firstName: string
  state: OnboardingState
  /**
   * Gets the step of the pressed button. The rail doesn't move by itself, so the owner has to
   * change `state` in answer.
   */
  onGo: (step: WizardStep) => void
  /** The computer and its system, as "Workbook 14 · Debian 13". */
  device: string
  /** As "ines@halden.example · Owner, Halden Works". */
  account: string
}

/**
 * An empty `firstName` drops its comma too: "Welcome. Let’s get…" against "Welcome, Ines. Let’s
 * get…".
 */
export const WizardRail = ({ firstName, state, onGo, device, account }: WizardRailProps) => (
  <section aria-label="Setup" className={`${styles.rail} ${dragRegion}`}>
    <Brand className={styles.logo} />
    <div>
      <p className={styles.overline}>FIRST SIGN-IN ON THIS DEVICE</p>
      <p className={styles.greeting}>Welcome{firstName && `, ${firstName}`}. Let’s get this device ready.</p>
      <p className={styles.lead}>
        Four short steps, about five minutes. Skip any of them and finish later from Settings.
      </p>
    </div>
    <ol>
      {WIZARD_STEPS.map((step, index) => {
        // Decides the marker and the line under the title. The second step shows "2" until it is
        // done and a check mark after that; a status without an entry in `OUTCOMES` keeps the
        // step's description.
        const status = statusOf(state, step)
        // Asked apart from the status, as it governs the button alone. The whole rail is a drag
        // region, so a button that can be pressed has to be taken out of it, or a press would move
        // the window. A disabled one stays part of it.
        const canGoThere = isReachable(state, step)
        const { title, description } = STEP_META[step]
        return (
          <li key={step} data-status={status} className={styles.step}>
            <span aria-hidden className={styles.marker}>
              {status === 'done' ? <Icon icon={Check} size={13} /> : index + 1}
            </span>
            <button
              type="button"
              disabled={!canGoThere}
              aria-current={status === 'current' ? 'step' : undefined}
              onClick={() => onGo(step)}
              className={`${styles.button} ${canGoThere ? noDragRegion : ''}`}
            >
              <span className={styles.title}>{title}</span>
              <span className={styles.description}>{OUTCOMES[status] ?? description}</span>
            </button>
          </li>
        )
      })}
    </ol>
    <footer className={styles.foot}>
      <Icon icon={Laptop} size={14} className={styles.laptop} />
      <div className={styles.facts}>
        <p title={device} className={styles.fact}>
          {device}
        </p>
        <p title={account} className={styles.account}>
          {account}
        </p>
      </div>
    </footer>
  </section>
)
