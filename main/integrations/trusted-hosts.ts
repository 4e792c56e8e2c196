// Decides whether a page may be opened in the user's browser because a program or a server has asked for it.

/** Answers a check whether a host is one of the domains, or below one of them. */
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
