/** The notices over the panes of stage 09: what went wrong, what is outdated, and whether a test account is missing. */
import { KeyRound } from 'lucide-react'
import { counted } from '../../ui/format'
import { Button, InlineAlert } from '../../ui/kit'
import { StageActionsGuard } from '../../ui/session'
import { WayOn } from '../common'
import type { LoadedStage09 } from './use-stage09'
import { isOutdated, leadingAction, needsAccount } from './words'

interface Notices09Props {
  handle: LoadedStage09
  onAccount: () => void
}

export function Notices09({ handle, onAccount }: Notices09Props) {
  const { phase, run, working, error, gitError, outdated } = handle.state
  // The head of the stage says already that the run was interrupted.
  const isToldInHead = phase === 'interrupted' && error === run?.error?.message
  return (
    <>
      {error !== null && !working && !isToldInHead && (
        <InlineAlert
          tone="danger"
          // After a failed run, the head of the stage has this title.
          title={phase === 'failed' ? undefined : 'The validation didn’t finish'}
          actions={<WayOn way={handle.state.way} />}
        >
          {error}
        </InlineAlert>
      )}
      {gitError !== null && <InlineAlert tone="warning">{gitError}</InlineAlert>}
      {/* Before the approval, the head of the stage gives this as a reason why it can't be approved. */}
      {phase === 'approved' && isOutdated(handle.state) && (
        <InlineAlert tone="warning" title="The approval is for another version">
          {outdated
            ? `${outdated.validated} was validated, and ${outdated.live} answers on the test address by now.`
            : 'What was validated has changed since.'}{' '}
          Run the validation again before you release.
        </InlineAlert>
      )}
      {needsAccount(handle.state) && <AccountAlert handle={handle} onAccount={onAccount} />}
    </>
  )
}

/** Asks for a test account, or for another one when signing in has failed. */
function AccountAlert({ handle, onAccount }: Notices09Props) {
  const { testAccount, target } = handle.state
  const { username, needed, error } = testAccount
  const host = target.host ?? 'the test environment'
  const scenariosNeed = `${counted(needed, 'scenario')} ${needed === 1 ? 'needs' : 'need'}`
  return (
    <InlineAlert
      tone={error === null ? 'warning' : 'danger'}
      title={
        error === null ? `${scenariosNeed} a signed-in user` : `Couldn’t sign in to ${host} as ${username}`
      }
      actions={
        <StageActionsGuard>
          <Button
            size="sm"
            variant={leadingAction(handle.state) === 'account' ? 'primary' : 'secondary'}
            icon={KeyRound}
            disabled={handle.isUnavailable || handle.state.autoFix.active !== null}
            onClick={onAccount}
          >
            {username === null ? 'Add test account' : 'Change test account'}
          </Button>
        </StageActionsGuard>
      }
    >
      {error ??
        `Give Plovin a test account on ${host} (username or email and password, without two-step verification): it signs in before those scenarios and runs them as that user.`}
    </InlineAlert>
  )
}
