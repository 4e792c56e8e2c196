// The same person, or another, on another computer: asks the services itself.

import type { Services } from '../../services'

/**
 * Signs in first, so a refused sign-in rejects here and no asking function is returned.
 */
export async function asElsewhere({ addresses }: Services, email = 'ines@halden.example') {
  let token = ''
  // Raised before use: the sign-in sends `elsewhere-1`, the first request after it `elsewhere-2`.
  let asked = 0
  // biome-ignore lint/suspicious/noExplicitAny: tests read whatever field they are about
  async function send(method: string, url: string, body?: object): Promise<any> {
    // Built anew for each request, because `token` is empty until the sign-in has answered.
    const headers = {
      'content-type': 'application/json',
      'idempotency-key': `elsewhere-${++asked}`,
      authorization: `Bearer ${token}`,
    }
    const answer = await fetch(url, { method, headers, body: body && JSON.stringify(body) })
    // Read before the status is checked, so that the error can quote the refusal; a body that
    // isn't JSON rejects here.
    const read = await answer.json()
    if (!answer.ok) throw new Error(`${method} ${url}: ${JSON.stringify(read)}`)
    // Unwraps `data`; an answer without it, or with null there, is returned whole.
    return read.data ?? read
  }
  const signedIn = await send(
    'POST',
    `${addresses.PLOVIN_FIREBASE_IDENTITY_URL}/accounts:signInWithPassword`,
    {
      email,
      password: 'correct horse battery',
      returnSecureToken: true,
    },
  )
  token = signedIn.idToken
  return (method: string, path: string, body?: object) =>
    send(method, `${addresses.PLOVIN_PIPELINE_API_URL}${path}`, body)
}
