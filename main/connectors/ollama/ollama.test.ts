import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { CODER, EMBEDDER, startOllama } from '../../../test/doubles/ollama'
import { loadConfig, setConfig } from '../../core/config'
import { within } from '../../core/time-limit'
import { connectorFor } from '../../integrations/connector'
import { testTools } from '../../integrations/for-tests'
import { registerConnectors } from '..'
import { normalizeUrl } from './settings'
import { opencodeRunsOn, providerPlan, turnTarget } from './turns'

async function setUp() {
  const tools = testTools()
  mkdirSync(join(tools.folder, 'user'))
  const start = async () => {
    const ollama = await startOllama(join(tools.folder, 'models.jsonl'))
    onTestFinished(() => ollama.close())
    return ollama
  }
  const ollama = await start()
  setConfig(loadConfig({ PLOVIN_APPS_DIR: tools.folder, PLOVIN_OLLAMA_URL: ollama.url }))
  registerConnectors()
  const connector = connectorFor('ollama')!
  const configure = (input: object, signal = new AbortController().signal) =>
    connector.configure!(input, signal)
  return { ollama, start, connector, configure }
}

const refusal = (message: string | RegExp) => ({
  ok: false,
  error: { message: expect.stringMatching(message) },
})

test('turns run on Ollama once the user wants it, and the other provider stands by', async () => {
  const { ollama, connector, configure } = await setUp()
  ollama.models.push({ name: 'older', tools: true, modified: '2025-01-01T00:00:00Z' })
  expect(await connector.test()).toMatchObject({
    ok: false,
    onlyHere: true,
    message: 'Save the Ollama setup first.',
  })
  expect(providerPlan().order).toEqual(['plovin_platform'])
  expect(await turnTarget()).toMatchObject(refusal(/^Ollama isn’t set up on /))

  expect(await configure({ url: `${ollama.url}/v1/` })).toMatchObject({
    ok: true,
    data: { authorized: true },
  })
  expect(await opencodeRunsOn('m1')).toEqual({ provider: 'plovin_platform', model: 'm1' })
  expect(await opencodeRunsOn(null)).toEqual({ provider: 'plovin_platform', model: null })
  expect(await configure({ fallback: true })).toMatchObject({ ok: true })
  expect(await opencodeRunsOn(null)).toEqual({ provider: 'ollama', model: `ollama/${CODER.name}` })

  expect(await configure({ primary: 'ollama', model: 'older' })).toMatchObject({ ok: true })
  expect(providerPlan().order).toEqual(['ollama', 'plovin_platform'])
  expect(await turnTarget()).toEqual({
    ok: true,
    data: { baseURL: `${ollama.url}/v1`, url: ollama.url, model: 'older', key: null, local: true },
  })
  const passed = await connector.test()
  const role = 'OpenCode’s provider, Plovin Platform as fallback'
  expect(passed).toMatchObject({ ok: true, message: `Ollama 0.12.6 · older · ${role}` })
  expect(connector.configFor(passed.status)).toEqual({
    url: ollama.url,
    version: '0.12.6',
    model: 'older',
    role,
  })

  // The chosen model has gone: the next one takes its place, and is told to be nobody's choice.
  expect((await connector.status()).ollama?.loadedContext).toBeNull()
  ollama.models = [{ ...CODER, remote: true, loaded: 4096 }]
  const { ollama: access, ...status } = await connector.status()
  expect(access).toMatchObject({
    chosen: 'older',
    loadedContext: 4096,
    effective: CODER.name,
    models: [{ sizeBytes: null, cloud: true }],
  })
  expect(connector.configFor({ ...status, ollama: access }).model).toBe(`${CODER.name} (automatic)`)
  expect(await turnTarget()).toMatchObject({ data: { local: false } })

  await connector.forget!()
  expect(providerPlan()).toEqual({ order: ['plovin_platform'], primary: 'plovin_platform', fallback: false })
})

test('a key goes to the address that it was saved for, and to no other', async () => {
  const { ollama, start, connector, configure } = await setUp()
  ollama.key = 'key-of-the-server'
  expect(await configure({})).toMatchObject(refusal(/ asks for an API key\.$/))
  expect(await configure({ key: 'wrong' })).toMatchObject(refusal(/ rejected the API key\.$/))
  expect((await connector.status()).ollama).toMatchObject({ saved: false, key: false })
  expect(await configure({ key: ` ${ollama.key} `, model: CODER.name })).toMatchObject({ ok: true })
  expect(await turnTarget()).toMatchObject({ data: { key: ollama.key } })

  const other = await start()
  expect(await configure({ url: other.url })).toMatchObject({
    data: { ollama: { key: false, chosen: null } },
  })
  expect(await configure({ url: ollama.url })).toMatchObject(refusal(/ asks for an API key\.$/))
  expect((await connector.status()).serverUrl).toBe(other.url)
})

test('what can’t drive an agent is not taken', async () => {
  const { ollama, connector, configure } = await setUp()
  await configure({})
  expect(await configure({ model: 'gone' })).toMatchObject(refusal('The server has no model “gone”.'))
  expect(await configure({ model: EMBEDDER.name })).toMatchObject(
    refusal(/^“nomic-embed-text” doesn’t call tools/),
  )
  ollama.models = [EMBEDDER]
  expect(await configure({ primary: 'ollama' })).toMatchObject(
    refusal(/^Pull a model that calls tools before/),
  )
  expect(await connector.test()).toMatchObject({
    ok: false,
    message: expect.stringMatching(/^None of the models/),
  })
  ollama.models = []
  expect(await connector.test()).toMatchObject({
    ok: false,
    message: expect.stringMatching(/has no models yet/),
  })
  ollama.plan('GET /api/version', 'silence')
  expect(await configure({ url: `${ollama.url}/`, clearKey: true }, within(200))).toMatchObject(
    refusal('Canceled.'),
  )
})

test('the list of models is read again after a while, however often turns ask', async () => {
  const { ollama, configure } = await setUp()
  await configure({ primary: 'ollama' })
  const now = vi.spyOn(Date, 'now')
  onTestFinished(() => void now.mockRestore())
  const start = Date.now()
  ollama.models = [{ name: 'new', tools: true }]
  const after = async (seconds: number) => {
    now.mockReturnValue(start + seconds * 1000)
    const target = await turnTarget()
    return target.ok && target.data.model
  }
  expect([await after(30), await after(55), await after(70)]).toEqual([CODER.name, CODER.name, 'new'])
})

test.each([
  [{ status: 500 }, 'Ollama answered 500: As planned.'],
  [{ status: 502, text: '\n<html>\nBad' }, 'Ollama answered 502: <html>.'],
  [{ status: 200, text: 'Hello' }, /isn’t Ollama \(no JSON from \/api\/version\)\.$/],
  [{ status: 200, text: '["other"]' }, /isn’t Ollama \(no JSON from \/api\/version\)\.$/],
  ['silence', /^Ollama at http.* didn’t answer within 3 s\.$/],
] as const)('a server that answers %j is explained', async (answer, message) => {
  const { ollama, connector } = await setUp()
  ollama.plan('GET /api/version', answer)
  expect((await connector.status()).error).toMatch(message)
})

test('a list that is none is told in a sentence', async () => {
  const { ollama, connector } = await setUp()
  ollama.plan('GET /api/tags', { status: 200, text: '{"models":5}' })
  expect((await connector.status()).error).toMatch(/^It answered with something that/)
})

test('a server that is gone is told apart from one that others share', async () => {
  const { ollama, connector, configure } = await setUp()
  await configure({})
  await ollama.close()
  const message = expect.stringMatching(/^Ollama isn’t running at .* Start it with “ollama serve”/)
  expect(await connector.test()).toMatchObject({ ok: false, onlyHere: true, message })
  expect(await configure({ url: 'http://nowhere.invalid' })).toMatchObject(
    refusal(/^Nothing answers at http:\/\/nowhere\.invalid\. Check the address/),
  )
})

test.each([
  ['localhost:11434/v1/', 'http://localhost:11434'],
  ['https://models.example.com/ollama/', 'https://models.example.com/ollama'],
  ['ftp://example.com', 'Use an http:// or https:// address.'],
  ['http://ana:secret@example.com', 'Leave credentials out of the address; paste an API key instead.'],
  ['example.com/?key=1', 'Use the server’s base address, without a query or fragment.'],
  ['http://a b', 'That isn’t a valid address.'],
])('the address “%s” becomes “%s”', (typed, expected) => {
  const taken = () => {
    try {
      return normalizeUrl(typed)
    } catch (error) {
      return (error as Error).message
    }
  }
  expect(taken()).toBe(expected)
})
