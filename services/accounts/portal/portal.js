// What happens on the account pages. Whoever signs in here is known to this page alone and until it is closed:
// nothing is kept in the browser.

const here = new URL(location.href)
let token = ''

const find = selector => document.querySelector(selector)

async function ask(method, path, body) {
  const response = await fetch(`/account/api${path}`, {
    method,
    headers: { 'content-type': 'application/json', ...(token && { authorization: `Bearer ${token}` }) },
    body: body && JSON.stringify(body),
  })
  const answer = await response.json().catch(() => ({}))
  if (!response.ok) throw new Error(answer.error?.message ?? 'The server didn’t answer. Try again.')
  return answer.data
}

/** Runs what a button or form is for: it waits meanwhile, and a failure is shown above it. */
function on(element, event, run) {
  element?.addEventListener(event, async happened => {
    happened.preventDefault()
    const part = element.closest('#inside') ?? element.closest('form') ?? find('main')
    const alert = part.querySelector('.alert')
    const button = element.matches('button') ? element : element.querySelector('button')
    alert.hidden = true
    button.disabled = true
    try {
      await run(Object.fromEntries(element.matches('form') ? new FormData(element) : []))
    } catch (error) {
      alert.textContent = error.name === 'NotAllowedError' ? 'The passkey wasn’t confirmed.' : error.message
      alert.hidden = false
    }
    button.disabled = false
  })
}

function show(id) {
  for (const part of document.querySelectorAll('main > form, main > section')) part.hidden = part.id !== id
  find(`#${id} input, #${id} button`)?.focus()
}

// Signing in to these pages

async function enter() {
  const person = await ask('GET', '/me')
  find('#who').textContent = person.email
  if (find('#name')) showAccount(person)
  show('inside')
}

on(find('#sign-in'), 'submit', async credentials => {
  const session = await ask('POST', '/sign-in', credentials)
  token = session.token
  if (!session.codeDue) return enter()
  await ask('POST', '/code')
  show('code')
})

/** What the code is asked for, once somebody is in. */
let afterCode = null

on(find('#code'), 'submit', async ({ code }) => {
  await ask('POST', '/code/verify', { code })
  await afterCode?.()
  afterCode = null
  await enter()
})

// The account

function showAccount(person) {
  find('#name input').value = person.displayName
  find('#passkeys')?.replaceChildren(
    ...person.passkeys.map(passkey => {
      const row = document.createElement('li')
      const text = document.createElement('span')
      const day = at => new Date(at).toLocaleDateString('en-US', { dateStyle: 'medium' })
      text.textContent = `Added ${day(passkey.createdAt)}${passkey.lastUsedAt ? `, last used ${day(passkey.lastUsedAt)}` : ''}`
      const remove = document.createElement('button')
      remove.textContent = 'Remove'
      remove.className = 'remove'
      row.append(text, remove)
      on(remove, 'click', async () => {
        await ask('DELETE', `/passkeys/${passkey.id}`)
        showAccount(await ask('GET', '/me'))
      })
      return row
    }),
  )
  find('#two-factor').hidden = !person.byMail && !person.twoFactor
  find('#switch-two-factor').textContent = person.twoFactor ? 'Turn off' : 'Turn on'
  find('#switch-two-factor').dataset.next = person.twoFactor ? '' : 'on'
}

on(find('#name'), 'submit', async name => showAccount(await ask('PATCH', '/me', name)))

on(find('#switch-two-factor'), 'click', async () => {
  if (find('#switch-two-factor').dataset.next !== 'on') {
    return showAccount(await ask('PATCH', '/me', { twoFactor: false }))
  }
  // Only once a code has arrived: else the next sign-in would be the last.
  await ask('POST', '/code')
  afterCode = () => ask('PATCH', '/me', { twoFactor: true })
  show('code')
})

// Passkeys

const toBytes = text =>
  Uint8Array.from(atob(text.replace(/-/g, '+').replace(/_/g, '/')), c => c.charCodeAt(0))
const toText = bytes =>
  btoa(Array.from(new Uint8Array(bytes), byte => String.fromCharCode(byte)).join(''))
    .replace(/\+/g, '-')
    .replace(/\//g, '_')
    .replace(/=+$/, '')

/** The form that servers read. Not every browser has it ready. */
const asText = ({ id, response }, parts) => ({
  id,
  rawId: id,
  type: 'public-key',
  clientExtensionResults: {},
  response: Object.fromEntries(parts.map(part => [part, toText(response[part])])),
})

on(find('#add-passkey'), 'click', async () => {
  const { challenge, person, passkeys } = await ask('POST', '/passkeys/challenge')
  const made = await navigator.credentials.create({
    publicKey: {
      challenge: toBytes(challenge),
      rp: { id: here.hostname, name: 'Plovin Arbenza' },
      user: { id: new TextEncoder().encode(person.id), name: person.email, displayName: person.displayName },
      pubKeyCredParams: [-7, -8, -257].map(alg => ({ type: 'public-key', alg })),
      excludeCredentials: passkeys.map(id => ({ type: 'public-key', id: toBytes(id) })),
      authenticatorSelection: { residentKey: 'required', userVerification: 'required' },
    },
  })
  showAccount(await ask('POST', '/passkeys', asText(made, ['clientDataJSON', 'attestationObject'])))
})

/** Back to the application, which waits at the address that it gave. */
function returnWith(outcome) {
  const callback = here.searchParams.get('callback')
  if (here.searchParams.get('response_mode') !== 'form_post') {
    return location.replace(`${callback}#${new URLSearchParams(outcome)}`)
  }
  // Browsers keep every address in their history, and this one would hold the tokens.
  const form = Object.assign(document.createElement('form'), {
    method: 'post',
    action: callback,
    hidden: true,
  })
  const fields = Object.entries({ ...outcome, state: here.searchParams.get('state') })
  form.append(
    ...fields.map(field =>
      Object.assign(document.createElement('input'), { name: field[0], value: field[1] }),
    ),
  )
  document.body.append(form)
  form.submit()
}

on(find('#use-passkey'), 'click', async () => {
  const { challenge } = await ask('POST', '/passkeys/question')
  let used
  try {
    used = await navigator.credentials.get({
      publicKey: { challenge: toBytes(challenge), rpId: here.hostname, userVerification: 'required' },
    })
  } catch (error) {
    return returnWith({ error: error.name === 'NotAllowedError' ? 'cancelled' : error.message })
  }
  returnWith(
    await ask(
      'POST',
      '/passkeys/sign-in',
      asText(used, ['clientDataJSON', 'authenticatorData', 'signature']),
    ),
  )
})
on(find('#cancel'), 'click', () => returnWith({ error: 'cancelled' }))

// One-time links

on(find('#choose'), 'submit', async chosen => {
  const { isNew } = await ask('POST', '/password', { ...chosen, link: here.pathname.split('/').pop() })
  find('#ended').hidden = isNew
  show('done')
})

// Connecting another program

on(find('#allow'), 'click', async () => {
  const { address } = await ask('POST', '/allow', Object.fromEntries(here.searchParams))
  location.replace(address)
})
on(find('#refuse'), 'click', async () => {
  const { address } = await ask('POST', '/refuse', Object.fromEntries(here.searchParams))
  location.replace(address)
})
