/** The notice of a stage that a later one has sent its work back to. */
import { Undo2 } from 'lucide-react'
import type { ReactNode } from 'react'
import type { LoopReturn, Run, Stage } from '../../../../main/session/records'
import { pad2 } from '../../../ui/format'
import { InlineAlert } from '../../../ui/kit'
import { useNeighbours } from '../frame/neighbours'

interface Returned extends Pick<LoopReturn, 'attempts' | 'maxAttempts'> {
  from: { stageNumber: number | null; reasons: readonly string[] }
}

/** "Returned from 07 · Testing · attempt 1 of 3" */
export function returnedTitle({ from, attempts, maxAttempts }: Returned, fromName: string | null): string {
  const where = from.stageNumber === null ? 'Returned' : `Returned from ${pad2(from.stageNumber)}`
  return [where, fromName, `attempt ${attempts} of ${maxAttempts}`].filter(Boolean).join(' · ')
}

interface ReturnedBannerProps {
  loopReturn: Returned
  /** The name of the stage that sent it back. */
  fromName?: string | null
  /** Stands after the reasons. */
  children?: ReactNode
}

export const ReturnedBanner = ({ loopReturn, fromName = null, children }: ReturnedBannerProps) => (
  <InlineAlert tone="warning" icon={Undo2} title={returnedTitle(loopReturn, fromName)}>
    {loopReturn.from.reasons.filter(Boolean).join(' · ') || 'The later stage didn’t pass.'}
    {children && <> {children}</>}
  </InlineAlert>
)

/** The banner for a stage of the open project. It goes once the stage is approved again, or a new iteration has begun. */
export function SentBack({ state: { stage, run } }: { state: { stage: Stage; run: Run | null } }) {
  const { next } = useNeighbours()
  const { loopReturn, status } = stage
  if (!loopReturn || status === 'done') return null
  if (run?.iteration && run.iteration !== loopReturn.iteration) return null
  const fromName = next?.number === loopReturn.from.stageNumber ? next.name : null
  return <ReturnedBanner loopReturn={loopReturn} fromName={fromName} />
}
