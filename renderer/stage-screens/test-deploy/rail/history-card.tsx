/** The newest test deployments, and which of them is live. */
import type { Stage08View } from '../../../../main/stages/test-deploy/records'
import { History } from '../../common/deploy/environment'
import { dayOrTime } from '../../common/deploy/times'

type Entry = Stage08View['recent'][number]

/** “Phase 2 · Rollback · today 14:05” */
export const entryText = ({ phase, rollbackOf, at }: Entry): string =>
  [phase && `Phase ${phase.number}`, rollbackOf && 'Rollback', dayOrTime(at)].filter(Boolean).join(' · ')

interface HistoryCardProps {
  recent: readonly Entry[]
  /** The newest deployment counts as running, but nobody works on it any more. */
  interrupted: boolean
}

export const HistoryCard = ({ recent, interrupted }: HistoryCardProps) => (
  <History
    title="Recent deployments"
    none="No test deployments yet."
    deployments={recent.map(entry => ({
      id: entry.id,
      version: entry.version,
      text: entryText(entry),
      state: interrupted && entry.state === 'running' ? 'interrupted' : entry.state,
    }))}
  />
)
