// Runs where the account portal sends the browser back to: it hands what stands in the address to the application.

const sent = new URLSearchParams(location.hash.slice(1))
// First of all: the address holds the keys to the account.
history.replaceState(null, '', location.pathname)

const say = text => {
  document.querySelector('p').textContent = text
}

async function hand(answer) {
  const { ok } = await fetch('/callback', {
    method: 'POST',
    headers: { 'content-type': 'application/json' },
    body: JSON.stringify({ ...answer, state: sessionStorage.getItem('state') }),
  })
  if (!ok) throw new Error('The application didn’t take it.')
}

const error = sent.get('error')
try {
  const firebaseUser = JSON.parse(sent.get('firebaseUser') ?? 'null') ?? undefined
  await hand({ error, firebaseIdToken: sent.get('firebaseIdToken'), firebaseUser })
  say(error ? 'You can close this tab.' : 'Signed in. You can close this tab.')
} catch {
  await hand({ error: 'callback_failed' }).catch(() => {})
  say('Could not return to the app. Close this tab and try again.')
}
