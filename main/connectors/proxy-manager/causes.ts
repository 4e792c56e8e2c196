// What is likely behind a failure of Nginx Proxy Manager, for whoever has to mend it.

import type { ProxyError } from './request'

export function proxyCauses({ network, status, refused }: ProxyError, base: string): string[] {
  const url = URL.canParse(base) ? new URL(base) : null
  const where = url?.hostname || 'its host'
  if (network) {
    const port = url?.port || (url?.protocol === 'https:' ? 443 : 80)
    return [
      `The Nginx Proxy Manager container on ${where} is stopped or restarting.`,
      `Port ${port} is blocked by a firewall change on ${where}.`,
      'The integration points to an old address after a network change (Integrations → Nginx Proxy Manager).',
    ]
  }
  if (status === 401 || refused)
    return ['The user’s password changed: save the login again in Integrations → Nginx Proxy Manager.']
  if (status === 403)
    return ['The saved user can’t manage proxy hosts: give it “Manage” on Proxy Hosts and SSL Certificates.']
  if (status === 400)
    return [
      'Another proxy host already uses this name, or a field is invalid (see the log).',
      'Rename the test address in the environment setup if the name is taken.',
    ]
  return []
}

export const certificateCauses = ({ network }: ProxyError, hostname: string): string[] =>
  network
    ? ['Issuing took longer than 4 minutes, or Nginx Proxy Manager stopped answering: retry in a minute.']
    : [
        `Let’s Encrypt couldn’t reach http://${hostname}/.well-known/acme-challenge/ on Nginx Proxy Manager (port 80 closed, or the name doesn’t point at it yet).`,
        'Let’s Encrypt’s rate limit for this name was hit (5 certificates a week): wait, or add a wildcard certificate in Nginx Proxy Manager.',
      ]
