/** What has to be said over the panes of stage 09. */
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
  return (
    <>
      {/* The head tells that it was interrupted, or didn’t finish, and the bar above runs it again. */}
      {error !== null && !working && !(phase === 'interrupted' && error === run?.error?.message) && (
        <InlineAlert
          tone="danger"
          title={phase === 'failed' ? undefined : 'The validation didn’t finish'}
          actions={<WayOn way={handle.state.way} />}
        >
          {error}
        </InlineAlert>
      )}
      {gitError !== null && <InlineAlert tone="warning">{gitError}</InlineAlert>}
      {/* Until the approval, the gate says it. */}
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

function AccountAlert({ handle, onAccount }: Notices09Props) {
  const { testAccount, target } = handle.state
  const { username, needed, error } = testAccount
  const host = target.host ?? 'the test environment'
  const scenarios = `${counted(needed, 'scenario')} ${needed === 1 ? 'needs' : 'need'}`
  return (
    <InlineAlert
      tone={error === null ? 'warning' : 'danger'}
      title={error === null ? `${scenarios} a signed-in user` : `Couldn’t sign in to ${host} as ${username}`}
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
