// The world around a published address: a proxy that really forwards, a Cloudflare account, and a name that leads there.

import { onTestFinished } from 'vitest'
import { startDns } from '../../../test/doubles/dns'
import { startProxyManager } from '../../../test/doubles/proxy-manager'
import { config, setConfig } from '../../core/config'
import { writeSealed } from '../../integrations'
import { cloudflare } from '../dns/for-tests'
import { testSetup } from '../steps/for-tests'

/** Without a host of its own, there is one that has no containers. */
export async function published({ sshCommand = '/usr/bin/true' } = {}) {
  const { account, server } = await cloudflare('example.com', 'example.dev')
  const proxy = await startProxyManager()
  onTestFinished(() => proxy.close())
  const { hostname } = testSetup()
  const dns = await startDns({ [hostname]: ['127.0.0.1'] })
  onTestFinished(() => dns.close())
  await writeSealed('nginx_proxy_manager', 'login', proxy.login)
  setConfig({
    ...config(),
    ...{ testMode: true, testProxyPort: proxy.port, dnsServers: [dns.address], sshCommand },
  })
  /** What a visitor of the address gets: "200 hello" */
  const visit = (path = '') => proxy.visit(`${hostname}${path}`)
  return { account, server, proxy, dns, visit, hostname }
}
