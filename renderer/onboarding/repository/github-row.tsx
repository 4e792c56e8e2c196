/** GitHub among the welcome's providers: connecting it with a code, and disconnecting it. */
import { Unplug } from 'lucide-react'
import { useState } from 'react'
import {
  ConnectGithub,
  DisconnectGithub,
  GitHubIcon,
  type GithubProps,
  GithubSignIn,
  isSigningIn,
} from '../../settings/repositories/github-row'
import { githubWords } from '../../settings/repositories/provider-words'
import { useUntilQuitNote } from '../../ui/data'
import { Button } from '../../ui/kit'
import { DefaultTag, type DefaultTagProps, ProviderRow } from './provider-row'

/**
 * What the row offers hangs on `valid`, not on `connected`, which only decides whether the pill
 * shows. While a sign-in runs, the action slot stays empty and `GithubSignIn` opens below instead,
 * so connecting can't be started twice from here.
 */
export function GithubRow({ status, repos, ...defaultTag }: GithubProps & DefaultTagProps) {
  const [isDisconnecting, setDisconnecting] = useState(false)
  const { connected, valid } = status
  const { pill, short, metaTone } = githubWords(status, useUntilQuitNote())
  // A valid account can still carry an error, such as a missing permission. Then `ConnectGithub`
  // stands in front of the usual actions, and the account can still be made the default or be
  // disconnected. Without a valid account, connecting is all that is left.
  const actions = valid ? (
    <>
      {status.error && <ConnectGithub status={status} repos={repos} />}
      <DefaultTag {...defaultTag} />
      <Button
        variant="ghost"
        size="sm"
        icon={Unplug}
        aria-label="Disconnect GitHub"
        title="Disconnect"
        disabled={repos.busy !== null}
        onClick={() => setDisconnecting(true)}
      />
    </>
  ) : (
    <ConnectGithub status={status} repos={repos} />
  )

  return (
    <ProviderRow
      icon={GitHubIcon}
      name="GitHub"
      pill={connected ? pill : null}
      detail={short}
      isProblem={metaTone === 'warning'}
      active={valid}
      action={!isSigningIn(repos) && actions}
    >
      {isSigningIn(repos) && <GithubSignIn repos={repos} />}
      {isDisconnecting && (
        <DisconnectGithub status={status} repos={repos} onClose={() => setDisconnecting(false)} />
      )}
    </ProviderRow>
  )
}
