// Where the address that is validated mustn't lead the browser: what a page shows there says nothing about the version that is
// validated, and may be nobody else's to see.

/** Names and addresses that mean something else on every computer, or in every house. */
const LOCAL =
  /^(?:(?:.+\.)?localhost|(?:127|10)\..+|192\.168\..+|172\.(?:1[6-9]|2\d|3[01])\..+|169\.254\..+|\[(?:::1|f[cd]|fe80).*)$/

const nameOf = (address: string | null): string => (address && URL.parse(address)?.hostname) || ''

/** Why it doesn't count; null when it does. Many products send people elsewhere to sign in. */
export function strayed(address: string, base: string, production: string | null): string | null {
  const [name, own, live] = [address, base, production].map(nameOf) as [string, string, string]
  if (!name || name === own) return null
  if (LOCAL.test(name) && !LOCAL.test(own)) {
    return `it leads to ${name}, which only this computer or its network has`
  }
  const isLive = name.replace(/^www\./, '') === live.replace(/^www\./, '')
  return isLive ? `it leads to production, ${name}, which has another version` : null
}
