/** The button on a merged phase’s tab: deploys it to the test environment, or shows how its deployment stands. */
import { CircleAlert, CircleCheck, CirclePause, LoaderCircle, Rocket } from 'lucide-react'
import type { PhaseView } from '../../../../main/stages/build/phases/records'
import type { PhaseDeploy } from '../../../../main/stages/test-deploy/records'
import { Button, cx, Icon, type KitIcon } from '../../../ui/kit'
import { OnlineButton } from '../../common'
import type { PhaseDeploys } from '../../test-deploy/use-phase-deploys'
import { phaseTitle } from '../words'
import styles from './phases.module.css'

/**
 * What useDeployControls hands down through the tabs. One object serves all the merged phases, so
 * each button finds its own deployment by phase number.
 */
export interface DeployControls extends Pick<PhaseDeploys, 'deploys' | 'busy' | 'starting'> {
  onDeploy: (phase: number) => void
  /** Opens the stage of test deployments. */
  onOpen: () => void
}

interface Look {
  label: string
  icon: KitIcon
  tone: string
  hint: string
}

/** A deployment that another has replaced isn’t there: its phase can be deployed again. */
const LOOK: Record<Exclude<PhaseDeploy['state'], 'replaced'>, Look> = {
  running: {
    label: 'Deploying…',
    icon: LoaderCircle,
    tone: 'accent',
    hint: 'Deploying to the test environment — open the stage to follow it',
  },
  waiting: {
    label: 'Waiting for setup',
    icon: CirclePause,
    tone: 'warning',
    hint: 'Set up the test environment: the deployment starts once it’s saved',
  },
  interrupted: {
    label: 'Interrupted',
    icon: CirclePause,
    tone: 'warning',
    hint: 'The deployment stopped when the app quit — resume it in the stage',
  },
  failed: {
    label: 'Deploy failed',
    icon: CircleAlert,
    tone: 'danger',
    hint: 'The test deployment failed — open the stage to see why and retry',
  },
  live: {
    label: 'Live in test',
    icon: CircleCheck,
    tone: 'success',
    hint: 'Live in the test environment',
  },
}

interface DeployButtonProps {
  phase: PhaseView
  /** The column of the phase’s tab, from 1. */
  column: number
  controls: DeployControls
}

/**
 * The words on the buttons can be the same on several tabs; the title on the fieldset tells which
 * phase a button belongs to. The column must match that of the tab, or the button lies over
 * another phase.
 */
export const DeployButton = ({ phase, column, controls }: DeployButtonProps) => (
  <fieldset aria-label={phaseTitle(phase)} style={{ gridColumn: column }} className={styles.deploy}>
    <Control phase={phase.number} controls={controls} />
  </fieldset>
)

/**
 * Picks one of three buttons, and the order matters: a start on its way comes first, then a
 * deployment that still stands, and last the offer to deploy. A phase that is deployed again may
 * still have its old record while it starts.
 */
function Control({ phase, controls }: { phase: number; controls: DeployControls }) {
  const { deploys, busy, starting, onDeploy, onOpen } = controls
  const deploy = deploys.get(phase)
  if (starting === phase) {
    return (
      <Button size="sm" variant="ghost" disabled aria-label="Starting the deployment">
        <Icon icon={LoaderCircle} size={13} className={styles.spin} />
        <span className={styles.deployWords}>Starting…</span>
      </Button>
    )
  }
  // Leaving out 'replaced' also narrows the state to the keys of LOOK, which has no entry for it.
  if (deploy && deploy.state !== 'replaced') {
    const { label, icon, tone, hint } = LOOK[deploy.state]
    const { url, version } = deploy
    // With state 'live' and version 9c3e070 the button is named “Live in test (9c3e070)”. Its
    // title has the hint, address and version on a line each; those that are null or empty are
    // left out.
    return (
      <Button
        size="sm"
        variant="ghost"
        data-tone={tone}
        aria-label={version ? `${label} (${version})` : label}
        title={[hint, url, version].filter(Boolean).join('\n')}
        className={styles.deployed}
        onClick={onOpen}
      >
        <Icon icon={icon} size={13} className={cx(deploy.state === 'running' && styles.spin)} />
        <span className={styles.deployWords}>{label}</span>
      </Button>
    )
  }

  // A start of this very phase has returned above, so a number here means another phase: with
  // starting at 1, the button of phase 2 is disabled even if busy is still false.
  const isTaken = busy || starting !== null
  return (
    <OnlineButton
      size="sm"
      variant="ghost"
      aria-label="Deploy to test"
      title={
        isTaken
          ? 'Another deployment is running in the test environment'
          : 'Deploys the phase’s merge commit to the test environment'
      }
      disabled={isTaken}
      onClick={() => onDeploy(phase)}
    >
      <Icon icon={Rocket} size={13} />
      <span className={styles.deployWords}>Deploy to test</span>
    </OnlineButton>
  )
}
