/** Top-level domains that browsers have on a list of their own: "shop.app" opens over HTTPS alone. */
const HTTPS_ONLY = new Set(
  'app dev page new day foo boo dad esq how ing meme mov nexus phd prof rsvp soy zip channel bank insurance'.split(
    ' ',
  ),
)

/** Whether browsers open names of this kind over HTTPS alone. */
export const httpsOnly = (hostname: string): boolean =>
  HTTPS_ONLY.has(hostname.slice(hostname.lastIndexOf('.') + 1).toLowerCase())
