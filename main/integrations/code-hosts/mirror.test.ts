/*
 * Follows GitHub's entry in the workspace's list of tools while the connection comes and goes,
 * using the test GitHub together with the test services. All steps share one workspace, so their
 * order matters.
 */
import { expect, test } from 'vitest'
import { config, setConfig } from '../../core/config'
import { github } from '../../git'
import { testGitHub } from '../../git/github/for-tests'
import { call } from '../../session'
import { must, testServices } from '../../session/for-tests'
import type { IntegrationRecord } from '../records'
import { list } from '../service/list'
import { assertToolsReady } from '../service/readiness'
import { gitHubMirror } from './mirror'

test('the workspace knows of GitHub as long as it is connected', async () => {
  const hub = await testGitHub()
  const { githubApiUrl } = config()
  await testServices()
  // Puts the address that `testGitHub` left in the configuration back after `testServices`, so
  // that GitHub is still looked for at the test double.
  setConfig({ ...config(), githubApiUrl })
  await hub.connect()
  await hub.addRepository('ana/shop')
  // GitHub may take long to answer, and no stage is held back by what it says here.
  expect(await assertToolsReady({ number: 1, tools: ['claude_code'] })).toBeNull()
  expect(hub.calls()).toEqual([])
  const known = async () => must(await list()).find(({ toolId }) => toolId === 'github')
  // Connected before this workspace was there.
  expect(await known()).toMatchObject({
    status: 'connected',
    connectionType: 'api',
    config: { auth: 'OAuth App · device flow', repositories: '1' },
  })

  // Only the workspace is told here. The token stays, so `github.status()` is still valid and the
  // next call can enter GitHub again.
  await gitHubMirror.mirrorDisconnected()
  expect(await known()).toMatchObject({ status: 'disconnected' })
  await gitHubMirror.mirrorConnected(await github.status())
  const record = must(await call<IntegrationRecord>('GET', '/integrations/github'))
  expect(record.status).toBe('connected')

  await hub.disconnect()
  await gitHubMirror.mirrorDisconnected()
  // Now the token is gone as well. The status isn't valid, so `mirrorTool` returns before it
  // writes anything and the entry stays disconnected.
  await gitHubMirror.mirrorConnected(await github.status())
  expect(await known()).toMatchObject({ status: 'disconnected' })
})
