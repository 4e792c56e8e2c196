// A person on another computer: what their application would ask the services there, a test asks itself.

import type { Services } from '../../services'
import { PASSWORD } from './application'

/** Gives a function that sends requests in the person's name, and answers their `data`. */
export async function signInElsewhere({ addresses }: Services, email = 'ines@halden.example') {
  let token = ''
  let requests = 0
  // biome-ignore lint/suspicious/noExplicitAny: tests read whatever field they are about
  async function send(method: string, url: string, body?: object): Promise<any> {
    const headers = {
      'content-type': 'application/json',
      'idempotency-key': `elsewhere-${++requests}`,
      authorization: `Bearer ${token}`,
    }

    const answer = await fetch(url, { method, headers, body: body && JSON.stringify(body) })
    const content = await answer.json()
    if (!answer.ok) throw new Error(`${method} ${url}: ${JSON.stringify(content)}`)
    return content.data ?? content
  }

  const signInUrl = `${addresses.PLOVIN_FIREBASE_IDENTITY_URL}/accounts:signInWithPassword`
  const signedIn = await send('POST', signInUrl, { email, password: PASSWORD, returnSecureToken: true })
  token = signedIn.idToken

  return (method: string, path: string, body?: object) =>
    send(method, `${addresses.PLOVIN_PIPELINE_API_URL}${path}`, body)
}
