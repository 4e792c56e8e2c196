/** What a project can set for its tests, and what applies where it sets nothing. */
import { useId } from 'react'
import {
  DEFAULT_TESTING_POLICY,
  describeTestingPolicy,
  type LlmReviewMode,
  type TestingPolicyState,
  TIMEOUT_MINUTES_RANGE,
} from '../../../../main/core/bridge/testing-policy'
import { Button, Field, Input, RadioCard, SegmentedControl } from '../../../ui/kit'
import { ROUND_OPTIONS, reviewOf, roundsOf, type SettingsForm, timeoutError } from './form'
import styles from './test-settings.module.css'

/**
 * The cards are drawn in this order. A card's `mode` is its key, the value that a click hands to
 * `onEdit`, and what is compared with the mode in force. The type doesn't demand an entry for each
 * `LlmReviewMode`: a mode without one would leave every card unchecked.
 */
const MODES: { mode: LlmReviewMode; title: string; description: string }[] = [
  {
    mode: 'balanced',
    title: 'Balanced (recommended)',
    description:
      'Only real failures block: a requirement not met, a broken flow, a security hole or a regression, with evidence. Polish and nice-to-haves are listed as suggestions.',
  },
  {
    mode: 'strict',
    title: 'Strict',
    description: 'Every LLM finding blocks the stage, and every re-run reviews the code from scratch.',
  },
]

interface SettingsFieldsProps {
  /**
   * What is saved. The summary on top and the app's time limit come from here, not from the form
   * that is being edited.
   */
  policy: TestingPolicyState
  /**
   * What is being edited. Where it holds null, `reviewOf` and `roundsOf` put the default on the
   * screen without writing it into the form.
   */
  form: SettingsForm
  /**
   * The action under way, or null. Whichever it is, the fields are disabled; "reset" also puts the
   * reset button in its loading state.
   */
  busy: 'save' | 'reset' | 'run' | null
  /**
   * Gets only the field that has changed, so the caller has to merge it into the rest. Typing 45
   * ends with `{ timeout: '45' }`, still as text.
   */
  onEdit: (change: Partial<SettingsForm>) => void
  onReset: () => void
}

/**
 * Keeps no form state of its own: each edit goes up through `onEdit` and comes back as `form`.
 * `SavedSettings` stands outside the fieldset, so it has to work out for itself when its button is
 * disabled.
 */
export function SettingsFields({ policy, form, busy, onEdit, onReset }: SettingsFieldsProps) {
  // Gives the radio group its name and the label its id. Both have to be unique on the page, or
  // the cards could join another group.
  const id = useId()
  const { appTimeoutMinutes } = policy
  const { min, max } = TIMEOUT_MINUTES_RANGE
  // Goes by the mode that is shown, so null counts as the default mode. Strict disables the rounds
  // but leaves the chosen number in the form: a 2 picked under Balanced is still saved with
  // Strict, and applies again after a switch back.
  const isBalanced = reviewOf(form) === 'balanced'
  return (
    <>
      <SavedSettings policy={policy} busy={busy} onReset={onReset} />
      <fieldset disabled={busy !== null} className={styles.form}>
        <div className={styles.part}>
          <Field
            label="Time limit per test step"
            hint={`App default: ${appTimeoutMinutes} min`}
            error={timeoutError(form.timeout)}
          >
            <Input
              autoFocus
              inputMode="numeric"
              autoComplete="off"
              placeholder={`${appTimeoutMinutes} (app default)`}
              trailing="min"
              value={form.timeout}
              onChange={event => onEdit({ timeout: event.target.value })}
            />
          </Field>
          <p className={styles.note}>
            Each check’s command, the dependency install and each LLM review or validation turn. A step that
            runs past it is reported as timed out, not as a failure of the code. {min} to {max} minutes;
            empty: the app’s default.
          </p>
        </div>

        <div role="radiogroup" aria-labelledby={`${id}-review`} className={styles.part}>
          <span id={`${id}-review`} className={styles.label}>
            LLM review
          </span>
          {MODES.map(({ mode, title, description }) => (
            <RadioCard
              key={mode}
              name={id}
              title={title}
              description={description}
              checked={mode === reviewOf(form)}
              onChange={() => onEdit({ llmReview: mode })}
            />
          ))}
          <p className={styles.note}>
            Lint, typecheck, unit tests, build, Semgrep, SonarQube and Playwright are never relaxed: only the
            time limit applies to them.
          </p>
        </div>

        <div className={styles.part}>
          <div className={styles.head}>
            <span className={styles.label} data-muted={!isBalanced || undefined}>
              LLM review rounds
            </span>
            <span className={styles.note}>Default: {DEFAULT_TESTING_POLICY.llmReviewRounds}</span>
          </div>
          <SegmentedControl
            label="LLM review rounds"
            className={styles.rounds}
            options={ROUND_OPTIONS.map(rounds => ({
              value: String(rounds),
              label: rounds,
              disabled: !isBalanced || busy !== null,
            }))}
            value={String(roundsOf(form))}
            onChange={rounds => onEdit({ llmReviewRounds: Number(rounds) })}
          />
          <p className={styles.note}>
            {isBalanced
              ? 'How many reviews of an iteration may add blocking findings, the first full review included; after that, re-runs only verify.'
              : 'Strict reviews from scratch on every run: rounds apply to Balanced only.'}
          </p>
        </div>
      </fieldset>
    </>
  )
}

/** Says which settings the next run goes by: the saved ones, and not those that are being edited. */
function SavedSettings({ policy, busy, onReset }: Pick<SettingsFieldsProps, 'policy' | 'busy' | 'onReset'>) {
  // Counts the keys, not the differences from the defaults: a project that has saved `{
  // llmReviewRounds: 3 }` has its own settings although 3 is the default, and can be reset. Only
  // `{}` has nothing to clear.
  const hasOwn = Object.keys(policy.project).length > 0
  // The button isn't disabled by its own reset, which shows as loading instead. A save or a run
  // does disable it, and so does a project without settings of its own.
  return (
    <div className={styles.standing}>
      <div className={styles.words}>
        <strong>{hasOwn ? 'This project has its own settings' : 'This project uses the defaults'}</strong>
        <p className={styles.note}>Next run: {describeTestingPolicy(policy.effective)}</p>
      </div>
      <Button
        variant="link"
        loading={busy === 'reset'}
        disabled={busy !== 'reset' && (!hasOwn || busy !== null)}
        title={
          hasOwn
            ? 'Clears this project’s settings: the app’s time limit and the defaults apply'
            : 'Nothing to reset: the defaults already apply'
        }
        onClick={onReset}
      >
        {busy === 'reset' ? 'Resetting…' : 'Reset to defaults'}
      </Button>
    </div>
  )
}
