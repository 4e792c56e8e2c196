/** The newest test deployments, and which of them answers now. */
import type { Stage08View } from '../../../../main/stages/test-deploy/records'
import { History, type PastDeployment } from '../../common/deploy/environment'
import { dayOrTime } from '../../common/deploy/times'

type Entry = Stage08View['recent'][number]
type State = Pick<PastDeployment, 'state' | 'tone'>

const STATE: Record<Entry['state'], State> = {
  live: { state: 'Live', tone: 'success' },
  failed: { state: 'Failed', tone: 'danger' },
  replaced: { state: 'Replaced' },
  rolled_back: { state: 'Rolled back', tone: 'warning' },
  running: { state: 'Deploying', tone: 'accent' },
  waiting: { state: 'Waiting' },
}

const INTERRUPTED: State = { state: 'Interrupted', tone: 'warning' }

/** “Phase 2 · Rollback · today 14:05” */
export const entryText = ({ phase, rollbackOf, at }: Entry): string =>
  [phase && `Phase ${phase.number}`, rollbackOf && 'Rollback', dayOrTime(at)].filter(Boolean).join(' · ')

interface HistoryCardProps {
  recent: readonly Entry[]
  /** Nobody works on the newest one. */
  interrupted: boolean
}

export const HistoryCard = ({ recent, interrupted }: HistoryCardProps) => (
  <History
    title="Recent deployments"
    none="No test deployments yet."
    deployments={recent.map(entry => ({
      ...{ id: entry.id, version: entry.version, text: entryText(entry) },
      ...(interrupted && entry.state === 'running' ? INTERRUPTED : STATE[entry.state]),
    }))}
  />
)
