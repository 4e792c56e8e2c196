// Words read aloud, by a double of the server that the gateway passes requests on to.

import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { json } from 'node:stream/consumers'
import { expect, onTestFinished, test, vi } from 'vitest'
import { cachedGatewayKey } from '../../session'
import { testServices } from '../../session/for-tests'
import { speak, speakableText, userFacingError } from './speech'

interface Answer {
  status?: number
  type?: string
  body?: string
}

async function speaker() {
  const asked: { path?: string; body: unknown }[] = []
  const answers: Answer[] = []
  const server = createServer(async (request, response) => {
    asked.push({ path: request.url, body: await json(request) })
    const { status = 200, type = 'audio/mpeg; rate=44100', body = 'sound' } = answers.shift() ?? {}
    response.writeHead(status, { 'content-type': type }).end(body)
  })
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve))
  onTestFinished(() => void server.close())
  const { port } = server.address() as AddressInfo
  const services = await testServices({ models: { address: `http://127.0.0.1:${port}/v1`, key: 'operator' } })
  return { ...services, asked, answers }
}

test('a reply is spoken once, and heard again without a request', async () => {
  const t = await speaker()
  const clip = { mime: 'audio/mpeg', audio: Buffer.from('sound').toString('base64') }
  expect(await speak('# Done\n\nThe `SPEC` is **there**.')).toMatchObject({ ok: true, data: clip })
  expect(await speak('Done The SPEC is there.')).toMatchObject({ ok: true, data: clip })
  expect(t.asked).toEqual([
    {
      path: '/v1/audio/speech',
      body: {
        model: 'eleven-multilingual-v2',
        input: 'Done The SPEC is there.',
        voice: 'george',
        response_format: 'mp3',
      },
    },
  ])
  expect(await speak('```\nconst a = 1\n```')).toMatchObject({ error: { message: 'Nothing to read aloud.' } })
  expect(t.asked).toHaveLength(1)
  for (let count = 0; count < 32; count++) await speak(`Number ${count}`)
  await speak('Done The SPEC is there.')
  expect(t.asked).toHaveLength(34)
})

test('what goes wrong is said in words, and can be tried again', async () => {
  const t = await speaker()
  const failed = async (...answers: Answer[]) => {
    t.answers.push(...answers)
    const spoken = await speak('Will it work?')
    return spoken.ok ? null : [spoken.error.code, spoken.error.message]
  }
  expect(await failed({ type: 'application/json', body: '{"error":{"message":"Quota used up."}}' })).toEqual([
    'speech_failed',
    'Quota used up.',
  ])
  expect(await failed({ body: '' })).toEqual(['speech_failed', 'The Plovin Platform returned no audio.'])
  // The key isn't valid any more: a new one is fetched, once.
  const { fetch } = globalThis
  let refusals = 2
  const gateway = vi
    .spyOn(globalThis, 'fetch')
    .mockImplementation(async (url, init) =>
      String(url).endsWith('/audio/speech') && refusals-- > 0
        ? new Response('', { status: 401 })
        : fetch(url, init),
    )
  expect(await failed()).toEqual(['speech_failed', 'Your Plovin session expired. Sign in again.'])
  expect(cachedGatewayKey()).toBeNull()
  refusals = 1
  expect(await failed()).toBeNull()
  gateway.mockRestore()
  await t.stop()
  expect(await speak('And now?')).toMatchObject({ error: { message: 'Couldn’t reach the Plovin Platform.' } })
  expect(cachedGatewayKey()).toBeTruthy()
})

const DOWN = 'The Plovin Platform couldn’t generate speech. Try again in a moment.'

test.each([
  [502, 'x'.repeat(500), {}, DOWN],
  [503, '{}', { error: 'Back at noon.' }, 'Back at noon.'],
  [500, '', {}, DOWN],
  [400, '', {}, 'The Plovin Platform answered 400.'],
  [400, '{}', { error: { message: 'litellm.APIConnectionError: x' } }, DOWN],
])('a %s with %.10s is told as it should be', (status, raw, body, words) =>
  expect(userFacingError(status, raw, body)).toBe(words),
)

test('marks, links and code aren’t spoken', () => {
  const text = '## Two things\n\n- See [the plan](https://a.b/c_d) ![x](y)\n2. `read_me.md` ~~is~~ __ready__'
  expect(speakableText(text)).toBe('Two things See the plan readme.md is ready')
  expect(speakableText('a'.repeat(12_000))).toHaveLength(10_000)
})
