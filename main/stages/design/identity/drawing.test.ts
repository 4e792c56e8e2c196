/*
 * Runs `checkImageModels` and `generateImage` against two kinds of gateway. The first group puts a
 * scripted model service behind the real one; the second answers image requests from a queue, so
 * that each case fixes the statuses, the bodies and the order of requests. Where a picture lies at
 * another address, the global `fetch` is mocked for that address only, since the request to the
 * gateway must still go through, and it is restored when the test finishes.
 */
import { Readable } from 'node:stream'
import { describe, expect, onTestFinished, test, vi } from 'vitest'
import { startModel } from '../../../../test/doubles/model/start'
import { testAgents } from '../../../agents/for-tests'
import { within } from '../../../core/time-limit'
import { fetchCatalog } from '../../../session'
import { testServices } from '../../../session/for-tests'
import { checkImageModels, generateImage } from './drawing'

/**
 * Eight bytes are enough for a picture here, because `generateImage` hands on what it gets without
 * decoding it.
 */
const PNG = Buffer.from('89504e470d0a1a0a', 'hex')
const ASKED = 'POST /v1/images/generations'

describe('with the real gateway', () => {
  test('the operator’s model draws', async () => {
    const model = await startModel()
    await testServices({ models: { address: model.address, key: 'operator' } })
    expect(await checkImageModels()).toMatchObject({ ok: true })
    const drawn = await generateImage('A door in #2F3BAE')
    expect(drawn).toMatchObject({ ok: true, model: 'gpt-image-2' })
    expect(Buffer.from((drawn as { png: Uint8Array }).png).subarray(0, 8)).toEqual(PNG)
    const { body } = model.calls().at(-1) as unknown as { body: object }
    expect(body).toEqual({ model: 'gpt-image-2', prompt: 'A door in #2F3BAE', n: 1, size: '1024x1024' })

    // A 404 concerns one model, so the next one is asked and draws. The 500 below ends the call at
    // once: only statuses from 400 to 499 let another model try.
    model.plan(ASKED, { error: { status: 404, message: 'No such model' } })
    expect(await generateImage('A door')).toMatchObject({ ok: true, model: 'gpt-image-1.5' })
    model.plan(ASKED, { error: { status: 500, message: 'Out of paint' } })
    expect(await generateImage('A door')).toEqual({ ok: false, error: 'Out of paint' })

    // The answer would take a minute, but the caller's signal ends after 300 ms. That signal is
    // looked at before the limit of 3 minutes, hence 'Stopped.' and not the message about time.
    model.plan(ASKED, { afterMs: 60_000 })
    expect(await generateImage('A door', { signal: within(300) })).toEqual({
      ok: false,
      error: 'Stopped.',
    })
  })

  test('without any model, nobody is paid in vain', async () => {
    await testServices()
    expect(await checkImageModels()).toMatchObject({
      error: { code: 'no_images', message: expect.stringMatching(/Connect ChatGPT, upload a logo .* ask/) },
    })
    // `hasNoModel` is set only when every image model was answered with 404 in the same attempt.
    expect(await generateImage('A door')).toEqual({
      ok: false,
      error: 'This server has no AI models.',
      hasNoModel: true,
    })
  })
})

describe('with another gateway', () => {
  interface Given {
    status?: number
    type?: string
    body: unknown
  }

  /** Gives the keys and the models of the requests. */
  async function gateway(...answers: Given[]) {
    const asked: string[] = []
    const agents = await testAgents([], {
      async gateway(request, response, path) {
        if (path !== '/v1/images/generations') return
        const { model } = (await new Response(request as unknown as ReadableStream).json()) as {
          model: string
        }
        asked.push(`${request.headers.authorization?.replace('Bearer gateway-', '')} ${model}`)
        // Each image request uses up one answer. Once the queue is empty the gateway answers 200
        // with an empty object, which counts as no image.
        const { status = 200, type = 'application/json', body } = answers.shift() ?? { body: {} }
        response.writeHead(status, { 'content-type': type })
        response.end(typeof body === 'string' ? body : JSON.stringify(body))
      },
    })
    return { ...agents, asked }
  }

  // Every event follows a sign of life in a block of its own. Such a block has no `data:` line, so
  // it must never be taken for the last event.
  const stream = (...events: string[]): Given => ({
    type: 'text/event-stream; charset=utf-8',
    body: events.map(event => `: alive\r\n\r\ndata: ${event}\r\n\r\n`).join(''),
  })
  // The picture inside the answer wins over the address, so nothing is downloaded.
  const drawn = { data: [{ b64_json: PNG.toString('base64'), url: 'https://example.com/other.png' }] }
  const no = (status: number, message = `No ${status}`) => ({ status, body: { error: { message } } })
  const FIRST = 'gpt-image-2'
  const SECOND = 'gpt-image-1.5'

  // The columns are the gateway's answers, the error (null when it draws) and the requests
  // expected. With [404, 401, 401], the first model is unknown, the second gets the key refused,
  // and the new key is refused at the first model again. That ends the second and last attempt,
  // and 'No 404' is reported because a 401 never replaces the message.
  test.each<[string, Given[], string | null, string[]]>([
    [
      'an old key is changed for a new one',
      [no(401), { body: drawn }],
      null,
      [`key-1 ${FIRST}`, `key-2 ${FIRST}`],
    ],
    [
      'a key that is never accepted',
      [no(404), no(401), no(401)],
      'No 404',
      [`key-1 ${FIRST}`, `key-1 ${SECOND}`, `key-2 ${FIRST}`],
    ],
    ['no model that knows it', [no(400), no(422)], 'No 422', [`key-1 ${FIRST}`, `key-1 ${SECOND}`]],
    ['an error without a word', [{ status: 503, body: '<html>' }], 'The Plovin Platform answered 503.', []],
    ['no picture', [{ body: { data: [] } }], 'The Plovin Platform returned no image.', []],
    [
      'a picture that anybody on the way could change',
      [{ body: { data: [{ url: 'http://example.com/mark.png' }] } }],
      'The Plovin Platform returned no image.',
      [],
    ],
    ['a stream', [stream('{"ok":false}', JSON.stringify({ ok: true, data: drawn }))], null, []],
    [
      'a stream that ends in a refused key',
      [stream('{"ok":false,"status":401}'), { body: drawn }],
      null,
      [`key-1 ${FIRST}`, `key-2 ${FIRST}`],
    ],
    [
      'a stream with an error within an error',
      [stream(JSON.stringify({ ok: false, error: '{"error":{"message":"Too dark"}}' }))],
      'Too dark',
      [],
    ],
    ['a stream with a plain error', [stream('{"ok":false,"error":"Too dark"}')], 'Too dark', []],
    ['a stream without an end', [stream('[DONE]')], 'The Plovin Platform answered 502.', []],
  ])('%s', async (_, answers, error, requests) => {
    const { asked } = await gateway(...answers)
    const result = await generateImage('A door')
    expect(result).toEqual(error ? { ok: false, error } : { ok: true, png: PNG, model: FIRST })
    // An empty list means that the requests don't matter to the case, not that there were none.
    if (requests.length) expect(asked).toEqual(requests)
  })

  test('a picture that lies elsewhere is fetched without the key, and not without end', async () => {
    const address = 'https://pictures.example.com/mark.png'
    await gateway(...Array(2).fill({ body: { data: [{ url: address }] } }))
    // Taken before the spy is set, or the mock would call itself for the gateway's address.
    const real = fetch
    let sent: RequestInit | undefined
    let size = 8
    const spy = vi.spyOn(globalThis, 'fetch').mockImplementation((url, init) => {
      if (url !== address) return real(url, init)
      sent = init
      // `size` is read at each call. 30,000,000 bytes come as 30 pieces, and the download gives up
      // at the 21st, when 21,000,000 exceeds the limit of 20,971,520.
      const piece = new Uint8Array(Math.min(size, 1_000_000))
      const pieces = Array(Math.ceil(size / piece.length)).fill(piece)
      return Promise.resolve(new Response(Readable.toWeb(Readable.from(pieces)) as ReadableStream))
    })
    onTestFinished(() => spy.mockRestore())
    expect(await generateImage('A door')).toMatchObject({ ok: true, png: Buffer.alloc(8) })
    // The gateway's key travels in a header, so no headers means that the other server doesn't get
    // it.
    expect(sent?.headers).toBeUndefined()
    size = 30_000_000
    expect(await generateImage('A door')).toMatchObject({ error: 'The Plovin Platform returned no image.' })
  })

  test.each([
    ['https://files.example.com/mark.png', { ok: true }],
    ['http://127.0.0.1:1/stop', { ok: false }],
  ])('a picture that has moved to %s', async (location, result) => {
    await gateway({ body: { data: [{ url: 'https://pictures.example.com/mark.png' }] } })
    const real = fetch
    const asked: string[] = []
    // Behaves like `fetch`: unless redirects are left to the caller, it follows them itself. A
    // download that stopped asking for 'manual' would therefore reach the local address and show
    // up in `asked`.
    const spy = vi.spyOn(globalThis, 'fetch').mockImplementation(async (url, init) => {
      if (!/example|:1\//.test(String(url))) return real(url, init)
      asked.push(String(url))
      if (url === location) return new Response(PNG)
      // Left to itself, it goes wherever it is sent.
      return init?.redirect === 'manual'
        ? new Response(null, { status: 302, headers: { location } })
        : fetch(location, init)
    })
    onTestFinished(() => spy.mockRestore())
    expect(await generateImage('A door')).toMatchObject(result)
    // The result alone wouldn't tell whether the refused address had been requested before the
    // download failed.
    expect(asked.includes(location)).toBe(result.ok)
  })

  test('who draws is one of the models that are asked for', async () => {
    await testAgents([], { models: ['m1', 'gpt-image-2'] })
    expect(await checkImageModels()).toMatchObject({ ok: true })
    // A name that merely contains 'image' isn't enough: the id must be one of `IMAGE_MODELS`.
    await testAgents([], { models: ['m1', 'image-reader'] })
    expect(await checkImageModels()).toMatchObject({ error: { code: 'no_images' } })
    // The catalog itself can be read, so the refusal above comes from the models in it.
    expect((await fetchCatalog()).ok).toBe(true)
  })
})
