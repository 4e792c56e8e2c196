/*
 * Runs the gateway catalog, the default model and the key cache together against test services,
 * with a small HTTP server standing in for the model list. The catalog, the keys and the session
 * marker live in module variables, so each step in a test builds on what earlier calls cached.
 * Changing the session empties those caches, which is why sign-ins and sign-outs are placed with
 * care between the expectations.
 */
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { expect, onTestFinished, test, vi } from 'vitest'
import { redact } from '../../core/process'
import { must, testServices } from '../for-tests'
import { setIdTokenSource } from '../id-token'
import { codingModels, fetchCatalog, modelPricing, toModel } from './catalog'
import { effectiveModel, models, setDefaultModel } from './default-model'
import { cachedGatewayKey, forgetGatewayKey, gatewayKey } from './key'

/**
 * Each row tries one rule. “Very High” is read as very_high and ranks 5, so large beats small with
 * its 3. whisper-2 ranks as high but drops out by its name, chatty because the string 'true' isn't
 * true, and the last two have no id.
 */
const ROWS = [
  { id: 'small', supports_tool_use: true, tool_use_quality: 'good', context_window: 8000 },
  {
    id: 'large',
    supports_tool_use: true,
    tool_use_quality: 'Very High',
    input_cost_per_token: 0.000003,
    output_cost_per_token: 0.000015,
  },
  { id: 'whisper-2', supports_tool_use: true, tool_use_quality: 'excellent' },
  { id: 'chatty', supports_tool_use: 'true', input_cost_per_token: 1 },
  { name: 'nameless' },
  null,
]

async function modelServer() {
  let asked = 0
  const server = createServer((_, response) => {
    asked++
    response.setHeader('content-type', 'application/json')
    response.end(JSON.stringify({ data: ROWS }))
  })
  // Port 0 lets the system pick a free port, which is known only once the server listens.
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve))
  onTestFinished(() => void server.close())
  const { port } = server.address() as AddressInfo
  return { models: { address: `http://127.0.0.1:${port}/v1`, key: 'operator' }, asked: () => asked }
}

test('the best coding model is used until the user chooses another, also while the gateway is away', async () => {
  const upstream = await modelServer()
  const services = await testServices({ models: upstream.models })
  expect(must(await effectiveModel())).toEqual({ model: 'large', chosen: false })
  expect(await models()).toMatchObject({
    models: [{ id: 'large' }, { id: 'small' }],
    chosen: null,
    error: null,
  })
  // 0.000003 dollars a token times 1e6 is 3 a million, and 0.000015 is 15.
  expect(await modelPricing('large')).toEqual({ input: 3, output: 15, cacheRead: null, cacheWrite: null })
  expect(await modelPricing('chatty')).toBeNull()
  // Four reads so far cost one request, since the catalog is kept for five minutes.
  expect(upstream.asked()).toBe(1)

  expect(await setDefaultModel('gone')).toMatchObject({
    error: { message: 'The Plovin Platform doesn’t serve “gone”.' },
  })
  // The id is trimmed and needs only to be served: chatty is accepted though it isn't among the
  // coding models.
  must(await setDefaultModel(' chatty '))
  expect(must(await effectiveModel())).toEqual({ model: 'chatty', chosen: true })

  // The new session drops the cached catalog. Otherwise the old list would still answer after the
  // stop.
  await services.signIn('ines@example.com')
  await services.stop()
  expect(await models()).toMatchObject({
    models: [],
    effective: 'chatty',
    error: 'Couldn’t reach the Plovin Platform.',
  })
  expect(must(await setDefaultModel('new'))).toMatchObject({ effective: 'new' })
  expect(must(await setDefaultModel(null))).toMatchObject({ chosen: null, effective: null })
  await services.start()
  // A failed read isn't cached, so the first call after the restart gets the list again.
  expect(must(await effectiveModel()).model).toBe('large')
})

test('the key is the user’s own, and gone with the session', async () => {
  const services = await testServices()
  const key = must(await gatewayKey())
  expect(redact(`key ${key}`)).toBe('key [redacted Plovin Platform key]')
  const fetched = vi.spyOn(globalThis, 'fetch')
  onTestFinished(() => fetched.mockRestore())
  expect(must(await gatewayKey())).toBe(key)
  expect(fetched).not.toHaveBeenCalled()
  forgetGatewayKey()
  expect(must(await gatewayKey({ refresh: true }))).toBe(key)
  expect(await models()).toMatchObject({ error: 'The Plovin Platform has no chat model that calls tools.' })

  await services.addPerson('ben@example.com')
  // Not awaited on purpose: the request notes its session before the sign-in replaces it, so its
  // key is turned down and never cached.
  const late = gatewayKey({ refresh: true })
  await services.signIn('ben@example.com')
  expect(await late).toMatchObject({ error: { code: 'unauthorized' } })
  expect(cachedGatewayKey()).toBeNull()
  expect(must(await gatewayKey())).not.toBe(key)

  services.signOut()
  expect(await gatewayKey()).toMatchObject({
    error: { message: 'Your Plovin session expired. Sign in again.' },
  })
  setIdTokenSource(async () => 'forged')
  expect(await fetchCatalog()).toMatchObject({ error: { code: 'service_unavailable' } })
})

test('whom the gateway refuses runs on none of its models, also not on the chosen one', async () => {
  const upstream = await modelServer()
  const services = await testServices({ models: upstream.models })
  must(await setDefaultModel('small'))
  expect(await models()).not.toHaveProperty('refusal')
  await services.addPerson('ben@example.com')
  await services.signIn('ben@example.com')
  const message = 'Only members of the workspace can use its AI models.'
  // The choice outlasts the change of user. A refusal is set for a refused account or a missing
  // key; other failures set unknown instead.
  expect(await models()).toMatchObject({ chosen: 'small', error: message, refusal: { message } })
})

test('of equally good models the one with more room comes first, then the name decides', () => {
  const rows = [
    { id: 'b', tool_use_quality: 'excellent', context_window: 100 },
    { id: 'a', tool_use_quality: 'very-high', context_window: 100 },
    { id: 'c', tool_use_quality: 'excellent', context_window: 200 },
    { id: 'd', model_type: 'text-embedding', tool_use_quality: 'excellent' },
    { id: 'e', tool_use_quality: 'unheard of', context_window: 900 },
  ]
  const listed = rows.map(row => toModel({ ...row, supports_tool_use: true })!)
  // a and b tie at 5 and 100, so the id decides. The unknown quality of e counts as 0, which its
  // window of 900 can't make up for, and d is dropped for its type.
  expect(codingModels(listed).map(model => model.id)).toEqual(['c', 'a', 'b', 'e'])
})
