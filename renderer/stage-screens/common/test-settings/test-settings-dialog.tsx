/** How the stages that test a project go about it, on this computer: kept for the project, or for one run alone. */
import { Play } from 'lucide-react'
import { useEffect, useState } from 'react'
import type {
  TestingFields,
  TestingOverrides,
  TestingPolicyState,
} from '../../../../main/core/bridge/testing-policy'
import { type Failure, ok, type Result } from '../../../../main/core/result'
import { ask, useAction } from '../../../ui/data'
import { Button, Dialog, InlineAlert, keepInView, SkeletonBar, SkeletonBlock } from '../../../ui/kit'
import { formOf, runOverrides, type SettingsForm, savedOverrides, timeoutError } from './form'
import { SettingsFields } from './settings-fields'
import styles from './test-settings.module.css'

interface TestSettingsDialogProps {
  projectId: string
  /**
   * Also called once a save, a reset or the start of a run has succeeded. After a failure the
   * dialog stays open.
   */
  onClose: () => void
  /** Starts one run of the stage with these settings, and answers why it was refused, or null. Left out when no run can start now. */
  onRunOnce?: (overrides: TestingFields) => Promise<Failure | null>
  /**
   * Gets the state that the save answered with, after a reset too, and before `onClose`.
   */
  onSaved?: (state: TestingPolicyState) => void
}

/**
 * Shows grey bars while the settings are read, the failure if that didn't work, or else the form.
 * Save, reset and run share one `useAction`, so a single `busy` value holds back the other actions
 * while one is under way.
 */
export function TestSettingsDialog({ projectId, onClose, onRunOnce, onSaved }: TestSettingsDialogProps) {
  const { policy, refusal, retry } = usePolicy(projectId)
  // Null until the first edit. From then on it is the whole form, not just the changes, and goes
  // before the saved settings.
  const [edited, setEdited] = useState<SettingsForm | null>(null)
  const { busy, error, run } = useAction<'save' | 'reset' | 'run'>()
  // Null as long as no policy has been read. That keeps `canSubmit` false, so a failed read can't
  // end in blank settings being saved over ones that nobody has seen.
  const form = edited ?? (policy && formOf(policy.project))
  // An empty limit passes, as `timeoutError` has no complaint about it; "4" doesn't, being below
  // the minimum.
  const canSubmit = form !== null && !timeoutError(form.timeout) && busy === null

  // A reset is a save of `{}`. It doesn't look at `canSubmit`, so it also works while the limit
  // holds text that couldn't be saved. `kind` selects the button that shows as loading and the
  // verb in the error message.
  async function save(kind: 'save' | 'reset', overrides: TestingOverrides) {
    const saved = await run(
      kind,
      () => window.plovin!.testing.savePolicy(projectId, overrides),
      `Couldn’t ${kind} the test settings.`,
    )
    // The edits stay as they are and the error appears below the fields, so the user can try again
    // without typing anew.
    if (!saved.ok) return
    onSaved?.(saved.data)
    onClose()
  }

  // Saves nothing. The run is given every value, also those the project leaves open: with an empty
  // limit and an app limit of 90, it is told 90.
  async function runOnce() {
    if (!canSubmit || !policy || !onRunOnce) return
    const overrides = runOverrides(form, policy.appTimeoutMinutes)
    // `onRunOnce` answers with a refusal or null, but `run` works with a `Result`. Turned into
    // one, a refusal shows up as `error` just as a failed save does.
    const start = async () => resultOf(await onRunOnce(overrides))
    const started = await run('run', start, 'Couldn’t start the run.')
    if (started.ok) onClose()
  }

  function content() {
    if (policy && form) {
      return (
        <div className={styles.form}>
          <SettingsFields
            policy={policy}
            form={form}
            busy={busy}
            onEdit={change => setEdited({ ...form, ...change })}
            onReset={() => save('reset', {})}
          />
          {error && (
            <InlineAlert ref={keepInView} tone="danger">
              {error}
            </InlineAlert>
          )}
        </div>
      )
    }
    // Has to be compared with null: a read that got no answer has the empty text as its message,
    // and a plain truth test would leave the grey bars up for good.
    return refusal === null ? <SettingsSkeleton /> : <ReadFailure message={refusal} onRetry={retry} />
  }

  return (
    <Dialog
      title="Test settings"
      width={640}
      subtitle="For the Testing and Automated validation stages of this project, on this computer."
      busy={busy !== null}
      onClose={onClose}
      onSubmit={() => {
        // Checked here as well as on the button, which also tells TypeScript that `form` isn't
        // null.
        if (canSubmit) void save('save', savedOverrides(form))
      }}
      footer={
        <>
          <Button variant="ghost" disabled={busy !== null} onClick={onClose}>
            Cancel
          </Button>
          {onRunOnce && (
            <Button
              icon={Play}
              title="Starts a run with these settings; the project keeps its own"
              loading={busy === 'run'}
              disabled={!canSubmit && busy !== 'run'}
              onClick={runOnce}
            >
              Run once with these settings
            </Button>
          )}
          <Button
            type="submit"
            variant="primary"
            loading={busy === 'save'}
            disabled={!canSubmit && busy !== 'save'}
          >
            {busy === 'save' ? 'Saving…' : 'Save for this project'}
          </Button>
        </>
      }
    >
      {content()}
    </Dialog>
  )
}

const ReadFailure = ({ message, onRetry }: { message: string; onRetry: () => void }) => (
  <InlineAlert
    tone="danger"
    title="Couldn’t read the test settings"
    actions={
      <Button size="sm" onClick={onRetry}>
        Try again
      </Button>
    }
  >
    {message}
  </InlineAlert>
)

const resultOf = (refusal: Failure | null): Result<null> =>
  refusal ? { ok: false, error: refusal } : ok(null)

/** The saved settings. They are read each time the dialog opens, since somebody may have changed them since the last time. */
function usePolicy(projectId: string) {
  // Null while a read is under way. `policy` and `refusal` are then both null, which is what
  // brings up the grey bars.
  const [lastAnswer, setLastAnswer] = useState<Result<TestingPolicyState> | null>(null)
  // Its value means nothing by itself: raising it makes the effect run again.
  const [attempt, setAttempt] = useState(1)
  // biome-ignore lint/correctness/useExhaustiveDependencies: each attempt reads again
  useEffect(() => {
    // Belongs to this one read. The cleanup clears it when the project or the attempt changes or
    // the dialog goes, so a late answer can't replace that of a newer read.
    let isCurrent = true
    // Takes away the earlier failure, or another project's settings, before the new answer is
    // there.
    setLastAnswer(null)
    // Without an answer there is no message: the notice's title says enough.
    void ask(() => window.plovin!.testing.policy(projectId), '').then(answer => {
      if (isCurrent) setLastAnswer(answer)
    })
    return () => {
      isCurrent = false
    }
  }, [projectId, attempt])
  return {
    policy: lastAnswer?.ok ? lastAnswer.data : null,
    refusal: lastAnswer && !lastAnswer.ok ? lastAnswer.error.message : null,
    retry: () => setAttempt(last => last + 1),
  }
}

/** Grey bars in the shape of the form, while the settings are read. */
const SettingsSkeleton = () => (
  <SkeletonBlock label="Loading the test settings" className={styles.form}>
    <SkeletonBar onRaised className={styles.boneStatus} />
    <div className={styles.part}>
      <SkeletonBar onRaised className={styles.boneLabel} />
      <SkeletonBar onRaised className={styles.boneControl} />
    </div>
    <div className={styles.part}>
      <SkeletonBar onRaised className={styles.boneLabel} />
      <SkeletonBar onRaised className={styles.boneCard} />
      <SkeletonBar onRaised className={styles.boneCard} />
    </div>
    <div className={styles.part}>
      <SkeletonBar onRaised className={styles.boneLabel} />
      <SkeletonBar onRaised className={styles.boneControl} />
    </div>
  </SkeletonBlock>
)
