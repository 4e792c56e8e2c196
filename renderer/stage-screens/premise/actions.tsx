/** What can be done with stage 01 as a whole, in the top bar. */
import { Check, MessageSquare } from 'lucide-react'
import { useNavigate } from 'react-router'
import type { Stage } from '../../../main/session/records'
import { approveBlock } from '../../projects/pipeline/stages/rules'
import { hasStageScreen, stagePath } from '../../ui/format'
import { Button } from '../../ui/kit'
import { StageActionsGuard } from '../../ui/session'
import { ApprovedActions, ApproveUnavailable } from '../common'
import type { LoadedStage01 } from './use-stage01'

export interface ActionsProps {
  s: LoadedStage01
  busy: boolean
  /** The user wants to write what should be different. */
  onChange: () => void
  next: Stage | null
}

export function Actions({ s, busy, onChange, next }: ActionsProps) {
  const navigate = useNavigate()
  const { stage, phase } = s.state
  const approveSpec = async () => {
    if ((await s.approve()) && next && hasStageScreen(next)) await navigate(stagePath(next))
  }

  switch (phase) {
    case 'brainstorm_review':
      return (
        <StageActionsGuard badge>
          <Button icon={MessageSquare} disabled={busy} onClick={onChange}>
            Ask for changes
          </Button>
          <Button variant="primary" icon={Check} disabled={busy} onClick={s.approveBrainstorm}>
            Approve brainstorm
          </Button>
        </StageActionsGuard>
      )
    case 'spec_review': {
      const failed = stage.status === 'failed'
      return (
        <StageActionsGuard badge>
          <Button icon={MessageSquare} disabled={busy} onClick={onChange}>
            Request changes
          </Button>
          <Button
            variant="primary"
            icon={Check}
            disabled={s.pending || failed}
            title={failed ? 'The last step failed: try again or request changes first.' : undefined}
            onClick={approveSpec}
          >
            Approve SPEC.md
          </Button>
        </StageActionsGuard>
      )
    }
    case 'approved':
      return <ApprovedActions next={next} />
    default:
      return (
        <ApproveUnavailable
          label="Approve SPEC.md"
          reason={approveBlock(stage) ?? 'Available once SPEC.md is ready for review.'}
        />
      )
  }
}
