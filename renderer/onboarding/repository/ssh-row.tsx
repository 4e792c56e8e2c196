/** The user's own git server in the welcome: named, given its key, tested. */
import { Plug, SquareTerminal, Trash2 } from 'lucide-react'
import { useState } from 'react'
import type { GitSshStatus } from '../../../main/git/repositories/ssh-server'
import { DeployKey } from '../../settings/repositories/deploy-key'
import { PILL } from '../../settings/repositories/row'
import { SshForm } from '../../settings/repositories/ssh-form'
import { RemoveServer, serverAddress, TestServer } from '../../settings/repositories/ssh-row'
import type { Repos } from '../../settings/repositories/use-repos'
import { Badge, Button, StatusPill } from '../../ui/kit'
import { DefaultTag, type DefaultTagProps, ProviderRow } from './provider-row'
import styles from './repository.module.css'

export interface SshRowProps extends DefaultTagProps {
  status: GitSshStatus
  repos: Repos
  onRemoved: () => void
}

export function SshRow({ status, repos, onRemoved, ...byDefault }: SshRowProps) {
  const [panel, setPanel] = useState<'form' | 'remove' | null>(null)
  const { configured, lastTest, publicKey, fingerprint } = status
  const works = lastTest?.ok === true
  const close = () => setPanel(null)
  return (
    <ProviderRow
      icon={SquareTerminal}
      name="Custom (SSH)"
      badge={configured && badgeOf(status)}
      detail={detailOf(status)}
      active={configured && works}
      action={
        configured ? (
          <>
            {works ? <DefaultTag {...byDefault} /> : <TestServer repos={repos} />}
            <Button
              variant="ghost"
              size="sm"
              icon={Trash2}
              aria-label="Remove the SSH server"
              title="Remove"
              disabled={repos.busy !== null}
              onClick={() => setPanel('remove')}
            />
          </>
        ) : (
          panel !== 'form' && (
            <Button size="sm" icon={Plug} disabled={repos.busy !== null} onClick={() => setPanel('form')}>
              Connect
            </Button>
          )
        )
      }
    >
      {!configured && panel === 'form' && <SshForm repos={repos} onCancel={close} />}
      {configured && !works && <DeployKey publicKey={publicKey} fingerprint={fingerprint} />}
      {panel === 'remove' && <RemoveServer repos={repos} onClose={close} onRemoved={onRemoved} />}
    </ProviderRow>
  )
}

function badgeOf({ lastTest }: GitSshStatus) {
  if (!lastTest) return <StatusPill {...PILL.unverified} />
  return lastTest.ok ? <Badge variant="connected" /> : <StatusPill {...PILL.attention} />
}

function detailOf(status: GitSshStatus) {
  if (!status.configured) return 'Any Git remote, using an SSH key from this device'
  const { lastTest } = status
  return (
    <>
      <code>{serverAddress(status)}</code>
      {lastTest && !lastTest.ok && <span className={styles.problem}> · {lastTest.message}</span>}
    </>
  )
}
