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
const ASK_AGAIN_MS = 2000

interface Session {
  phase: 'loading' | AuthState['status']
  user: User | null
  /** Set while the session can't be checked: why, and when it is tried again. */
  sessionCheck: { message: string; retryAt: number } | null
  /** Why the main process has signed the user out. */
  signedOutReason: string | null
  /** Known once nobody is signed in and the server has answered. */
  installation: Installation | null
}

const LOADING: Session = {
  phase: 'loading',
  user: null,
  sessionCheck: null,
  signedOutReason: null,
  installation: null,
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
  installation: null,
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

const askInstallation = () => window.plovin!.auth.installation().catch(() => null)

const knowingInstallation = async (session: Session): Promise<Session> =>
  session.phase === 'unauthenticated' ? { ...session, installation: await askInstallation() } : session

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
  installation: Installation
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

  // The server may start after the application, or be reached only once a network is up.
  const isUnasked = session.phase === 'unauthenticated' && !session.installation
  useEffect(() => {
    if (!isUnasked) return
    const timer = setInterval(async () => {
      const installation = await askInstallation()
      if (installation) setSession(last => ({ ...last, installation }))
    }, ASK_AGAIN_MS)
    return () => clearInterval(timer)
  }, [isUnasked])

  // biome-ignore lint/correctness/useExhaustiveDependencies: the operations never change
  const auth = useMemo(
    () => ({
      ...session,
      ...operations,
      installation: session.installation ?? UNKNOWN_INSTALLATION,
      retrying,
      retrySession,
    }),
    [session, retrying],
  )
  return <AuthContext value={auth}>{children}</AuthContext>
}

export function useAuth(): Auth {
  const auth = useContext(AuthContext)
  if (!auth) throw new Error('useAuth must be used within AuthProvider')
  return auth
}
