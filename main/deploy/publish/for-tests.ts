// The world around a published address: a proxy that really forwards, a Cloudflare account, and a name that leads there.

import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { onTestFinished } from 'vitest'
import type { SshHost } from '../../../common/connections'
import { startDns } from '../../../test/doubles/dns'
import { startProxyManager } from '../../../test/doubles/proxy-manager'
import { config, setConfig } from '../../core/config'
import { gitProject } from '../../git/for-tests'
import { writeSealed } from '../../integrations'
import { cloudflare } from '../dns/for-tests'
import { testSetup, testStep } from '../steps/for-tests'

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
    testMode: true,
    testProxyPort: proxy.port,
    dnsServers: [dns.address],
    sshCommand,
  })
  /** What a visitor of the address gets: "200 hello" */
  const visit = (path = '') => proxy.visit(`${hostname}${path}`)
  return { account, server, proxy, dns, visit, hostname }
}

const HOST: SshHost = {
  host: 'testhost',
  port: 22,
  user: 'ana',
  auth: 'agent',
  keyPath: null,
  passphrase: null,
}

/** A version that answers already, and the step that publishes it. */
export async function version(
  answer: string,
  given: Partial<Parameters<typeof testStep>[0]> = {},
  status = 200,
) {
  const server = createServer((_, response) => response.writeHead(status).end(answer))
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve))
  onTestFinished(() => void server.close())
  const { port } = server.address() as AddressInfo
  const { plan, setup = testSetup(), ...rest } = given
  return testStep({
    host: HOST,
    checkout: gitProject().checkout,
    sha: null,
    env: {},
    ...rest,
    setup: { ...setup, ports: [{ container: 3000, host: port }] },
    plan: { hostPort: port, ...plan },
  })
}
