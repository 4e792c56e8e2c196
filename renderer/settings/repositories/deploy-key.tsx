/** Shows the public key that the user adds to their git server. */
import { Check, Copy } from 'lucide-react'
import { useRef } from 'react'
import { useCopied } from '../../ui/data'
import { Button } from '../../ui/kit'
import styles from './repositories.module.css'

interface DeployKeyProps {
  /**
   * Null if the key can't be read. The panel then says what to do instead of showing a key, and
   * the copy button does nothing.
   */
  publicKey: string | null
  fingerprint: string | null
}

export function DeployKey({ publicKey, fingerprint }: DeployKeyProps) {
  // Points at the shown key, so that its text can be selected. The element is only drawn while
  // there is a key.
  const keyText = useRef<HTMLElement>(null)
  const { copied, copy } = useCopied()
  async function copyKey() {
    if (!publicKey) return
    // The clipboard can refuse the text. `copy` tells so by its result, and the key is then
    // selected on the page instead; after a success the button says "Copied".
    const isCopied = await copy(publicKey)
    // Then the user can copy it from the keyboard.
    if (!isCopied) getSelection()?.selectAllChildren(keyText.current!)
  }
  return (
    <div className={styles.panel}>
      <div className={styles.keyHead}>
        <h3 className={styles.keyTitle}>Deploy key</h3>
        <Button size="sm" icon={copied ? Check : Copy} onClick={copyKey}>
          {copied ? 'Copied' : 'Copy'}
        </Button>
      </div>
      {publicKey ? (
        <code ref={keyText} className={styles.key}>
          {publicKey}
        </code>
      ) : (
        <p>The key file is missing. Remove the server and set it up again.</p>
      )}
      <p className={styles.note}>
        Add it as a deploy key with write access on each repository, or to the git user’s authorized_keys on
        the server. {fingerprint && <code>{fingerprint}</code>}
      </p>
    </div>
  )
}
