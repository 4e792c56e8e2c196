/**
 * Who is signed in, as the main process last said, and every way to change it. The main process decides; here its
 * answers become the phase that the gates branch on.
 */
import { createContext, type ReactNode, useContext, useEffect, useMemo, useState } from 'react'
import { type Installation, UNKNOWN_INSTALLATION } from '../../../common/installation'
import type {
  AuthError,
  AuthNotice,
  AuthState,
  SignInResult,
  SsoDiscovery,
  User,
} from '../../../main/session/session-types'
import { setApiCacheScope } from '../data'
import { restoreTexts } from '../data/kept-texts'

const RETRY_MS = 30_000

interface Session {
  phase: 'loading' | AuthState['status']
  user: User | null
  /** Set while the session can't be checked: why, and when it is tried again. */
  sessionCheck: { message: string; retryAt: number } | null
  /** Why the main process has signed the user out. */
  signedOutReason: string | null
  /** Known once nobody is signed in. */
  installation: Installation
}

const LOADING: Session = {
  phase: 'loading',
  user: null,
  sessionCheck: null,
  signedOutReason: null,
  installation: UNKNOWN_INSTALLATION,
}
const SIGNED_OUT: Session = { ...LOADING, phase: 'unauthenticated' }

const sessionOf = ({ status, user, error, retryAfterMs = RETRY_MS }: AuthState): Session => ({
  phase: status,
  user,
  sessionCheck:
    status === 'unavailable'
      ? { message: error?.message ?? 'We couldn’t check your session.', retryAt: Date.now() + retryAfterMs }
      : null,
  signedOutReason: (status === 'unauthenticated' && error?.message) || null,
  installation: UNKNOWN_INSTALLATION,
})

type AuthBridge = NonNullable<Window['plovin']>['auth']

/** The screens have words of their own for a call that got no answer. */
const NO_ANSWER: { ok: false; error: AuthError } = {
  ok: false,
  error: { code: 'internal_error', message: '' },
}

async function ask<T>(request: (auth: AuthBridge) => Promise<T>): Promise<T | typeof NO_ANSWER> {
  try {
    return await request(window.plovin!.auth)
  } catch {
    return NO_ANSWER
  }
}

async function knowingInstallation(session: Session): Promise<Session> {
  if (session.phase !== 'unauthenticated') return session
  const installation = await window.plovin!.auth.installation().catch(() => UNKNOWN_INSTALLATION)
  return { ...session, installation }
}

function operationsOn(show: (session: Session) => void) {
  async function signIn(request: (auth: AuthBridge) => Promise<SignInResult>): Promise<SignInResult> {
    const result = await ask(request)
    if (result.ok) show(sessionOf(result.state))
    return result
  }
  /** Whether or not the main process can tell the service, nobody is signed in here afterwards. */
  async function leave(signedOutReason: string | null) {
    // Signing out may take seconds while the service doesn't answer.
    show(LOADING)
    await ask(auth => auth.logout())
    setApiCacheScope()
    show(await knowingInstallation({ ...SIGNED_OUT, signedOutReason }))
  }
  return {
    async checkSession() {
      try {
        await restoreTexts()
        show(await knowingInstallation(sessionOf(await window.plovin!.auth.bootstrap())))
      } catch {
        show(SIGNED_OUT)
      }
    },
    signInWithPassword: (email: string, password: string, remember: boolean) =>
      signIn(auth => auth.signInWithPassword({ email, password, remember })),
    signInWithGoogle: (remember: boolean) => signIn(auth => auth.signInWithGoogle({ remember })),
    signInWithPasskey: (remember: boolean) => signIn(auth => auth.signInWithPasskey({ remember })),
    signInWithMicrosoft: (remember: boolean) => signIn(auth => auth.signInWithMicrosoft({ remember })),
    signInWithSso: (providerId: string, remember: boolean) =>
      signIn(auth => auth.signInWithSso({ providerId, remember })),
    twoFactorVerify: (code: string) => signIn(auth => auth.twoFactorVerify(code)),
    discoverSso: (email: string): Promise<SsoDiscovery> => ask(auth => auth.discoverSso(email)),
    sendPasswordReset: (email: string): Promise<AuthNotice> => ask(auth => auth.sendPasswordReset(email)),
    twoFactorChallenge: (): Promise<AuthNotice> => ask(auth => auth.twoFactorChallenge()),
    twoFactorResend: (): Promise<AuthNotice> => ask(auth => auth.twoFactorResend()),
    logout: () => leave(null),
    /** For a session that the services no longer know. */
    sessionEnded: leave,
  }
}

interface Auth extends Session, Omit<ReturnType<typeof operationsOn>, 'checkSession'> {
  retrying: boolean
  retrySession: () => Promise<void>
}

const AuthContext = createContext<Auth | null>(null)

export function AuthProvider({ children }: { children: ReactNode }) {
  const [session, setSession] = useState(LOADING)
  const [retrying, setRetrying] = useState(false)
  const [{ checkSession, ...operations }] = useState(() => operationsOn(setSession))
  const [retrySession] = useState(() => async () => {
    setRetrying(true)
    await checkSession()
    setRetrying(false)
  })

  useEffect(() => {
    void checkSession()
  }, [checkSession])

  const { sessionCheck } = session
  useEffect(() => {
    if (!sessionCheck) return
    const timer = setTimeout(retrySession, Math.max(0, sessionCheck.retryAt - Date.now()))
    return () => clearTimeout(timer)
  }, [sessionCheck, retrySession])

  // biome-ignore lint/correctness/useExhaustiveDependencies: the operations never change
  const auth = useMemo(() => ({ ...session, ...operations, retrying, retrySession }), [session, retrying])
  return <AuthContext value={auth}>{children}</AuthContext>
}

export function useAuth(): Auth {
  const auth = useContext(AuthContext)
  if (!auth) throw new Error('useAuth must be used within AuthProvider')
  return auth
}
