/** The steps of the newest deployment, with the checks before the first one, and the switch for fixing failures automatically. */
import { List, Pane, PaneBody, PaneHead } from '../../../ui/kit'
import { AutoFixBar } from '../../common'
import type { LoadedStage08 } from '../use-stage08'
import { countLine } from '../words'
import { PreflightRow } from './preflight-row'
import { TestStep } from './step-row'
import styles from './steps.module.css'

/**
 * The number of retries is only told to the user here: changing this text changes no limit.
 */
const AUTO_FIX_WORDS = {
  on: 'A failure gets its known fix — or the agent’s — and a retry, up to 3 times.',
  off: 'Failures wait for you (Agent fix this, the Agent block).',
}

/**
 * Lists the steps in the order of the view, numbered from 1. The deployment's id is part of each
 * row's key, so a new deployment mounts new rows and forgets which were opened. The row of the
 * checks has no such key and stays open or closed as it was.
 */
export function StepsPanel({ handle }: { handle: LoadedStage08 }) {
  const { steps, counts, phase, deployment, autoFix } = handle.state
  // The bar outlasts the failure that it dealt with: in phase “idle” it still shows while a fix is
  // active or the trail has an entry, and goes when `active` is null and the trail is empty.
  const hasAutoFixBar =
    phase === 'failed' || phase === 'running' || autoFix.active !== null || autoFix.trail.length > 0
  return (
    <Pane aria-label="Deployment steps">
      <PaneHead title="Deployment steps">
        <span className={styles.counts}>{countLine(counts, { isInterrupted: phase === 'interrupted' })}</span>
      </PaneHead>
      <PaneBody flush>
        <List aria-label="Deployment steps" inset={24} className={styles.steps}>
          <PreflightRow handle={handle} />
          {steps.map((step, index) => (
            // With another deployment, all steps are closed again.
            <TestStep key={`${deployment?.id}:${step.key}`} handle={handle} step={step} number={index + 1} />
          ))}
        </List>
      </PaneBody>
      {hasAutoFixBar && (
        <AutoFixBar
          autoFix={autoFix}
          failed={phase === 'failed'}
          disabled={handle.isUnavailable}
          words={AUTO_FIX_WORDS}
          allow="canDeploy"
          onSwitch={handle.setAutoFix}
          onStop={handle.stopAutoFix}
        />
      )}
    </Pane>
  )
}
