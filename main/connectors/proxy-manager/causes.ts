// Likely causes of a failure of Nginx Proxy Manager, for whoever has to mend it.

import type { ProxyError } from './request'

/** What to do about a user that sees only their own proxy hosts. */
export const SEE_ALL = 'let it see all items in Nginx Proxy Manager (Users → Permissions → Item Visibility)'

export function proxyCauses(error: ProxyError, base: string): string[] {
  const { network, status, refused, message, request = '' } = error
  const url = URL.canParse(base) ? new URL(base) : null
  const where = url?.hostname || 'its host'
  // There was an answer, but only nginx's: the application behind it starts more slowly.
  if (network && status) {
    return [
      `Nginx Proxy Manager on ${where} is still starting, which takes up to a minute after an update: retry then.`,
      `Its own log says what keeps it (docker logs).`,
    ]
  }
  if (network) {
    const port = url?.port || (url?.protocol === 'https:' ? 443 : 80)
    return [
      `The Nginx Proxy Manager container on ${where} is stopped or restarting.`,
      `Port ${port} is blocked by a firewall change on ${where}.`,
      'The integration points to an old address after a network change (Integrations → Nginx Proxy Manager).',
    ]
  }
  if (status === 401 || refused) {
    return ['The user’s password changed: save the login again in Integrations → Nginx Proxy Manager.']
  }
  if (status === 403) {
    return ['The saved user can’t manage proxy hosts: give it “Manage” on Proxy Hosts and SSL Certificates.']
  }
  // Nginx Proxy Manager has nginx check the whole configuration before it changes anything.
  if (status === 500 && /^P(?:OST|UT) .*\/nginx\//.test(request)) {
    return [
      'Nginx’s configuration has a mistake in another place than this proxy host, and nothing new is loaded: “nginx -t” in the container of Nginx Proxy Manager says where.',
    ]
  }
  if (/token has expired/i.test(message)) {
    return ['The computer has slept for long, and the sign-in has run out: retry, which signs in again.']
  }
  if (/already in use/i.test(message)) {
    return [
      `The name has a proxy host that the saved user can’t see: ${SEE_ALL}, or remove that proxy host.`,
      'A redirection or a 404 host there has the name: take it from there.',
    ]
  }
  if (status === 400) {
    return [
      'Another proxy host already uses this name, or a field is invalid (see the log).',
      'Rename the test address in the environment setup if the name is taken.',
    ]
  }
  return []
}

export function certificateCauses({ network, message }: ProxyError, hostname: string): string[] {
  if (network) {
    return [
      'Issuing took longer than 4 minutes, or Nginx Proxy Manager stopped answering: retry in a minute.',
    ]
  }
  const unreachableCause = `Let’s Encrypt couldn’t reach http://${hostname}/.well-known/acme-challenge/ on Nginx Proxy Manager (port 80 closed, or the name doesn’t point at it yet).`
  const rateLimitCause =
    'Let’s Encrypt’s rate limit for this name was hit (5 certificates a week): wait, or add a wildcard certificate in Nginx Proxy Manager.'
  if (isLimited(message)) return [rateLimitCause]
  return /challenge/i.test(message) ? [unreachableCause] : [unreachableCause, rateLimitCause]
}

/** Whether Let's Encrypt has refused for too many requests. Asking again only makes that last longer. */
export const isLimited = (message: string): boolean => /too many|rate.?limit/i.test(message)
