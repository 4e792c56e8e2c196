/*
 * Follows one GitHub connection through both tools that share it: connecting by code, taking out
 * one tool and then the other, and finally records that came from elsewhere. The steps build on
 * each other, so their order matters.
 */
import { expect, test } from 'vitest'
import { config, setConfig } from '../../core/config'
import { testGitHub } from '../../git/github/for-tests'
import { connectorFor } from '../../integrations/connector'
import { testConnection } from '../../integrations/service/connection-test'
import { disconnect, mcpAuthorize } from '../../integrations/service/services'
import { get, putRecord } from '../../integrations/service/workspace-records'
import { must, testServices } from '../../session/for-tests'
import { registerConnectors } from '..'

test('GitHub is connected by a code, for both tools that live on it', async () => {
  const hub = await testGitHub()
  // Taken before `testServices`, because the configuration merged below starts from this one and
  // takes just two addresses from the one in force afterwards.
  const hubConfig = config()
  await testServices()
  setConfig({ ...hubConfig, pipelineApiUrl: config().pipelineApiUrl, accountsUrl: config().accountsUrl })
  registerConnectors()
  // Gives the status in the workspace's record, or the error's code where there is no record to
  // read.
  const standing = async (tool: string) => {
    const known = await get(tool)
    return known.ok ? known.data.status : known.error.code
  }
  const before = must(await testConnection('github_actions'))
  expect(before).toMatchObject({ ok: false, message: expect.stringMatching(/^GitHub isn’t connected on /) })

  const prompts: unknown[] = []
  const connected = await mcpAuthorize('github_actions', event => void prompts.push(event))
  expect(must(connected)).toMatchObject({ authorized: true, product: 'GitHub Actions' })
  expect(prompts).toContainEqual(expect.objectContaining({ type: 'prompt', code: 'WDJB-MJHT' }))
  expect([await standing('github'), await standing('github_actions')]).toEqual(['connected', 'connected'])

  // The other tool goes on when one is taken out.
  must(await disconnect('github_actions'))
  // `forget` returns early for `github_actions`, so the token is still there for GitHub.
  expect(must(await testConnection('github')).ok).toBe(true)
  must(await disconnect('github'))
  expect((await connectorFor('github')!.status()).authorized).toBe(false)

  // A colleague has connected both, and this computer has no token of its own to lose.
  const record = { connectionType: 'api', status: 'connected', tokenExpiry: null, config: {} } as const
  for (const tool of ['github', 'github_actions']) must(await putRecord(tool, record))
  // With no token here, `forget` has nothing to disconnect. Only GitHub's own record may change,
  // and the one of GitHub Actions stays connected.
  must(await disconnect('github'))
  expect([await standing('github'), await standing('github_actions')]).toEqual(['disconnected', 'connected'])
  expect(hub.calls().length).toBeGreaterThan(0)
})
