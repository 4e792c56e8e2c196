/** GitHub in the list of repository providers: connecting it, what it gives access to, and disconnecting it. */
import { Plug, Settings2, Unplug } from 'lucide-react'
import { type ReactNode, useState } from 'react'
import type { GitHubStatus } from '../../../common/connections'
import { toolIconComponent } from '../../integrations/catalog'
import { ExternalLink, GitHubCode } from '../../integrations/setup/pieces'
import { GitHubAppForm } from '../../projects/import/github-app'
import { useUntilQuitNote } from '../../ui/data'
import { OS } from '../../ui/format'
import { Button, ConfirmDialog, KVList, Pill } from '../../ui/kit'
import { githubWords } from './provider-words'
import styles from './repositories.module.css'
import { Row } from './row'
import type { Repos } from './use-repos'

/**
 * Made once for the module, so that every place that draws it uses the same component.
 */
export const GitHubIcon = toolIconComponent('github')

/**
 * Tells three cases apart. A valid sign-in can be managed and disconnected; a valid one with an
 * error gets "Reconnect" as well; without a valid one there is only the button to connect.
 */
export function GithubRow({ status, repos }: GithubProps) {
  // One value for both, so the details and the question before disconnecting are never open
  // together: "Disconnect" closes "Manage".
  const [panel, setPanel] = useState<'manage' | 'disconnect' | null>(null)
  const words = githubWords(status, useUntilQuitNote())
  // A valid sign-in can still carry an error, such as a missing permission. It then keeps its
  // usual buttons, as the access isn't lost altogether.
  const actions = status.valid ? (
    <>
      {status.error && <ConnectGithub status={status} repos={repos} />}
      <Button
        size="sm"
        icon={Settings2}
        aria-expanded={panel === 'manage'}
        onClick={() => setPanel(panel === 'manage' ? null : 'manage')}
      >
        Manage
      </Button>
      <Button size="sm" variant="danger" icon={Unplug} onClick={() => setPanel('disconnect')}>
        Disconnect
      </Button>
    </>
  ) : (
    <ConnectGithub status={status} repos={repos} />
  )

  // During a sign-in the code or the form takes the place of the details. `panel` is left alone
  // meanwhile, so details that were open come back afterwards if the sign-in is valid.
  return (
    <Row
      icon={GitHubIcon}
      name="GitHub"
      active={status.valid}
      actions={!isSigningIn(repos) && actions}
      {...words}
    >
      {isSigningIn(repos) ? (
        <GithubSignIn repos={repos} />
      ) : (
        status.valid && panel === 'manage' && <GithubManage status={status} />
      )}
      {panel === 'disconnect' && (
        <DisconnectGithub status={status} repos={repos} onClose={() => setPanel(null)} />
      )}
    </Row>
  )
}

/**
 * Shared by the parts of the row that need both what is known about the sign-in and the actions on
 * it.
 */
export interface GithubProps {
  status: GitHubStatus
  repos: Repos
}

/**
 * The label follows `connected`, not `valid`: a stored sign-in that GitHub rejects is offered as
 * "Reconnect", and stands out as the primary button. The client ID can only be changed where
 * `changeGithubApp` exists. Both buttons wait while any action on the repositories runs, so that
 * two sign-ins can't overlap.
 */
export const ConnectGithub = ({ status, repos }: GithubProps) => (
  <>
    {repos.changeGithubApp && (
      <Button size="sm" variant="ghost" disabled={repos.busy !== null} onClick={repos.changeGithubApp}>
        Change client ID
      </Button>
    )}
    <Button
      size="sm"
      variant={status.connected ? 'primary' : 'secondary'}
      icon={Plug}
      disabled={repos.busy !== null}
      onClick={repos.connectGithub}
    >
      {status.connected ? 'Reconnect' : 'Connect'}
    </Button>
  </>
)

/** While it is so, the sign-in stands under the row, and the row has no buttons. */
export const isSigningIn = ({ askedApp, busy }: Repos) => askedApp !== null || busy === 'github_connect'

/** First the form for the user's OAuth app, if there is none yet; then the code to enter on GitHub. */
export const GithubSignIn = ({ repos }: { repos: Repos }) =>
  repos.askedApp ? (
    <div className={styles.panel}>
      <GitHubAppForm app={repos.askedApp} onSaved={repos.githubAppSaved} onCancel={repos.closeGithubApp} />
    </div>
  ) : (
    <GitHubCode
      url={repos.device?.verificationUri}
      code={repos.device?.userCode}
      onCancel={repos.cancelGithub}
    />
  )

/**
 * Asks first, because cloning and pull requests stop with the token. The token is only forgotten
 * on this device, which is why the text links to GitHub for revoking it.
 */
export const DisconnectGithub = ({ status, repos, onClose }: GithubProps & { onClose: () => void }) => (
  <ConfirmDialog
    icon={Unplug}
    title="Disconnect GitHub?"
    confirm="Disconnect"
    confirmIcon={Unplug}
    busy={repos.busy === 'github_disconnect'}
    onClose={onClose}
    onConfirm={async () => {
      // Closes only after a success. If the disconnect fails, the question stays open and can be
      // confirmed again or canceled.
      if (await repos.disconnectGithub()) onClose()
    }}
  >
    <p>
      Plovin forgets the token on {OS.thisDevice}. Cloning, repository creation and pull requests on GitHub
      stop until you connect again. To revoke it everywhere, also remove Plovin in{' '}
      <ExternalLink href={status.manageUrl}>GitHub settings</ExternalLink>.
    </p>
  </ConfirmDialog>
)

function GithubManage({ status: { login, name, scopes, orgs, manageUrl } }: { status: GitHubStatus }) {
  const scopePills: ReactNode = scopes.map(scope => (
    <Pill key={scope} size="sm" mono>
      {scope}
    </Pill>
  ))
  return (
    <div className={styles.panel}>
      <KVList
        items={[
          { key: 'Account', value: [`@${login}`, name].filter(Boolean).join(' · ') },
          {
            key: 'Scopes',
            value: scopes.length > 0 ? <span className={styles.scopes}>{scopePills}</span> : 'none reported',
          },
          { key: 'Organizations', value: orgs.join(', ') || 'none visible' },
        ]}
      />
      <p className={styles.note}>
        Missing an organization, or repository creation fails there? An owner may need to approve Plovin for
        it.
      </p>
      <ExternalLink marked href={manageUrl}>
        Review access on GitHub
      </ExternalLink>
    </div>
  )
}
