/** Says why an artifact waits, and leads to the stage where it is reviewed. */
import { ArrowUpRight, GitPullRequest } from 'lucide-react'
import { Button, InlineAlert } from '../../../ui/kit'
import { useStageAccess } from '../../../ui/session'
import { type ArtifactActions, openLabel } from '../actions'
import type { ProjectRow } from '../rows'

export function ReviewAlert({ children }: { children: string }) {
  // The title speaks to whoever can approve, and tells others whom the artifact waits for. The
  // text below it comes from the caller, which knows what is held up.
  const { canApprove } = useStageAccess()
  return (
    <InlineAlert
      tone="warning"
      title={canApprove ? 'Waiting on your review' : 'Waiting for a builder’s approval'}
    >
      {children}
    </InlineAlert>
  )
}

interface OpenStageProps {
  row: ProjectRow
  /**
   * Asks for this one action, so that a caller needn't have the others.
   */
  actions: Pick<ArtifactActions, 'openStage'>
  className?: string
}

export function OpenStage({ row, actions, className }: OpenStageProps) {
  // A waiting row makes this the primary button, whatever its kind. The pull request icon needs
  // both a waiting row and a pull row; an approved pull request gets the arrow.
  const isWaiting = row.status === 'needs_review'
  return (
    <Button
      variant={isWaiting ? 'primary' : 'secondary'}
      icon={isWaiting && row.kind === 'pull' ? GitPullRequest : ArrowUpRight}
      className={className}
      onClick={() => actions.openStage(row.stage)}
    >
      {openLabel(row)}
    </Button>
  )
}
