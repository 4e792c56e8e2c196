/** The buttons in the top bar of stage 01: they approve the document in review, or ask for changes to it. */
import { MessageSquare } from 'lucide-react'
import { approveBlock } from '../../projects/pipeline/stages/rules'
import { useDraft } from '../../ui/data'
import { Button } from '../../ui/kit'
import { StageActionsGuard } from '../../ui/session'
import { ApproveButton, ApprovedActions, ApproveUnavailable } from '../common'
import { messageKey } from './conversation/composer'
import { useHasUnsavedEdit } from './document/open-edit'
import type { LoadedStage01 } from './use-stage01'

interface ActionsProps {
  handle: LoadedStage01
  /** Leads to where the user writes what should be different. */
  onChange: () => void
}

/**
 * The phase decides which document the buttons act on. All hooks run before the switch, since a
 * hook inside one case would be skipped when the phase changes.
 */
export function Actions({ handle, onChange }: ActionsProps) {
  const { projectId, stage, phase } = handle.state
  // Changes only the wording here, for example to "Save and approve brainstorm"; the approve
  // handlers passed below are the same with or without an edit.
  const hasUnsavedEdit = useHasUnsavedEdit(projectId, phase)
  // Reads the draft under the key that the composer's module provides, so a message typed but not
  // sent reaches the approve button as `unsent`.
  const [message] = useDraft(messageKey(projectId), '')
  const approveLabel = hasUnsavedEdit ? 'Save and approve' : 'Approve'

  switch (phase) {
    case 'brainstorm_review':
      return (
        <StageActionsGuard badge>
          <Button icon={MessageSquare} disabled={handle.busy} onClick={onChange}>
            Ask for changes
          </Button>
          <ApproveButton
            handle={handle}
            label={`${approveLabel} brainstorm`}
            busy={handle.busy}
            disabledReason={null}
            unsent={message}
            approve={handle.approveBrainstorm}
            // The stage goes on with SPEC.md after this approval.
            staysOpen
          />
        </StageActionsGuard>
      )
    // The phase can still be the review of SPEC.md while the stage's status is failed. Approving
    // is then disabled with a reason, but asking for changes depends on `busy` alone, so that way
    // on stays open.
    case 'spec_review': {
      const hasFailed = stage.status === 'failed'
      return (
        <StageActionsGuard badge>
          <Button icon={MessageSquare} disabled={handle.busy} onClick={onChange}>
            Request changes
          </Button>
          <ApproveButton
            handle={handle}
            label={`${approveLabel} SPEC.md`}
            busy={handle.isUnavailable}
            disabledReason={hasFailed ? 'The last step failed: try again or request changes first.' : null}
            unsent={message}
            approve={handle.approve}
          />
        </StageActionsGuard>
      )
    }
    case 'approved':
      return <ApprovedActions />
    // Covers each phase without a document in review. A reason from `approveBlock` comes first,
    // and the general sentence appears only when it gives null or undefined.
    default:
      return (
        <ApproveUnavailable
          label="Approve SPEC.md"
          reason={approveBlock(stage) ?? 'Available once SPEC.md is ready for review.'}
        />
      )
  }
}
