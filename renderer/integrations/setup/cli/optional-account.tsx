/** The sign-in to an account that the program works without, but can do more with. */
import { Check } from 'lucide-react'
import { Icon, Pill } from '../../../ui/kit'
import { BreakableText } from '../pieces'
import styles from './cli.module.css'
import { type NextStepProps, SignIn } from './sign-in'

export function OptionalAccount({ connected, ...step }: NextStepProps & { connected: boolean }) {
  const { account, status, tool } = step
  const { state, label, detail } = status.auth
  return (
    <div className={styles.account}>
      <h4 className={styles.accountTitle}>
        {account} account <Pill size="sm">Optional</Pill>
      </h4>
      {state === 'signed_in' ? (
        <>
          <p data-tone="success" className={styles.signedIn}>
            <Icon icon={Check} />
            Signed in to {label ?? account}
          </p>
          {detail && <BreakableText text={detail} />}
        </>
      ) : (
        <>
          {detail && <p className={styles.caption}>{detail}</p>}
          {/* The test tells the workspace about the account. */}
          <SignIn {...step} optional onSignedIn={connected ? tool.test : undefined} />
        </>
      )}
    </div>
  )
}
