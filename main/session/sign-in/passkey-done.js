// Runs on the page that the account portal sends the browser back to, with the outcome of the sign-in in its address. It
// hands the outcome to the application.

const outcome = new URLSearchParams(location.hash.slice(1))
// Before anything else, since the address has the keys to the account in it.
history.replaceState(null, '', location.pathname)

const showMessage = text => {
  document.querySelector('p').textContent = text
}

async function sendToApplication(answer) {
  const { ok } = await fetch('/callback', {
    method: 'POST',
    headers: { 'content-type': 'application/json' },
    body: JSON.stringify({ ...answer, state: sessionStorage.getItem('state') }),
  })
  if (!ok) throw new Error('The application didn’t take it.')
}

const error = outcome.get('error')
try {
  const firebaseUser = JSON.parse(outcome.get('firebaseUser') ?? 'null') ?? undefined
  await sendToApplication({ error, firebaseIdToken: outcome.get('firebaseIdToken'), firebaseUser })
  showMessage(error ? 'You can close this tab.' : 'Signed in. You can close this tab.')
} catch {
  await sendToApplication({ error: 'callback_failed' }).catch(() => {})
  showMessage('Could not return to the app. Close this tab and try again.')
}
