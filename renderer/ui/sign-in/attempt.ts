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
  const latest = useRef(0)
  useFocusKept(waiting !== null)

  /** Null when it failed, which is said, or was given up. Whoever is signed in leaves this screen. */
  async function attempt<T extends Outcome>(
    what: NonNullable<typeof waiting>,
    request: () => Promise<T>,
    failure: string,
    opening: Notice | null = null,
  ): Promise<Extract<T, { ok: true }> | null> {
    const turn = ++latest.current
    setNotice(opening)
    setWaiting(what)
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
    /** The browser doesn't tell when its tab is closed, and would be waited for during minutes. */
    giveUp() {
      latest.current++
      setWaiting(null)
      setNotice(null)
    },
  }
}

export type Attempt = ReturnType<typeof useAttempt>

/** What both views of the sign-in screen are given. */
export interface FormProps {
  attempt: Attempt
  remember: boolean
  notices: ReactNode
  rememberBox: ReactNode
  email: string
  onEmail: (email: string) => void
}
