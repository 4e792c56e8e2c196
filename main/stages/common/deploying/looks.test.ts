// What visitors see is looked at while others deploy: what was seen before that says nothing about what they have brought.

import { existsSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { expect, onTestFinished, test } from 'vitest'
import { startProxyManager } from '../../../../test/doubles/proxy-manager'
import { config, setConfig } from '../../../core/config'
import type { Result } from '../../../core/result'
import { createDeployment, finishDeployment } from '../../../deploy/service'
import { writeSealed } from '../../../integrations'
import { must } from '../../../session/for-tests'
import { testStages } from '../../for-tests'
import { approves, passesTest } from '../../release/record/for-tests'
import { saveSetup as saveProductionSetup } from '../../release/setup/save'
import { store as production } from '../../release/store'
import { saveSetup } from '../../test-deploy/setup/store'
import { store as testing } from '../../test-deploy/store'
import type { ReloadOption } from '../store-types'

/** What the stages of both deployments have in common here. */
interface DeploymentStore {
  driver: { peek(projectId: string): unknown }
  recordOf(
    projectId: string,
    options?: ReloadOption,
  ): Promise<Result<{ live: { version: string | null } | null }>>
}

const STORES = { test: testing, production }
const HOSTNAMES = { test: 'shop.test.example.com', production: 'shop.example.com' }

test.each([
  ['test', 'v2 is live'],
  ['production', 'v2 is in production'],
] as const)('%s shows what a colleague has just deployed', async (environment, title) => {
  const t = await testStages({ upTo: 'deploy_production' })
  const proxy = await startProxyManager()
  onTestFinished(() => proxy.close())
  const ssh = join(t.folder, 'ssh')
  /** One line for each container, as Docker lists them on the host. */
  const containers = ['v1', 'v2'].map(
    (version, index) =>
      `shop-${version}|running|shop|${t.id}|${environment}|${version}|${24_000 + index}||2026`,
  )
  /** The host answers every command with that list, and runs the script first. */
  const answerFromHost = (script = '') =>
    writeFileSync(ssh, `#!/bin/sh\n${script}\ncat <<'END'\n${containers.join('\n')}\nEND\n`, { mode: 0o755 })
  answerFromHost()
  setConfig({ ...config(), sshCommand: ssh })

  await writeSealed('docker', 'remote', { host: '10.0.0.5', user: 'ana' })
  await writeSealed('nginx_proxy_manager', 'login', proxy.login)
  must(await saveSetup(t.id, { hostname: HOSTNAMES.test, containerPort: 3000 }, 'docker'))

  const target = { domain_names: [HOSTNAMES[environment]], forward_scheme: 'http', forward_host: '10.0.0.5' }
  const site = { id: 1, ...target, forward_port: 24_000, certificate_id: 0, ssl_forced: false }
  proxy.hosts.push({ ...site, http2_support: false, enabled: true })

  const store: DeploymentStore = STORES[environment]

  /** As the screen does when it is opened: it gets what is known, and the look at the host goes on. */
  const openScreen = async () => {
    await store.recordOf(t.id, { reload: true })
    return store.driver.peek(t.id) as { outcome?: unknown } | null
  }
  const liveVersion = async () => must(await store.recordOf(t.id)).live?.version

  const beginDeployment = async (imageTag: string) => {
    const version = { imageTag, commit: imageTag.slice(1).repeat(40), route: 'docker' } as const
    if (environment === 'test') return must(await createDeployment(t.id, { ...version, environment }))
    await passesTest(t.id, version)
    await approves(t.id, 9)
    return must(await createDeployment(t.id, { ...version, environment, confirmation: 'DEPLOY' }))
  }
  const endDeployment = async ({ id }: { id: string }) => {
    if (environment === 'production') await approves(t.id, 10)
    must(await finishDeployment(id, 'succeeded'))
  }

  await endDeployment(await beginDeployment('v1'))
  if (environment === 'production') {
    must(
      await production.use(t.id, record => saveProductionSetup(record, { hostname: HOSTNAMES.production }), {
        reload: true,
      }),
    )
  }
  await openScreen()
  await expect.poll(liveVersion).toBe('v1')

  const next = await beginDeployment('v2')
  await openScreen()
  await expect.poll(liveVersion).toBe('v1')

  // This look sees the address as it is now, and takes seconds. Meanwhile the address leads to the next version.
  const lookMark = join(t.folder, 'asked')
  answerFromHost(`mkdir '${lookMark}' 2>/dev/null && sleep 4`)
  await openScreen()
  await expect.poll(() => existsSync(lookMark)).toBe(true)
  await sleep(500)

  proxy.hosts[0]!.forward_port = 24_001
  await endDeployment(next)

  expect((await openScreen())?.outcome).toMatchObject({ title })
  await expect.poll(liveVersion).toBe('v2')
  await sleep(5000)
  expect(await liveVersion()).toBe('v2')
})
