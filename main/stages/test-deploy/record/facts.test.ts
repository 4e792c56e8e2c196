/*
 * Runs the reading of facts and of the live version against doubles of GitHub and of Vercel's
 * hosted MCP server. In both tests the quick facts have to be read first, because they set the
 * `authorized` flag without which the slow ones aren't asked for. Each reading replaces the
 * record's facts, so one record is followed from knowing little to knowing more.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { startHostedMcp } from '../../../../test/doubles/hosted-mcp'
import { vercelAccount } from '../../../../test/doubles/hosted-mcp/vercel'
import { config, setConfig } from '../../../core/config'
import { testSetup } from '../../../deploy/steps/for-tests'
import { testGitHub } from '../../../git/github/for-tests'
import { writeSealed } from '../../../integrations'
import type { IntegrationRecord } from '../../../integrations/records'
import { deployment, memory } from '../for-tests'
import { keepFacts, NO_FACTS, readFacts, readSlowFacts } from './facts'
import { readLive } from './live'

test('the setup is offered what the repository and its tools have, at once and when they have answered', async () => {
  const github = await testGitHub()
  await github.addRepository('acme/shop', {
    '.github/workflows/deploy.yml': 'name: Deploy\non: workflow_dispatch\n',
  })
  const path = join(github.folder, 'checkout')
  mkdirSync(path)
  writeFileSync(join(path, 'Dockerfile'), 'FROM node\nEXPOSE 8080\n')
  writeFileSync(join(path, '.env.example'), 'KEY=\n')
  // The port 81 belongs to the login's address alone: `proxyManager.host` comes from
  // `URL.hostname`, which drops it, and the suggested hostname has none either.
  await writeSealed('nginx_proxy_manager', 'login', {
    url: 'https://proxy.example.com:81',
    email: 'ana@example.com',
    password: 'forward-everything',
  })
  const checkout = { path, display: '~/shop' }
  const onHost = memory({ checkout: checkout as never })
  await readFacts(onHost)
  expect(onHost.facts).toMatchObject({
    dockerfile: 'Dockerfile',
    exposedPort: 8080,
    envExample: { keys: ['KEY'] },
    host: null,
    proxyManager: { host: 'proxy.example.com' },
    suggestedHostname: 'shop-test.example.com',
    vercel: null,
  })
  // The login is read whole, but only its address may get into the facts. Searching the JSON text
  // finds the password at any depth.
  expect(JSON.stringify(onHost.facts)).not.toContain('forward-everything')

  // A connected `github` tool is enough for `authorized`, even though the route is
  // `github_actions`.
  const connected = { toolId: 'github', status: 'connected' } as IntegrationRecord
  const record = memory({ tools: ['github_actions'], integrations: [connected] })
  await readFacts(record)
  // `readSlowFacts` puts a new object into the record and leaves this one as it is, so `before`
  // still has the empty list of workflows further down.
  const before = record.facts
  expect(before.githubActions).toMatchObject({ authorized: true, repository: 'acme/shop', workflows: [] })
  await readSlowFacts(record)
  const told = { workflows: [{ file: 'deploy.yml' }], suggested: 'deploy.yml', error: null }
  expect(record.facts.githubActions).toMatchObject(told)
  // Read again, they are still known while GitHub is asked.
  expect(keepFacts(record.facts, before).githubActions).toMatchObject(told)
  // With no old answers there is nothing to carry over, and the new facts must come out unchanged.
  expect(keepFacts(NO_FACTS, before)).toEqual(before)
})

test('on Vercel, the address tells which version is live', async () => {
  await testGitHub()
  const account = vercelAccount('acme', 'other')
  const server = await startHostedMcp({ log: '/dev/null', tools: account.tools })
  onTestFinished(() => server.close())
  setConfig({ ...config(), vercelMcpUrl: server.url })
  const old = deployment({ route: 'vercel', imageTag: 'v1' })
  const newest = deployment({ route: 'vercel', imageTag: 'v2' })
  const record = memory({ tools: ['vercel'], deployments: [newest, old] })
  await readFacts(record)
  // Without a grant Vercel can't be asked, so the answer is null itself: unknown, which differs
  // from a version of null.
  expect([record.facts.vercel?.authorized, await readLive(record)]).toEqual([false, null])

  await writeSealed('vercel', 'oauth', { tokens: server.issueTokens() })
  await readFacts(record)
  await readSlowFacts(record)
  expect(record.facts.vercel).toMatchObject({
    authorized: true,
    teams: [{ slug: 'acme' }, { slug: 'other' }],
  })
  // Now Vercel answers, but the address leads to no deployment yet.
  expect(await readLive(record)).toEqual({ version: null })
  for (const [id, meta] of [
    ['dpl_1', { plovinDeployment: old.id }],
    ['dpl_9', {}],
  ] as const) {
    const files = { files: [], gitMetadata: { commitSha: '' }, name: 'shop', project: 'prj', created: 1 }
    account.deployments.push({ ...files, id, url: `${id}.vercel.app`, states: ['READY'], meta })
  }
  // The address leads to the older deployment, so v1 is expected although v2 is the newest in the
  // record.
  account.aliases[testSetup().hostname] = 'dpl_1'
  expect(await readLive(record)).toEqual({ version: 'v1' })
  // Somebody has made it by hand.
  account.aliases[testSetup().hostname] = 'dpl_9'
  // Neither a deployment in the record nor a plan names dpl_9, so its version can't be told.
  expect(await readLive(record)).toBeNull()
})
