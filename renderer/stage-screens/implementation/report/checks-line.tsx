/** How the checks of a phase’s pull request stand, in one line, with a button to read them again. */
import { RotateCw } from 'lucide-react'
import type { PhaseView } from '../../../../main/stages/build/phases/records'
import { Button, Sign, type SignState } from '../../../ui/kit'
import type { LoadedStage06 } from '../use-stage06'
import styles from './report.module.css'

const SIGN: Record<NonNullable<PhaseView['checks']>['state'], SignState> = {
  none: 'queued',
  pending: 'running',
  failure: 'failed',
  success: 'passed',
}

interface ChecksLineProps {
  handle: Pick<LoadedStage06, 'state' | 'pending' | 'refreshChecks'>
  phase: Pick<PhaseView, 'pullRequest' | 'checks'>
}

export function ChecksLine({ handle, phase: { pullRequest, checks } }: ChecksLineProps) {
  if (!pullRequest) return null
  // A repository may have no checks at all: then there is nothing to wait for.
  const isGreen = !checks?.unread && /success|none/.test(checks?.state ?? '')
  const holdsUpMerge = handle.state.settings.requireGreenChecks && !isGreen
  return (
    <div className={styles.checksLine}>
      <Sign state={checks?.unread ? 'unknown' : SIGN[checks?.state ?? 'none']} />
      <span className={styles.summary}>
        {checks?.summary ?? 'Checks not read yet'}
        {holdsUpMerge ? ' — merging needs them green' : ''}
      </span>
      <Button
        variant="link"
        icon={RotateCw}
        disabled={handle.pending}
        onClick={() => void handle.refreshChecks()}
      >
        Check again
      </Button>
    </div>
  )
}
