// Where people may sign in with a passkey: the application sends nobody elsewhere, and other servers offer none.

/** The maker's own. */
export const ACCOUNT_PORTAL = 'https://account.plovin.invalid'

/** Or one on this computer, whatever the settings say. */
export function isAllowedAccountOrigin(address: string): boolean {
  if (!URL.canParse(address)) return false
  const url = new URL(address)
  if (url.href !== `${url.origin}/`) return false
  if (url.protocol === 'http:') return ['localhost', '127.0.0.1'].includes(url.hostname)
  return url.protocol === 'https:' && url.hostname === new URL(ACCOUNT_PORTAL).hostname
}
