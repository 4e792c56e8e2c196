// Tells when the product has led the browser to a place where it mustn't be: to production, or to an address that only this
// computer or its network has. Such a page says nothing about the version that is validated, and may show something private.

/** Hosts on this computer or in the local network, as "localhost" and "192.168.0.10". */
const LOCAL =
  /^(?:(?:.+\.)?localhost|(?:127|10)\..+|192\.168\..+|172\.(?:1[6-9]|2\d|3[01])\..+|169\.254\..+|\[(?:::1|f[cd]|fe80).*)$/

const nameOf = (address: string | null): string => (address && URL.parse(address)?.hostname) || ''

/**
 * Why the page at the address doesn't count. Null: it does. Other hosts are allowed, since many products use one for the
 * sign-in.
 */
export function whyStrayed(address: string, base: string, production: string | null): string | null {
  const host = nameOf(address)
  const validatedHost = nameOf(base)
  const productionHost = nameOf(production)
  if (!host || host === validatedHost) return null
  if (LOCAL.test(host) && !LOCAL.test(validatedHost)) {
    return `it leads to ${host}, which only this computer or its network has`
  }
  const isProduction = host.replace(/^www\./, '') === productionHost.replace(/^www\./, '')
  return isProduction ? `it leads to production, ${host}, which has another version` : null
}
