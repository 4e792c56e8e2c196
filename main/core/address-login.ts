// Takes the login out of a repository's address, as in "https://name:password@host/shop.git": what is stored, sent and
// shown is the address without it.

import { decoded } from '../../common/texts'

const WITH_LOGIN = /^([a-z][a-z\d+.-]*:\/\/)([^/?#]*)@/i

/** So long a name is a token, which some hosts take in its place. */
const TOKEN_LENGTH = 20

interface SplitAddress {
  address: string
  /** "name:password", as it is sent. Null when there is no secret in the address: a name alone stays there. */
  login: string | null
}

export function splitLogin(given: string): SplitAddress {
  const whole = given.trim()
  const [start = '', scheme = '', login = ''] = WITH_LOGIN.exec(whole) ?? []
  const colon = login.indexOf(':')
  const name = colon < 0 ? login : login.slice(0, colon)
  const rest = whole.slice(start.length)
  // Nobody is let in over ssh with a password from the address, and there the name is a part of it.
  if (!/^https?:/i.test(scheme)) {
    return { address: colon < 0 ? whole : `${scheme}${name}@${rest}`, login: null }
  }
  if (colon < 0 && name.length < TOKEN_LENGTH) return { address: whole, login: null }
  const password = colon < 0 ? '' : login.slice(colon + 1)
  return { address: scheme + rest, login: `${decoded(name)}:${decoded(password)}` }
}
