// For the tests of whole deployments: a tested product, a host to run it on, and the world around its address.

import { onTestFinished } from 'vitest'
import { STANDARD } from '../../../../services/pipeline/template-store'
import type { DeployHost } from '../../../../test/deploy-host'
import { startDns } from '../../../../test/doubles/dns'
import { startProxyManager } from '../../../../test/doubles/proxy-manager'
import { ENDS } from '../../../deploy/host/for-tests'
import { writeSealed } from '../../../integrations'
import { must } from '../../../session/for-tests'
import type { SetupInput } from '../../common/deploying/setup/records'
import { type StagesInput, testStages } from '../../for-tests'
import { autoFixes } from '../autopilot/state'
import { saveSetup } from '../setup/store'

export const HOSTNAME = 'shop.test.example.com'
/** A real browser finds the way there too. */
export const FOR_BROWSERS = 'shop.localhost'
/** Production's name. */
export const PUBLIC = 'shop.example.com'

const DOCKERFILE = 'FROM node:22-slim\nCOPY . /shop\nCMD ["node", "/shop/server.js"]\n'

/** For `testedShop`: no gate opens by itself. */
export const BY_HAND: StagesInput = {
  pipelineFile: {
    content: JSON.stringify({
      apiVersion: 'plovin/v1',
      spec: { kind: 'linear', stages: STANDARD.map(stage => ({ ...stage, gate: 'approval' })) },
    }),
  },
}

/** A pipeline in which each release leads to the next iteration. No gate opens by itself. */
export const IN_ROUNDS: StagesInput = {
  pipelineFile: {
    content: JSON.stringify({
      apiVersion: 'plovin/v1',
      spec: {
        kind: 'loop',
        stages: STANDARD.map(stage => ({ ...stage, gate: 'approval' })),
        loop: { reentryStageId: 'features', phases: [] },
      },
    }),
  },
}

/** The code of a product that answers every visitor with this text. */
export const server = (says: string, status = 200) =>
  `${ENDS}require('http').createServer((_, answer) => answer.writeHead(${status}).end('${says}')).listen(3000)\n`

/** As `server`, but it answers only where the setup has the variable READY. Otherwise it runs, and nobody hears of it. */
export const waiting = (says: string) =>
  `if (process.env.READY) ${server(says).replace(ENDS, '')}else setInterval(() => {}, 1000)\n${ENDS}`

/** Testing is approved, and this computer has set the environment up. */
export async function testedShop(
  { login, sshCommand }: Pick<DeployHost, 'login' | 'sshCommand'>,
  setup: SetupInput = {},
  input: StagesInput = {},
) {
  const t = await testStages({ upTo: 'deploy_test', ...input })
  const proxy = await startProxyManager()
  const dns = await startDns({
    [HOSTNAME]: ['127.0.0.1'],
    [PUBLIC]: ['127.0.0.1'],
    [FOR_BROWSERS]: ['127.0.0.1'],
  })
  onTestFinished(async () => {
    await Promise.all([proxy.close(), dns.close()])
  })
  const settings = {
    PLOVIN_ENV: 'test',
    PLOVIN_TEST_PROXY_PORT: String(proxy.port),
    PLOVIN_DNS_SERVERS: dns.address,
    PLOVIN_SSH_COMMAND: sshCommand,
  }
  t.settings(settings)
  await writeSealed('nginx_proxy_manager', 'login', proxy.login)
  await writeSealed('docker', 'remote', login)
  must(await saveSetup(t.id, { hostname: HOSTNAME, containerPort: 3000, ...setup }, 'docker'))
  // What a failure leaves is looked at here.
  autoFixes.choose(t.id, false)

  const commit = (content: string) => {
    t.seed.write('Dockerfile', DOCKERFILE)
    t.seed.write('server.js', content)
    t.seed.git('add', '--all')
    t.seed.git('commit', '--quiet', '--message', 'Build the shop')
    t.seed.git('push', '--quiet', 'origin', 'HEAD:main')
    return t.seed.git('rev-parse', 'HEAD')
  }
  return {
    ...t,
    addresses: settings,
    proxy,
    /** A new version on the base branch. */
    commit,
    /** What a visitor of the address gets: "200 hello" */
    visit: () => proxy.visit(HOSTNAME),
  }
}
