/*
 * Asks one check again and again while changing what a proxy double and a fake ssh command say.
 * The proxy tells where the address leads, the ssh output whose container listens there, and the
 * verdict needs both. The cases build on each other, so their order matters.
 */
import { chmodSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { startProxyManager } from '../../../../test/doubles/proxy-manager'
import { config, setConfig } from '../../../core/config'
import { testStep } from '../../../deploy/steps/for-tests'
import { writeSealed } from '../../../integrations'
import { call, getProject, path } from '../../../session'
import { must } from '../../../session/for-tests'
import { testStages } from '../../for-tests'
import { HOST } from '../for-tests'
import { addressProblem } from './address'

const REST = {
  certificate_id: 0,
  enabled: true,
  forward_scheme: 'http',
  ssl_forced: false,
  http2_support: false,
}

test('an address that something else answers at is no test address', async () => {
  const t = await testStages({ upTo: 'deploy_test' })
  const proxy = await startProxyManager()
  onTestFinished(() => proxy.close())
  await writeSealed('nginx_proxy_manager', 'login', proxy.login)
  const sshCommand = join(t.folder, 'ssh')
  setConfig({ ...config(), sshCommand })
  const project = must(await getProject(t.id))
  const { checkout } = t
  const context = testStep({ project, host: HOST, checkout: { path: checkout.path, display: '' }, sha: null })
  const { hostname } = context.plan
  const leadsTo = (port: number, ...others: string[]) => {
    // Emptied in place, because the double holds this very array.
    proxy.hosts.length = 0
    const host = { id: 1, domain_names: [hostname, ...others], forward_host: HOST.host, forward_port: port }
    proxy.hosts.push({ ...host, ...REST })
  }
  const running = (owner: string) => {
    // Whatever the command is asked, it reports one running container on port 20000 with the given
    // owner.
    writeFileSync(sshCommand, `#!/bin/sh\necho 'other-1|running|image|${owner}|test|v1|20000||'\n`)
    chmodSync(sshCommand, 0o755)
  }

  running('another project')
  expect(await addressProblem(context)).toBeNull()
  leadsTo(20_001)
  // Port 20001 belongs to no container, so nothing is taken away.
  expect(await addressProblem(context)).toBeNull()
  leadsTo(20_000)
  expect(await addressProblem(context)).toMatch(/leads to another product’s other-1\. Choose another/)
  running(project.id)
  expect(await addressProblem(context)).toBeNull()
  leadsTo(20_000, 'www.example.com')
  // A second name is a problem even with the project's own container behind it.
  expect(await addressProblem(context)).toMatch(/^www\.example\.com leads to the same place/)

  const url = `https://${hostname.toUpperCase()}/`
  must(await call('PATCH', path`/projects/${t.id}/environments/${'production'}`, { url }))
  expect(await addressProblem(context)).toMatch(/is the address of the product itself/)
})
