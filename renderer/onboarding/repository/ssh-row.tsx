/** The user's own git server among the welcome's providers: entering its address, giving it the key, testing it. */
import { Plug, SquareTerminal, Trash2 } from 'lucide-react'
import { useState } from 'react'
import type { GitSshStatus } from '../../../main/git/repositories/records'
import { DeployKey } from '../../settings/repositories/deploy-key'
import { sshWords } from '../../settings/repositories/provider-words'
import { SshForm } from '../../settings/repositories/ssh-form'
import { RemoveServer, TestServer } from '../../settings/repositories/ssh-row'
import type { Repos } from '../../settings/repositories/use-repos'
import { Button } from '../../ui/kit'
import { DefaultTag, type DefaultTagProps, ProviderRow } from './provider-row'

interface SshRowProps extends DefaultTagProps {
  status: GitSshStatus
  repos: Repos
  onRemoved: () => void
}

/**
 * The row goes through three stages. Without a server it offers “Connect”, which opens the form.
 * Once configured, it shows the deploy key and the test button, since the server has to know the
 * key before a test can pass. After a passed test both give way to the default tag, and the row
 * counts as active.
 */
export function SshRow({ status, repos, onRemoved, ...defaultTag }: SshRowProps) {
  // One value for both panels, so the form and the removal are never open together. The form also
  // needs `!configured`: it vanishes as soon as the status brings a server, even if `panel` still
  // says `form`.
  const [panel, setPanel] = useState<'form' | 'remove' | null>(null)
  const { configured, lastTest, publicKey, fingerprint } = status
  // A server that was never tested and one that failed its test are treated alike: both keep the
  // key and the test button in view.
  const hasPassedTest = lastTest?.ok === true
  const { pill, short, metaTone } = sshWords(status)
  const close = () => setPanel(null)

  return (
    <ProviderRow
      icon={SquareTerminal}
      name="Custom (SSH)"
      pill={configured ? pill : null}
      detail={short}
      isProblem={metaTone === 'warning'}
      active={configured && hasPassedTest}
      action={
        configured ? (
          <>
            {hasPassedTest ? <DefaultTag {...defaultTag} /> : <TestServer repos={repos} />}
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
      {configured && !hasPassedTest && <DeployKey publicKey={publicKey} fingerprint={fingerprint} />}
      {panel === 'remove' && <RemoveServer repos={repos} onClose={close} onRemoved={onRemoved} />}
    </ProviderRow>
  )
}
