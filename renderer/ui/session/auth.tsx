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

/** When an unconfirmed session is checked again, unless the main process says when. */
const RETRY_MS = 30_000
/** How often the server is asked about itself until it answers. */
const INSTALLATION_RETRY_MS = 2000

interface Session {
  phase: 'loading' | AuthState['status']
  user: User | null
  /** Set while the session can't be checked: why, and when it is tried again. */
  sessionCheck: { message: string; retryAt: number } | null
  /** Why the user was signed out without asking for it. Null when nobody was. */
  signedOutReason: string | null
  /** What the server says of itself: whether it has accounts, and how one signs in. It is asked only while nobody is signed in. */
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

/** The main process didn't answer. The message is empty, since each screen says in its own words what has failed. */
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

const withInstallation = async (session: Session): Promise<Session> =>
  session.phase === 'unauthenticated' ? { ...session, installation: await askInstallation() } : session

/** Every way to change who is signed in. `show` is given the session as it is then. */
function createOperations(show: (session: Session) => void) {
  async function signIn(request: (auth: AuthBridge) => Promise<SignInResult>): Promise<SignInResult> {
    const result = await ask(request)
    if (result.ok) show(sessionOf(result.state))
    return result
  }

  /** Afterwards nobody is signed in here, even if the main process couldn't tell the services. */
  async function signOut(signedOutReason: string | null) {
    // This may take seconds while the services don't answer.
    show(LOADING)
    await ask(auth => auth.logout())
    // Without a user: what was kept of earlier answers isn’t shown to whoever is next.
    setApiCacheScope()
    show(await withInstallation({ ...SIGNED_OUT, signedOutReason }))
  }

  return {
    async checkSession() {
      try {
        await restoreTexts()
        const state = await window.plovin!.auth.bootstrap()
        show(await withInstallation(sessionOf(state)))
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
    logout: () => signOut(null),
    /** For a session that the services no longer know. The sign-in screen shows the reason. */
    sessionEnded: signOut,
  }
}

interface Auth extends Session, Omit<ReturnType<typeof createOperations>, 'checkSession'> {
  /** While the server hasn't answered, a placeholder that promises nothing. */
  installation: Installation
  /** The session is being checked again. */
  retrying: boolean
  retrySession: () => Promise<void>
}

const AuthContext = createContext<Auth | null>(null)

export function AuthProvider({ children }: { children: ReactNode }) {
  const [session, setSession] = useState(LOADING)
  const [retrying, setRetrying] = useState(false)
  const [{ checkSession, ...operations }] = useState(() => createOperations(setSession))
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
  const lacksInstallation = session.phase === 'unauthenticated' && !session.installation
  useEffect(() => {
    if (!lacksInstallation) return
    const timer = setInterval(async () => {
      const installation = await askInstallation()
      if (installation) setSession(last => ({ ...last, installation }))
    }, INSTALLATION_RETRY_MS)
    return () => clearInterval(timer)
  }, [lacksInstallation])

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
