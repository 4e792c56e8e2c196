/*
 * Sends requests to the integration routes as members of a test house and checks the answers
 * together with the log that the requests leave. The order of the steps matters: later
 * expectations count the calls made before them. The last test calls summaryOf directly with a
 * fixed time, so the days left don't depend on a clock.
 */
import { expect, test } from 'vitest'
import { testHouse } from '../for-tests'
import { summaryOf } from './integrations'

const passed = { connectionType: 'cli', status: 'connected', tokenExpiry: null, config: { Version: '2.1' } }

test('a tool is connected by its first passing test and keeps its log when it is disconnected', async () => {
  const { workspace, member } = await testHouse()
  const home = await workspace('Home')
  const builder = await member(home, 'product_builder')
  const reviewer = await member(home, 'reviewer')
  const stranger = await member(await workspace('Elsewhere'), 'admin')

  // The latency has a fraction on purpose: the route rounds 41.6 to the 42 that is expected
  // further down.
  const check = { ok: true, latencyMs: 41.6, message: 'Docker 28' }
  expect(await builder('POST', '/integrations/docker/connection-checks', check)).toMatchObject({
    status: 201,
  })
  // The check was logged, but a log entry is no record of the tool, so reading and changing it are
  // both refused.
  expect(await builder('GET', '/integrations/docker')).toMatchObject({ status: 404 })
  expect(await builder('PATCH', '/integrations/docker', { status: 'unreachable' })).toMatchObject({
    status: 404,
  })

  const made = await builder('PUT', '/integrations/docker', passed)
  expect(made.data).toMatchObject({
    toolId: 'docker',
    name: 'Docker',
    status: 'connected',
    config: passed.config,
  })
  const lastUsedAt = '2030-01-07T08:00:00.000Z'
  // The second PUT must not wipe this time: registering a tool again leaves last_used_at as it
  // was.
  await builder('PATCH', '/integrations/docker', { lastUsedAt })
  await builder('PUT', '/integrations/docker', passed)
  expect((await reviewer('GET', '/integrations')).data).toMatchObject([{ toolId: 'docker', lastUsedAt }])
  expect((await reviewer('PATCH', '/integrations/docker', { lastUsedAt })).error?.code).toBe('forbidden')
  expect((await stranger('GET', '/integrations')).data).toEqual([])

  expect((await builder('DELETE', '/integrations/docker')).status).toBe(204)
  const [left] = (await builder('GET', '/integrations')).data
  expect(left).toMatchObject({ status: 'disconnected', config: {} })
  // Newest first. The PATCH that was refused with 404 is absent, because it ended before anything
  // was logged.
  expect(left.recentCalls.map((call: { operation: string }) => call.operation)).toEqual([
    'disconnect',
    'upsert',
    'patch',
    'upsert',
    'connection_check',
  ])
  // Disconnecting removes neither the record nor the log, so the check from before the first PUT
  // is still listed.
  const checks = await builder('GET', '/integrations/docker/connection-checks?limit=5')
  expect(checks.data).toMatchObject([{ ok: true, latencyMs: 42, message: 'Docker 28' }])
  expect((await builder('PUT', '/integrations/unheard_of', passed)).status).toBe(404)
})

test('the log of each tool shows its own ten newest calls', async () => {
  const { workspace, member } = await testHouse()
  const admin = await member(await workspace('Home'), 'admin')
  await admin('PUT', '/integrations/docker', passed)
  await admin('PUT', '/integrations/github', passed)
  // With its upsert, github has 13 calls, of which ten are shown. The check with n = 11 is the
  // newest and the one that fails, yet the status stays connected.
  for (let n = 0; n < 12; n++) {
    await admin('POST', '/integrations/github/connection-checks', {
      ok: n !== 11,
      latencyMs: null,
      message: '',
    })
  }
  const [docker, github] = (await admin('GET', '/integrations')).data
  expect(docker.recentCalls).toHaveLength(1)
  expect(github.recentCalls).toHaveLength(10)
  expect(github.recentCalls[0]).toMatchObject({ operation: 'connection_check', ok: false })
  expect(github.status).toBe('connected')
})

test('the summary names the tool that can’t be reached', async () => {
  const { workspace, member } = await testHouse()
  const home = await workspace('Home')
  const admin = await member(home, 'admin')
  // Sorted by id, slack comes before ssh, so it is the one named. Docker and cloudflare make the
  // two connected.
  for (const [tool, status] of [
    ['slack', 'unreachable'],
    ['docker', 'connected'],
    ['cloudflare', 'token_expiring'],
    ['ssh', 'unreachable'],
  ]) {
    await admin('PUT', `/integrations/${tool}`, { ...passed, status })
  }
  expect((await admin('GET', '/integrations/summary')).data).toEqual({
    connected: 2,
    mostUrgent: {
      toolId: 'slack',
      status: 'unreachable',
      message: 'Slack is unreachable',
      trouble: 'is unreachable',
    },
  })
})

// At 09:00 on 7 January the first token has 49 hours left, which round up to 3 days.
test.each([
  ['2030-01-09T10:00:00.000Z', 'Vercel token expires in 3d'],
  ['2030-01-07T08:00:00.000Z', 'Vercel token expired'],
  [null, 'Vercel token is expiring'],
])('a token that ends at %s reads "%s"', (token_expiry, message) => {
  // Stands first in the list but ends later, so the case fails if the tokens aren't sorted.
  const later = {
    tool_id: 'linear',
    status: 'token_expiring',
    token_expiry: '2030-01-12T00:00:00.000Z',
  } as const
  const tool = { tool_id: 'vercel', status: 'token_expiring', token_expiry } as const
  const summary = summaryOf(token_expiry ? [later, tool] : [tool], new Date('2030-01-07T09:00:00.000Z'))
  expect(summary.mostUrgent?.message).toBe(message)
})
