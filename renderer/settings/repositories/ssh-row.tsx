/** The user's own git server in the list of repository providers. It is reached over SSH, with a key made for it. */
import { Activity, KeyRound, Plug, SquareTerminal, Trash2, Unplug } from 'lucide-react'
import { useState } from 'react'
import type { GitSshStatus } from '../../../main/git/repositories/records'
import { OS } from '../../ui/format'
import { Button, ConfirmDialog } from '../../ui/kit'
import { DeployKey } from './deploy-key'
import { sshWords } from './provider-words'
import { Row } from './row'
import { SshForm } from './ssh-form'
import type { Repos } from './use-repos'

/**
 * Shows the SSH server as one row whose buttons and panels follow from the status. Without a
 * server it offers Connect and then the form; with one it offers the test, the deploy key and the
 * removal. Whether the form is open belongs to the parent, while the choice between key and
 * removal is local to the row. Operations go through the shared `repos`, whose new status switches
 * the row from one state to the other.
 */
interface SshRowProps {
  status: GitSshStatus
  repos: Repos
  /** Whether the form for a new server is open. */
  open: boolean
  onOpen: (isOpen: boolean) => void
}

export function SshRow({ status, repos, open, onOpen }: SshRowProps) {
  // One value for both panels, so that opening one closes the other. Null doesn't always hide the
  // key: a configured server without a test still shows it.
  const [panel, setPanel] = useState<'key' | 'remove' | null>(null)
  const { busy } = repos
  const { configured, lastTest } = status
  // The key is also shown until the server was tested: the user still has to add it there.
  const showsKey = configured && (panel === 'key' || (!lastTest && panel !== 'remove'))

  // While the form is open this is false, and the row then leaves out its block of buttons.
  const actions = configured ? (
    <>
      <TestServer repos={repos} />
      <Button
        size="sm"
        icon={KeyRound}
        aria-expanded={showsKey}
        onClick={() => setPanel(panel === 'key' ? null : 'key')}
      >
        Deploy key
      </Button>
      <Button size="sm" variant="danger" icon={Trash2} onClick={() => setPanel('remove')}>
        Remove
      </Button>
    </>
  ) : (
    !open && (
      <Button size="sm" icon={Plug} disabled={busy !== null} onClick={() => onOpen(true)}>
        Connect
      </Button>
    )
  )

  // `sshWords` supplies the pill and the line, which the row requires. Closing the form unmounts
  // it, so Cancel discards what was typed.
  return (
    <Row
      icon={SquareTerminal}
      name="Custom (SSH)"
      active={configured}
      actions={actions}
      {...sshWords(status)}
    >
      {!configured && open && <SshForm repos={repos} onCancel={() => onOpen(false)} />}
      {showsKey && <DeployKey publicKey={status.publicKey} fingerprint={status.fingerprint} />}
      {panel === 'remove' && (
        <RemoveServer repos={repos} onClose={() => setPanel(null)} onRemoved={() => onOpen(false)} />
      )}
    </Row>
  )
}

/**
 * Its own test shows as loading; another operation disables it, because `busy` has room for one
 * name only.
 */
export const TestServer = ({ repos: { busy, testSsh } }: { repos: Repos }) => (
  <Button
    size="sm"
    icon={Activity}
    loading={busy === 'ssh_test'}
    disabled={busy !== null && busy !== 'ssh_test'}
    onClick={testSsh}
  >
    Test connection
  </Button>
)

interface RemoveServerProps {
  repos: Repos
  onClose: () => void
  /**
   * Called after success only, whereas `onClose` also runs when the user backs out.
   */
  onRemoved: () => void
}

export const RemoveServer = ({ repos, onClose, onRemoved }: RemoveServerProps) => (
  <ConfirmDialog
    icon={Unplug}
    title="Remove the SSH server?"
    confirm="Remove"
    confirmIcon={Unplug}
    busy={repos.busy === 'ssh_remove'}
    onClose={onClose}
    onConfirm={async () => {
      // After a failure the dialog stays open, and the message is in `repos.error`.
      if (!(await repos.removeSsh())) return
      onClose()
      // Setting up a server leaves the parent's flag true. Without this reset the form would
      // reappear once the server is gone.
      onRemoved()
    }}
  >
    <p>
      Plovin deletes the server settings and the deploy key from {OS.thisDevice}. Remove the key from the
      server too.
    </p>
  </ConfirmDialog>
)
