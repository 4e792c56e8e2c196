/** One try to sign in at a time: what it waits for, and what there is to say about it. */
import { type ReactNode, useRef, useState } from 'react'
import type { SignInWay } from '../../../common/installation'
import type { AuthError } from '../../../main/session/session-types'
import { useAuth } from '../session'
import { useFocusKept } from './focus'

const BROWSER_INFO: Record<SignInWay, string> = {
  passkey: 'We opened your browser so you can confirm your passkey…',
  google: 'We opened your browser so you can continue with Google…',
  microsoft: 'We opened your browser so you can continue with Microsoft…',
  sso: 'We opened your browser so you can continue with your company login…',
}

const BROWSER_FAILED: Record<SignInWay, string> = {
  passkey: 'We couldn’t sign you in with a passkey.',
  google: 'We couldn’t sign you in with Google.',
  microsoft: 'We couldn’t sign you in with Microsoft.',
  sso: 'We couldn’t sign you in with SSO.',
}

export interface Notice {
  tone: 'danger' | 'info'
  text: string
}

export const problem = (text: string): Notice => ({ tone: 'danger', text })
export const info = (text: string): Notice => ({ tone: 'info', text })

type Outcome = { ok: true } | { ok: false; error: AuthError }

export function useAttempt() {
  const { signedOutReason } = useAuth()
  const [notice, setNotice] = useState(signedOutReason ? problem(signedOutReason) : null)
  const [waiting, setWaiting] = useState<SignInWay | 'password' | 'company' | null>(null)
  /** Counts the tries. The answer to an earlier one, which was given up, says nothing any more. */
  const latest = useRef(0)
  useFocusKept(waiting !== null)

  /**
   * Makes a try and says what came of it. Answers null when it has failed or was given up. After a successful one the screen keeps
   * waiting: the next screen takes its place.
   */
  async function attempt<T extends Outcome>(
    way: NonNullable<typeof waiting>,
    request: () => Promise<T>,
    failure: string,
    noticeMeanwhile: Notice | null = null,
  ): Promise<Extract<T, { ok: true }> | null> {
    const turn = ++latest.current
    setNotice(noticeMeanwhile)
    setWaiting(way)
    const outcome = await request()
    if (turn !== latest.current) return null
    if (outcome.ok) return outcome as Extract<T, { ok: true }>
    setWaiting(null)
    setNotice(problem(outcome.error.message || failure))
    return null
  }

  return {
    notice,
    setNotice,
    waiting,
    attempt,
    inBrowser: (method: SignInWay, request: () => Promise<Outcome>) =>
      attempt(method, request, BROWSER_FAILED[method], info(BROWSER_INFO[method])),
    /** For a user who has closed the browser's tab: the browser doesn't tell, and would be waited for during minutes. */
    giveUp() {
      latest.current++
      setWaiting(null)
      setNotice(null)
    },
  }
}

export type Attempt = ReturnType<typeof useAttempt>

/** The props that both forms of the sign-in screen share: the one with a password, and the one for company logins. */
export interface FormProps {
  attempt: Attempt
  remember: boolean
  notices: ReactNode
  rememberBox: ReactNode
  email: string
  onEmail: (email: string) => void
}
