/** GitHub in the welcome: signed in to with a code, and left again. */
import { Unplug } from 'lucide-react'
import { useState } from 'react'
import type { GitHubStatus } from '../../../main/git/github/connection'
import {
  ConnectGithub,
  DisconnectGithub,
  GitHubIcon,
  type GithubProps,
  GithubSignIn,
  isSigningIn,
} from '../../settings/repositories/github-row'
import { PILL } from '../../settings/repositories/row'
import { useUntilQuit } from '../../ui/data'
import { counted } from '../../ui/format'
import { Badge, Button, StatusPill } from '../../ui/kit'
import { DefaultTag, type DefaultTagProps, ProviderRow } from './provider-row'
import styles from './repository.module.css'

export function GithubRow({ status, repos, ...byDefault }: GithubProps & DefaultTagProps) {
  const [leaving, setLeaving] = useState(false)
  const { connected, valid } = status
  const signingIn = isSigningIn(repos)
  const untilQuit = useUntilQuit()
  return (
    <ProviderRow
      icon={GitHubIcon}
      name="GitHub"
      badge={valid ? <Badge variant="connected" /> : connected && <StatusPill {...PILL.attention} />}
      detail={(valid && untilQuit) || detailOf(status)}
      active={valid}
      action={
        signingIn ? null : valid ? (
          <>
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

function detailOf({ valid, connected, login, orgs, repoCount, error }: GitHubStatus) {
  if (!valid) {
    if (!connected) return 'Repositories, organizations and pull requests'
    return (
      <span className={styles.problem}>{error ?? 'The stored sign-in can’t be used. Connect again.'}</span>
    )
  }
  const repositories = repoCount !== null && counted(repoCount, 'repository', 'repositories')
  return [`@${login}`, counted(orgs.length, 'organization'), repositories].filter(Boolean).join(' · ')
}
