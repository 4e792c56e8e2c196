import { expect, test } from 'vitest'
import type { ZoneInfo } from '../../../deploy/dns/records'
import { httpsCheck, targetCheck } from './target'

const PUBLIC: Record<string, string[]> = { 'proxy.example.com': ['1.1.1.1'], 'cdn.example.com': ['3.3.3.3'] }
const HERE: Record<string, string[]> = { 'npm.lan': ['10.0.0.2', '1.1.1.1'], 'docker.lan': ['10.0.0.5'] }
const look = {
  publicly: async (name: string) => PUBLIC[name] ?? [],
  here: async (name: string) => HERE[name] ?? [],
}
const names = { proxyHost: 'npm.lan', dockerHost: 'docker.lan' }

test.each<[string, boolean, RegExp]>([
  ['NPM.lan', true, /^shop\.example\.com → Nginx Proxy Manager \(npm\.lan\)$/],
  // Known here by a name of its own network.
  ['proxy.example.com', true, /→ Nginx Proxy Manager \(proxy\.example\.com · npm\.lan\)$/],
  [
    'docker.lan',
    false,
    /the Docker host, not at Nginx Proxy Manager \(npm\.lan, 10\.0\.0\.2\).* Clear DNS target/,
  ],
  ['nowhere.lan', false, /^nowhere\.lan has no public address/],
  ['cdn.example.com', true, /it must forward to it/],
])('a name that would point at %s passes: %s', async (dnsTarget, passed, detail) => {
  const target = { hostname: 'shop.example.com', dnsTarget, dnsTargetFrom: 'setup' as const }
  const found = await targetCheck(target, names, look)
  expect(found).toEqual({ passed, detail: expect.stringMatching(detail) })
})

test('a Docker host that runs the proxy too may be pointed at', async () => {
  const target = { hostname: 'shop.example.com', dnsTarget: '10.0.0.5', dnsTargetFrom: 'test' as const }
  const same = { proxyHost: 'docker.lan', dockerHost: '10.0.0.5' }
  const here = async (name: string) => HERE[name] ?? [name]
  expect((await targetCheck(target, same, { publicly: here, here })).passed).toBe(true)
})

const zone = (more: Partial<ZoneInfo>): ZoneInfo => ({
  zone: 'example.com',
  mode: 'full',
  status: 'active',
  paused: false,
  record: null,
  ...more,
})

test.each<[string, boolean, ZoneInfo | null, boolean, string]>([
  ['shop.example.com', true, zone({}), true, 'TLS on Nginx Proxy Manager (Cloudflare SSL mode full)'],
  ['shop.example.com', true, zone({ status: 'pending' }), false, 'Cloudflare’s zone example.com is pending'],
  ['shop.example.com', true, zone({ status: 'pending', paused: true }), true, 'TLS on'],
  [
    'shop.example.dev',
    false,
    null,
    true,
    '.dev names open only over HTTPS: no certificate for shop.example.dev',
  ],
])('%s, with a certificate: %s', (hostname, hasCertificate, found, passed, detail) => {
  const checked = httpsCheck({ hostname, proxied: true }, hasCertificate, found)
  expect(checked).toEqual({ passed, detail: expect.stringContaining(detail) })
})
