// Scripts that the browser's server runs. Each is the source text of a function that gets Playwright's `page`, so it can use
// nothing from this file but what is put into the text.

const type = (name: string) => `[type="${name}" i]`
/** Selectors for inputs that are named after a username, as with `id="user_email"`. */
const usernameSelectors = (attribute: string) =>
  ['email', 'user', 'login'].map(word => `[${attribute}*="${word}" i]`)
/** Inputs that never take a username, whatever they are called. */
const OTHER_INPUTS = ['password', 'hidden', 'checkbox', 'radio', 'submit'].map(type).join(', ')

const USERNAME_INPUTS = `input:is(${[
  type('email'),
  '[autocomplete~="username" i]',
  '[autocomplete~="email" i]',
  `:is(${[...usernameSelectors('name'), ...usernameSelectors('id')].join(', ')}):not(${OTHER_INPUTS})`,
].join(', ')})`
const PASSWORD_INPUTS = `input${type('password')}`

/** Selects the first field that can be typed into. */
export const USERNAME_FIELD = `${USERNAME_INPUTS}:visible:enabled >> nth=0`
export const PASSWORD_FIELD = `${PASSWORD_INPUTS}:visible:enabled >> nth=0`

/** While a form is being sent, its fields are disabled. */
const BUSY_FIELDS = `:is(${USERNAME_INPUTS}, ${PASSWORD_INPUTS}):visible:disabled`

const TWO_FACTOR_FIELD =
  'input:is([autocomplete="one-time-code" i], [id*="two-factor" i], [id*="otp" i], [name*="otp" i], [name*="totp" i]):visible'

/** Errors and notices. Elements that announce each new page to screen readers have the same role, and are left out. */
const ALERT = '[role="alert"]:not([id*="announcer" i]):visible'

const SUBMIT_NAMES =
  'entrar|sign in|log in|login|continuar|continue|next|próximo|avançar|acessar|enviar|submit'
const CONSENT_NAMES = 'permitir|allow|autorizar|authorize|aceitar|accept|aprovar|approve|concordar|agree'

/** A text as it has to stand in a script. */
const literal = JSON.stringify
const button = (names: string) => `getByRole('button', { name: /^\\s*(?:${names})\\s*$/i })`

/** Answers what the page asks for, as the JSON of a `Probe`. */
export const PROBE = `async page => {
  const count = async selector => page.locator(selector).count().catch(() => 0)
  const [, host = '', path = ''] = /^\\w+:\\/\\/([^/?#]*)([^?#]*)/.exec(page.url()) ?? []
  const [alert = ''] = await page.locator(${literal(ALERT)}).allInnerTexts().catch(() => [])
  return JSON.stringify({
    host,
    path,
    user: (await count(${literal(USERNAME_FIELD)})) > 0,
    password: (await count(${literal(PASSWORD_FIELD)})) > 0,
    twoFactor: (await count(${literal(TWO_FACTOR_FIELD)})) > 0,
    busy: (await count(${literal(BUSY_FIELDS)})) > 0,
    consent: (await page.${button(CONSENT_NAMES)}.count().catch(() => 0)) > 0,
    alert: alert.trim().slice(0, 200) || null,
  })
}`

/**
 * Sends the form, and waits until something has changed: another page, another field on the same page, or a message that tells
 * why not.
 */
export const SUBMIT = `async page => {
  const count = selector => page.locator(selector).count()
  const pageState = async () => {
    const fields = [await count(${literal(`${USERNAME_INPUTS}:visible`)}), await count(${literal(`${PASSWORD_INPUTS}:visible`)})]
    return [page.url(), await page.evaluate(() => performance.timeOrigin), ...fields].join()
  }
  const alertText = async () => (await page.locator(${literal(ALERT)}).allInnerTexts().catch(() => [])).join('').trim()
  const stateBefore = await pageState()
  const alertBefore = await alertText()
  const submit = page.${button(SUBMIT_NAMES)}.first()
  if (await submit.count()) await submit.click({ timeout: 15000 })
  else await page.keyboard.press('Enter')
  await page.waitForTimeout(300)
  for (const start = Date.now(); Date.now() < start + 30000; await page.waitForTimeout(100)) {
    if ((await pageState().catch(() => '')) !== stateBefore) break
    // A message that was there before may be about something else.
    const alert = await alertText()
    if (alert && (alert !== alertBefore || Date.now() > start + 5000)) break
  }
  await page.waitForLoadState('load').catch(() => {})
  await page.waitForTimeout(700)
  return 'submitted'
}`

/** Clicks the button that allows the product to use the account. */
export const CONSENT = `async page => {
  await page.${button(CONSENT_NAMES)}.first().click({ timeout: 15000 })
  await page.waitForLoadState('networkidle', { timeout: 15000 }).catch(() => {})
  await page.waitForTimeout(800)
  return 'allowed'
}`

/** Waits until the page has finished loading. */
export const SETTLE = `async page => {
  await page.waitForLoadState('networkidle', { timeout: 10000 }).catch(() => {})
  await page.waitForTimeout(1500)
  return 'waited'
}`

/** Answers the HTTP status of the page. If the browser doesn't remember it, the address is requested once more. */
export const statusOf = (address: string): string => `async page => {
  const readStatus = () => performance.getEntriesByType('navigation')[0]?.responseStatus
  return String((await page.evaluate(readStatus)) || (await page.request.get(${literal(address)})).status())
}`

/** Answers how many elements have a text that matches the pattern, also when it is spread over elements within them. */
export const countOf = (pattern: string): string =>
  `async page => page.getByText(new RegExp(${literal(pattern)}, 'iu')).filter({ visible: true }).count()`

/**
 * Defines `go`, which opens an address. After an address that couldn't be opened, the browser is still busy with its error
 * page, which interrupts the next navigation: then `go` tries again.
 */
const GO = `const go = async (address, tries = 20) => {
    try {
      await page.goto(address)
    } catch (error) {
      if (!tries || !/interrupted by another navigation/.test(error.message)) throw error
      await page.waitForTimeout(100)
      await go(address, tries - 1)
    }
  }`

/** Closes all tabs but one, and empties that. */
export const BLANK = `async page => {
  ${GO}
  for (const other of page.context().pages()) if (other !== page) await other.close()
  await go('about:blank')
}`

/** Reads the local storage and the tab's session storage, if the page belongs to the product. */
const STORED = `own => (location.origin === own ? { site: { ...localStorage }, tab: { ...sessionStorage } } : null)`

/** Keeps the signed-in session (cookies and storage) in the memory of the browser's server, for `switchTo`. */
export const keepSession = (origin: string): string => `async page => {
  const context = page.context()
  const state = await context.storageState({ indexedDB: true }).catch(() => context.storageState())
  const { tab } = (await page.evaluate(${STORED}, ${literal(origin)})) ?? { tab: {} }
  context.plovinSession = { state, tab, isUser: true }
  return 'kept'
}`

/**
 * Switches between the signed-in user's session and a visitor's, which is empty. Cookies and storage that the product has
 * renewed since the sign-in are kept as they are now. If a scenario has signed out, what it has removed comes back.
 * When the browser has exactly that session already, no page is opened, and the answer is "as before".
 */
export const switchTo = (who: 'user' | 'visitor', origin: string): string => `async page => {
  ${GO}
  const context = page.context()
  const session = (context.plovinSession ??= { state: null, tab: {}, isUser: true })
  const { state } = session
  const isUser = ${who === 'user'}
  if (isUser && !state) throw new Error('nobody is signed in')
  const cookies = await context.cookies()
  const stored = await page.evaluate(${STORED}, ${literal(origin)})

  let isAsBefore = stored !== null && session.isUser === isUser
  if (!session.isUser) isAsBefore &&= !cookies.length && !Object.keys({ ...stored?.site, ...stored?.tab }).length
  else if (state) {
    const renewed = (kept, found, key) => {
      const gone = kept.filter(each => !found.some(one => key(one) === key(each)))
      if (gone.length) isAsBefore = false
      return [...gone, ...found]
    }
    state.cookies = renewed(state.cookies, cookies, each => [each.name, each.domain, each.path].join())
    if (stored) {
      const site = Object.entries(stored.site).map(([name, value]) => ({ name, value }))
      const keptOrigin = state.origins.find(each => each.origin === ${literal(origin)})
      if (keptOrigin) keptOrigin.localStorage = renewed(keptOrigin.localStorage, site, each => each.name)
      else state.origins.push({ origin: ${literal(origin)}, localStorage: site })
      session.tab = { ...session.tab, ...stored.tab }
    }
  }
  if (isAsBefore) return 'as before'

  for (const other of context.pages()) if (other !== page) await other.close()
  // Scripts of the product could change the storage again, so empty pages are served meanwhile.
  const nothing = route => route.fulfill({ contentType: 'text/html', body: '' })
  await page.route('**/*', nothing)
  await go(${literal(origin)})
  await page.unroute('**/*', nothing)
  const replace = items => {
    sessionStorage.clear()
    Object.assign(sessionStorage, items)
  }
  await page.evaluate(replace, isUser ? session.tab : {})
  await context.setStorageState(isUser ? state : { cookies: [], origins: [] })
  session.isUser = isUser
  return isUser ? 'signed in' : 'signed out'
}`
