/** Somebody is signed in, but the services can't confirm it right now. It is tried again without their doing. */
import { Clock, RefreshCw } from 'lucide-react'
import { Button, InlineAlert } from '../kit'
import { useAuth } from '../session'
import { AuthLayout } from './auth-layout'
import styles from './form.module.css'
import { Heading } from './heading'
import { formatWait, useSecondsUntil } from './wait'

/**
 * With 125 seconds left it says "Trying again in 2 min 5 s". At 0 the time has come but `retrying`
 * may not be set yet, so the text mustn't count any further.
 */
const retryText = (seconds: number) =>
  seconds > 0 ? `Trying again in ${formatWait(seconds)}` : 'Trying again…'

/**
 * Only shows the state and offers to hurry: the retry by itself isn't started here. While a check
 * runs, both buttons are held back, so that neither a second check nor a sign-out can cross it.
 */
export function SessionUnavailableScreen() {
  const { sessionCheck, retrying, retrySession, logout } = useAuth()
  // A hook can't be skipped, so 0 stands in when there is no check. The seconds aren't shown then,
  // because the alert is left out too.
  const seconds = useSecondsUntil(sessionCheck?.retryAt ?? 0)
  return (
    <AuthLayout>
      <Heading title="We couldn't check your session">
        You're still signed in. Plovin will try again on its own, so there's no need to sign in again.
      </Heading>
      <div className={styles.form}>
        {sessionCheck && (
          <InlineAlert tone="warning" icon={Clock} title={sessionCheck.message}>
            {/* Its seconds aren't read out one by one. */}
            <span aria-live="off">{retrying ? 'Checking…' : retryText(seconds)}</span>
          </InlineAlert>
        )}
        <div className={styles.buttons}>
          <Button variant="primary" icon={RefreshCw} loading={retrying} onClick={retrySession}>
            {retrying ? 'Checking…' : 'Try now'}
          </Button>
          <Button disabled={retrying} onClick={logout}>
            Sign out
          </Button>
        </div>
      </div>
    </AuthLayout>
  )
}
