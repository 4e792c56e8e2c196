// Where a team's server is, as PLOVIN_SERVICES_ADDRESS says. Plain JavaScript: a package is made with it before anything is
// built.

/** What is wrong with the address; null: it can be used.
 * @type {(address: string) => string | null} */
export function whyNoServer(address) {
  const url = URL.canParse(address) ? new URL(address) : null
  if (url && /^https?:$/.test(url.protocol) && url.href === `${url.origin}/`) return null
  return `PLOVIN_SERVICES_ADDRESS is ${address}. Use the address of your team’s server, such as https://plovin.example.com.`
}
