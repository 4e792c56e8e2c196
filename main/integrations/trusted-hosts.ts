// Which pages may be opened in the user's browser because a program or a server asked for it.

/** The domains themselves and everything below them. */
export const onDomains =
  (...domains: string[]) =>
  (host: string): boolean =>
    domains.some(domain => host === domain || host.endsWith(`.${domain}`))

export const isTrustedAuthUrl = (
  { isTrustedAuthHost }: { isTrustedAuthHost?: (host: string) => boolean },
  address: string,
): boolean => {
  const url = URL.canParse(address) ? new URL(address) : null
  return url?.protocol === 'https:' && Boolean(isTrustedAuthHost?.(url.hostname))
}
