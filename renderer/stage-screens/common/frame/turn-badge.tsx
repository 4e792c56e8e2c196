/** Whose turn it is at a stage, in its head. */
import { CalendarClock } from 'lucide-react'
import { type Halt, haltOf, type StageShown, turnAt } from '../../../../common/whose-turn'
import type { StageView } from '../../../../main/core/bridge/stage-view'
import { Badge, StatusPill } from '../../../ui/kit'
import { useStageAccess } from '../../../ui/session'

export interface TurnBadgeProps {
  view: StageView & Partial<StageShown>
  /** This stage's own words for why nothing goes on, as "Canceled" for `stopped`. */
  words?: Partial<Record<Halt, string>>
}

export function TurnBadge({ view, words = {} }: TurnBadgeProps) {
  const { canApprove, canDeploy } = useStageAccess()
  const { status, kind } = view.stage
  const turn = turnAt(view)

  if (words.stopped && status === 'not_started' && haltOf(view.run) === 'stopped') {
    return <Badge variant="not_started" label={words.stopped} />
  }
  switch (turn.who) {
    case 'agent':
      return <Badge variant={status === 'queued' && !view.working ? 'queued' : 'running'} />
    case 'time':
      return <StatusPill tone="accent" icon={CalendarClock} label="Scheduled" />
    case 'nobody':
      return <Badge status={status} />
  }

  // From here on it is a person's turn.
  if (turn.halt === 'interrupted') {
    return <Badge variant="interrupted" label={words.interrupted} />
  }
  if (status === 'needs_review') return <Badge variant="needs_review" />
  if (turn.halt === 'failed') return <Badge variant="failed" label={words.failed} />
  // The run is still open, but there is something to approve already, as the first of two documents.
  if (status === 'running' && view.approves) return <Badge variant="needs_review" />
  // `does` says what the person has to do, as “Your answers”. Where nothing says it, the stage's own status tells more. A release
  // in the queue is the exception: to begin it is to approve it.
  if (!turn.does && status !== 'queued') return <Badge status={status} />
  const isYours = kind === 'deploy_production' ? canDeploy : canApprove
  return <Badge variant="waiting_for_you" label={isYours ? undefined : 'Waiting for a builder'} />
}
