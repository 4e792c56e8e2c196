/** GitHub in the welcome: signed in to with a code, and left again. */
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

export function GithubRow({ status, repos, ...byDefault }: GithubProps & DefaultTagProps) {
  const [leaving, setLeaving] = useState(false)
  const { connected, valid } = status
  const signingIn = isSigningIn(repos)
  const { pill, short, metaTone } = githubWords(status, useUntilQuitNote())
  return (
    <ProviderRow
      icon={GitHubIcon}
      name="GitHub"
      pill={connected ? pill : null}
      detail={short}
      problem={metaTone === 'warning'}
      active={valid}
      action={
        signingIn ? null : valid ? (
          <>
            {status.error && <ConnectGithub status={status} repos={repos} />}
            <DefaultTag {...byDefault} />
            <Button
              variant="ghost"
              size="sm"
              icon={Unplug}
              aria-label="Disconnect GitHub"
              title="Disconnect"
              disabled={repos.busy !== null}
              onClick={() => setLeaving(true)}
            />
          </>
        ) : (
          <ConnectGithub status={status} repos={repos} />
        )
      }
    >
      {signingIn && <GithubSignIn repos={repos} />}
      {leaving && <DisconnectGithub status={status} repos={repos} onClose={() => setLeaving(false)} />}
    </ProviderRow>
  )
}
