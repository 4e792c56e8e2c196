// Takes the login out of a repository's address, as in "https://name:password@host/shop.git": what is stored, sent and
// shown is the address without it.

import { decoded } from '../../common/texts'

const WITH_LOGIN = /^([a-z][a-z\d+.-]*:\/\/)([^/?#]*)@/i

/** In characters. A name that is at least so long is a token, which some hosts take in place of name and password. */
const TOKEN_LENGTH = 20

interface SplitAddress {
  address: string
  /** "name:password", as it is sent. Null when the address has no password or token, or one for ssh, which takes none: a name alone stays there. */
  login: string | null
}

export function splitLogin(input: string): SplitAddress {
  const address = input.trim()
  const [beginning = '', scheme = '', login = ''] = WITH_LOGIN.exec(address) ?? []
  const hostAndPath = address.slice(beginning.length)
  const colon = login.indexOf(':')
  const hasPassword = colon >= 0
  const name = hasPassword ? login.slice(0, colon) : login

  // Nobody is let in over ssh with a password from the address, and there the name is a part of it.
  if (!/^https?:/i.test(scheme)) {
    return { address: hasPassword ? `${scheme}${name}@${hostAndPath}` : address, login: null }
  }
  if (!hasPassword && name.length < TOKEN_LENGTH) return { address, login: null }
  const password = hasPassword ? login.slice(colon + 1) : ''
  return { address: scheme + hostAndPath, login: `${decoded(name)}:${decoded(password)}` }
}
