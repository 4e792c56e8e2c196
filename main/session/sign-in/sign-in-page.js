// Runs on the page that signs in with an outside account: it opens the provider's own window and hands what comes of
// it to the application, which waits behind this page.

const { settings, kind, providerId, library, opening, usualWays, state } = JSON.parse(
  document.querySelector('#data').textContent,
)
const card = document.querySelector('main')
const button = card.querySelector('button')
const label = button.querySelector('span')
const problem = card.querySelector('[role=alert]')

/**
 * Each entry takes the loaded auth library and builds the provider for one `kind`. A new kind
 * needs an entry here as well as its texts in the page.
 */
const PROVIDERS = {
  google({ GoogleAuthProvider }) {
    const provider = new GoogleAuthProvider()
    provider.addScope('email')
    provider.addScope('profile')
    return provider
  },
  microsoft({ OAuthProvider }) {
    const provider = new OAuthProvider('microsoft.com')
    provider.setCustomParameters({ prompt: 'select_account' })
    return provider
  },
  // "saml.acme" gets the SAML provider; any other id, such as "oidc.acme", gets the OAuth one.
  sso: ({ OAuthProvider, SAMLAuthProvider }) =>
    providerId.startsWith('saml.') ? new SAMLAuthProvider(providerId) : new OAuthProvider(providerId),
}

const CANCELLED = 'Sign-in was cancelled.'
const NOT_AVAILABLE = 'This sign-in method isn’t available right now. Try another one or contact support.'
/**
 * Keyed by the `code` of the library's errors. The click handler looks them up here.
 */
const PROBLEMS = {
  'auth/popup-closed-by-user': CANCELLED,
  'auth/cancelled-popup-request': CANCELLED,
  'auth/popup-blocked': 'Your browser blocked the sign-in window. Allow pop-ups for this page and try again.',
  'auth/account-exists-with-different-credential': `This email already has a Plovin account with another sign-in method. Sign in with the method you already use (${usualWays}).`,
  'auth/operation-not-allowed': NOT_AVAILABLE,
  'auth/admin-restricted-operation': NOT_AVAILABLE,
  'auth/unauthorized-domain': NOT_AVAILABLE,
}

// Loaded before the click: browsers open the provider's window only right after it.
const loading = load()
/**
 * This never rejects: it turns the outcome of loading into true or false, so the click handler can
 * ask about it without a try.
 */
const isLoaded = loading.then(
  () => true,
  () => false,
)

async function load() {
  const [{ initializeApp }, sdk] = await Promise.all([
    import(`${library}/firebase-app.js`),
    import(`${library}/firebase-auth.js`),
  ])
  const auth = sdk.getAuth(initializeApp(settings))
  // The library's own session is to last no longer than the tab, as the application keeps the
  // tokens itself. If the browser refuses that, the sign-in goes on regardless.
  await sdk.setPersistence(auth, sdk.browserSessionPersistence).catch(() => {})
  // Answers a function instead of opening the window, so that the click has nothing left to load.
  return () => sdk.signInWithPopup(auth, PROVIDERS[kind](sdk))
}

/**
 * The button says "Finishing…" once the provider is done, while the application still has to
 * accept the tokens. Its local server compares `state` and answers with a bad status when that or
 * a token is wrong, and then this throws.
 */
async function signIn() {
  const openProvider = await loading
  const { user } = await openProvider()
  const tokens = { idToken: await user.getIdToken(), refreshToken: user.refreshToken }
  label.textContent = 'Finishing…'
  const answer = await fetch('/callback', {
    method: 'POST',
    headers: { 'content-type': 'application/json' },
    body: JSON.stringify({ ...tokens, state }),
  })
  if (!answer.ok) throw new Error('The application didn’t take it.')
}

button.addEventListener('click', async () => {
  // A browser doesn't ask again for a script that it once failed to get.
  if (problem.textContent && !(await isLoaded)) return location.reload()
  // Disabled for the whole attempt, so a second click can't open a second window. Success replaces
  // the card together with the button; only a failure enables it again.
  button.disabled = true
  label.textContent = opening
  problem.textContent = ''
  try {
    await signIn()
    card.innerHTML =
      '<h1>All set</h1><p>Sign-in complete. You can close this tab and return to Plovin Arbenza.</p>'
  } catch ({ code }) {
    // A known code gives its sentence and an unknown one is shown as it is. Errors without a code,
    // such as a failed request to the application, get the general sentence.
    problem.textContent = PROBLEMS[code] ?? code ?? 'Could not sign in. Please try again.'
    label.textContent = 'Try again'
    button.disabled = false
  }
})
