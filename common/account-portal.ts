// The account pages on which people may sign in with a passkey. The application opens no other pages for that, and a server
// whose pages stand elsewhere offers no passkeys.

/** Plovin's own account pages, which the application opens unless it is set up for others. */
export const ACCOUNT_PORTAL = 'https://account.plovin.invalid'

/**
 * Whether the address is that of Plovin's account pages, or of a server on this computer. It has to be an origin alone: with
 * a path behind it, it is refused.
 */
export function isAllowedAccountOrigin(address: string): boolean {
  if (!URL.canParse(address)) return false
  const url = new URL(address)
  if (url.href !== `${url.origin}/`) return false
  if (url.protocol === 'http:') return ['localhost', '127.0.0.1'].includes(url.hostname)
  return url.protocol === 'https:' && url.hostname === new URL(ACCOUNT_PORTAL).hostname
}
