// What happens on the account pages. Each page uses the parts of this that it has elements for. A sign-in here lasts
// until the page is closed: nothing is kept in the browser.

const pageAddress = new URL(location.href)
/** Proves who is signed in on this page; empty before they are. */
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

/**
 * Runs `action` when a button is clicked or a form is sent; it gets the form's fields. Until it ends, nobody can do
 * so again. A failure is shown above. Does nothing on pages without the element.
 */
function on(element, eventName, action) {
  element?.addEventListener(eventName, async event => {
    event.preventDefault()
    const part = element.closest('#inside') ?? element.closest('form') ?? find('main')
    const alert = part.querySelector('.alert')
    const button = element.matches('button') ? element : element.querySelector('button')
    alert.hidden = true
    button.disabled = true
    try {
      await action(element.matches('form') ? Object.fromEntries(new FormData(element)) : {})
    } catch (error) {
      alert.textContent = error.name === 'NotAllowedError' ? 'The passkey wasn’t confirmed.' : error.message
      alert.hidden = false
    }
    button.disabled = false
  })
}

/** Shows this part of the page, and hides the others. */
function show(id) {
  for (const part of document.querySelectorAll('main > form, main > section')) part.hidden = part.id !== id
  find(`#${id} input, #${id} button`)?.focus()
}

// Signing in to these pages

/** Shows what the page is for, now that somebody is signed in. */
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

/** What is to be done once the code is right. Null: it was only asked for to sign in. */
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
  find('#passkeys')?.replaceChildren(...person.passkeys.map(passkeyRow))
  find('#two-factor').hidden = !person.byMail && !person.twoFactor
  find('#switch-two-factor').textContent = person.twoFactor ? 'Turn off' : 'Turn on'
  find('#switch-two-factor').dataset.next = person.twoFactor ? '' : 'on'
}

function passkeyRow(passkey) {
  const day = time => new Date(time).toLocaleDateString('en-US', { dateStyle: 'medium' })
  const text = document.createElement('span')
  text.textContent = `Added ${day(passkey.createdAt)}`
  if (passkey.lastUsedAt) text.textContent += `, last used ${day(passkey.lastUsedAt)}`

  const removeButton = document.createElement('button')
  removeButton.textContent = 'Remove'
  removeButton.className = 'remove'

  const row = document.createElement('li')
  row.append(text, removeButton)
  on(removeButton, 'click', async () => {
    await ask('DELETE', `/passkeys/${passkey.id}`)
    showAccount(await ask('GET', '/me'))
  })
  return row
}

on(find('#name'), 'submit', async name => showAccount(await ask('PATCH', '/me', name)))

on(find('#switch-two-factor'), 'click', async () => {
  if (find('#switch-two-factor').dataset.next !== 'on') {
    return showAccount(await ask('PATCH', '/me', { twoFactor: false }))
  }
  // Codes are only turned on once one has arrived. Otherwise nobody could sign in again.
  await ask('POST', '/code')
  afterCode = () => ask('PATCH', '/me', { twoFactor: true })
  show('code')
})

// Passkeys

// Passkeys are made of bytes, which the server sends and reads in base64url.

const toBytes = text =>
  Uint8Array.from(atob(text.replace(/-/g, '+').replace(/_/g, '/')), char => char.charCodeAt(0))
const toText = bytes =>
  btoa(Array.from(new Uint8Array(bytes), byte => String.fromCharCode(byte)).join(''))
    .replace(/\+/g, '-')
    .replace(/\//g, '_')
    .replace(/=+$/, '')

/** A passkey's answer as JSON, with these parts of its response. Some browsers lack `toJSON`, which would do it. */
const asJson = ({ id, response }, parts) => ({
  id,
  rawId: id,
  type: 'public-key',
  clientExtensionResults: {},
  response: Object.fromEntries(parts.map(part => [part, toText(response[part])])),
})

on(find('#add-passkey'), 'click', async () => {
  const { challenge, person, passkeys } = await ask('POST', '/passkeys/challenge')
  const passkey = await navigator.credentials.create({
    publicKey: {
      challenge: toBytes(challenge),
      rp: { id: pageAddress.hostname, name: 'Plovin Arbenza' },
      user: { id: new TextEncoder().encode(person.id), name: person.email, displayName: person.displayName },
      pubKeyCredParams: [-7, -8, -257].map(alg => ({ type: 'public-key', alg })),
      excludeCredentials: passkeys.map(id => ({ type: 'public-key', id: toBytes(id) })),
      authenticatorSelection: { residentKey: 'required', userVerification: 'required' },
    },
  })
  showAccount(await ask('POST', '/passkeys', asJson(passkey, ['clientDataJSON', 'attestationObject'])))
})

/** Leads back to the application, which waits for the outcome at the address that it gave. */
function returnWith(outcome) {
  const callback = pageAddress.searchParams.get('callback')
  if (pageAddress.searchParams.get('response_mode') !== 'form_post') {
    return location.replace(`${callback}#${new URLSearchParams(outcome)}`)
  }
  // A form keeps the tokens out of the address, which browsers write into their history.
  const form = Object.assign(document.createElement('form'), {
    method: 'post',
    action: callback,
    hidden: true,
  })
  const fields = Object.entries({ ...outcome, state: pageAddress.searchParams.get('state') })
  form.append(
    ...fields.map(([name, value]) => Object.assign(document.createElement('input'), { name, value })),
  )
  document.body.append(form)
  form.submit()
}

on(find('#use-passkey'), 'click', async () => {
  const { challenge } = await ask('POST', '/passkeys/question')
  let passkey
  try {
    passkey = await navigator.credentials.get({
      publicKey: { challenge: toBytes(challenge), rpId: pageAddress.hostname, userVerification: 'required' },
    })
  } catch (error) {
    return returnWith({ error: error.name === 'NotAllowedError' ? 'cancelled' : error.message })
  }
  const answer = asJson(passkey, ['clientDataJSON', 'authenticatorData', 'signature'])
  returnWith(await ask('POST', '/passkeys/sign-in', answer))
})
on(find('#cancel'), 'click', () => returnWith({ error: 'cancelled' }))

// One-time links

on(find('#choose'), 'submit', async chosen => {
  const { isNew } = await ask('POST', '/password', { ...chosen, link: pageAddress.pathname.split('/').pop() })
  find('#ended').hidden = isNew
  show('done')
})

// Connecting another program

on(find('#allow'), 'click', async () => {
  const { address } = await ask('POST', '/allow', Object.fromEntries(pageAddress.searchParams))
  location.replace(address)
})
on(find('#refuse'), 'click', async () => {
  const { address } = await ask('POST', '/refuse', Object.fromEntries(pageAddress.searchParams))
  location.replace(address)
})
