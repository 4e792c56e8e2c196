/** The fixes that an agent suggests for a failed step, beside its reasons. Only changes of the setup can be applied with a button. */
import { Check, Settings } from 'lucide-react'
import { type ReactNode, useState } from 'react'
import { SETUP_FIELDS } from '../../../../common/deploy-setup'
import type { SetupView } from '../../../../main/stages/common/deploying/setup/records'
import type { DiagnosisFix, SetupChanges } from '../../../../main/stages/test-deploy/records'
import { Button, cx, keepInView, Pill } from '../../../ui/kit'
import { StageActionsGuard } from '../../../ui/session'
import { Code } from '../../common'
import { hasToWait } from '../actions'
import type { LoadedStage08 } from '../use-stage08'
import { isInSetup, leadingAction, shown, suggestedSetup } from '../words'
import styles from './diagnosis.module.css'

/** What the place is called that a fix changes. */
const WHERE: Record<DiagnosisFix['where'], string> = {
  code: 'Code',
  setup: 'Setup',
  host: 'Test host',
  integration: 'Integration',
}

interface FixesProps {
  handle: LoadedStage08
  fixes: readonly DiagnosisFix[]
  /** Why the step has failed, as far as the agent knows. */
  reasons: ReactNode
}

export function Fixes({ handle, fixes, reasons }: FixesProps) {
  /** The fix whose change to the code is shown. Only one is at a time. */
  const [openIndex, setOpenIndex] = useState<number | null>(null)
  const patch = openIndex === null ? null : fixes[openIndex]?.patch
  return (
    <div className={cx(styles.answers, reasons ? styles.beside : undefined)}>
      {reasons}
      {fixes.length ? (
        <ol aria-label="Suggested fixes" className={styles.fixes}>
          {fixes.map((fix, index) => (
            <FixCard
              // biome-ignore lint/suspicious/noArrayIndexKey: the list of an investigation never changes
              key={index}
              handle={handle}
              fix={fix}
              number={index + 1}
              open={openIndex === index}
              onPatch={() => setOpenIndex(openIndex === index ? null : index)}
            />
          ))}
        </ol>
      ) : (
        <p className={styles.hint}>No fix suggested.</p>
      )}
      {patch && (
        <div ref={keepInView} className={styles.patch}>
          <Code title="Suggested change" text={patch} />
        </div>
      )}
    </div>
  )
}

interface FixCardProps {
  handle: LoadedStage08
  fix: DiagnosisFix
  number: number
  /** The fix's change to the code is shown. */
  open: boolean
  /** Shows or hides it. */
  onPatch: () => void
}

function FixCard({ handle, fix, number, open, onPatch }: FixCardProps) {
  const { title, where, detail, files, patch, setup, commands } = fix
  return (
    <li className={styles.fix}>
      <div className={styles.fixHead}>
        <span className={styles.number}>{number}.</span>
        <strong className={styles.fixTitle}>{title}</strong>
        <Pill>{WHERE[where]}</Pill>
      </div>
      {detail && <p className={styles.detail}>{detail}</p>}
      {(files.length > 0 || patch) && (
        <p className={styles.files}>
          {files.length > 0 && <code>{files.join(' · ')}</code>}
          {patch && (
            <Button variant="link" aria-expanded={open} onClick={onPatch}>
              Suggested change
            </Button>
          )}
        </p>
      )}
      {setup && <SetupChange handle={handle} setup={setup} config={handle.state.config} />}
      {commands.length > 0 && (
        <Code title={where === 'host' ? 'On the test host' : 'Commands'} text={commands.join('\n')} />
      )}
    </li>
  )
}

interface SetupChangeProps {
  handle: LoadedStage08
  setup: SetupChanges
  config: SetupView | null
}

/** A change of the setup that an agent has suggested, field by field, with the button that applies it. */
export function SetupChange({ handle, setup, config }: SetupChangeProps) {
  const keys = Object.keys(setup) as (keyof SetupChanges)[]
  // The setup as it was at first, so that the old values can still be read once the change is applied.
  const [initialConfig] = useState(config)
  const [wasApplied, setWasApplied] = useState(false)
  const isApplied = wasApplied || isInSetup(setup, config)
  const isLeading =
    !isApplied && leadingAction(handle.state) === 'apply' && setup === suggestedSetup(handle.state)
  return (
    <div className={styles.setup}>
      <dl className={styles.changes}>
        {keys.map(key => {
          const oldText = shown(initialConfig?.[key])
          const newText = shown(setup[key])
          return (
            <div key={key}>
              <dt>{SETUP_FIELDS[key].label}</dt>
              <dd className={styles.value}>
                {oldText !== newText && (
                  <>
                    <del>{oldText}</del> →{' '}
                  </>
                )}
                <ins>{newText}</ins>
              </dd>
            </div>
          )
        })}
      </dl>
      <StageActionsGuard allow="canDeploy">
        <Button
          size="sm"
          variant={isLeading ? 'primary' : 'secondary'}
          icon={isApplied ? Check : Settings}
          disabled={hasToWait(handle) || handle.state.working !== null || isApplied || !config}
          onClick={async () => setWasApplied(await handle.applySetupFix(setup))}
        >
          {isApplied ? 'Applied to setup' : 'Apply to setup'}
        </Button>
      </StageActionsGuard>
      {setup.dockerfile !== undefined && (
        <p className={styles.hint}>A new Dockerfile needs a new deployment (the image is rebuilt).</p>
      )}
    </div>
  )
}
