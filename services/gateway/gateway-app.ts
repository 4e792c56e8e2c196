// The gateway to AI models. It has none of its own: an operator may name one server that has, and what agents ask is
// passed on there in a stream, with the operator's key in place of the person's.

import { ReadableStream as NodeStream } from 'node:stream/web'
import { type Context, Hono } from 'hono'
import { holderOfKey } from '../accounts/gateway-keys'
import type { House } from '../house'
import type { ModelServer } from './models'

/** The routes that agents and the application use. Anything else that the operator's key opens stays closed. */
const MODEL_ROUTES = [
  '/v1/chat/completions',
  '/v1/responses',
  '/v1/messages',
  '/v1/messages/count_tokens',
  '/v1/images/generations',
  '/v1/audio/speech',
]
const REQUEST_HEADERS = [
  'content-type',
  'accept',
  'user-agent',
  'anthropic-version',
  'anthropic-beta',
  'openai-beta',
]
const ANSWER_HEADERS = ['content-type', 'retry-after', 'request-id', 'x-request-id']

/** Tells a proxy in front of this server to pass on at once what a model has said so far. */
const UNBUFFERED: [string, string] = ['x-accel-buffering', 'no']

/** In characters. Longer messages of the model server are cut off. */
const MESSAGE_LENGTH = 280

interface Asked {
  Variables: {
    /** Why whoever asks isn't let in any more. Null: they still are. */
    lookAgain: () => Promise<Response | null>
  }
}

export function gatewayApp(house: House): Hono<Asked> {
  const app = new Hono<Asked>()

  app.use(async (c, next) => {
    const lookAgain = () => refusalOf(house, c)
    const refusal = await lookAgain()
    if (refusal) return refusal
    c.set('lookAgain', lookAgain)
    await next()
  })

  app.get('/v1/models-list', async c => {
    if (!house.models) return c.json([])
    const models = await passOn(c, house.models, '/v1/models-list')
    // Most servers know only the plain list, which doesn't tell what a model can do.
    return models.status === 404 ? plainList(c, house.models) : models
  })

  app.on('POST', MODEL_ROUTES, c =>
    house.models
      ? passOn(c, house.models, c.req.path + new URL(c.req.url).search)
      : refuse(c, 404, 'This server has no AI models.'),
  )
  app.notFound(c => refuse(c, 404, 'This server has no AI models for that.'))
  return app
}

async function refusalOf(house: House, c: Context): Promise<Response | null> {
  const key = /^Bearer (\S+)$/i.exec(c.req.header('authorization') ?? '')?.[1]
  const holder = key ? await holderOfKey(house, key) : null
  // Clients fetch their key again when they get this status, so nothing else may answer with it.
  if (!holder) return refuse(c, 401, 'This gateway key isn’t known here.')
  return holder.isMember ? null : refuse(c, 403, 'Only members of the workspace can use its AI models.')
}

/** Sends the request to the server with the AI models, and its answer back as it comes. */
async function passOn(c: Context<Asked>, models: ModelServer, path: string): Promise<Response> {
  const headers = new Headers(pick(c.req.raw.headers, REQUEST_HEADERS))
  if (models.key) {
    headers.set('authorization', `Bearer ${models.key}`)
    headers.set('x-api-key', models.key)
  }
  let refusal: Response | null = null
  /** The request may take an hour to arrive. Without its end, the models don't answer. */
  async function* untilRefused(body: AsyncIterable<Uint8Array>) {
    yield* body
    refusal = await c.get('lookAgain')()
    if (refusal) throw new Error('Removed meanwhile')
  }
  const { body } = c.req.raw
  let answer: Response
  try {
    answer = await fetch(models.address.replace(/\/v1$/, '') + path, {
      method: c.req.method,
      headers,
      signal: c.req.raw.signal,
      redirect: 'error',
      ...(body && { body: NodeStream.from(untilRefused(body)), duplex: 'half' }),
    } as RequestInit)
  } catch (error) {
    if (refusal) return refusal
    if (!c.req.raw.signal.aborted) console.error('[services] models', error)
    return refuse(c, 502, 'The server with the AI models didn’t answer.')
  }

  if (answer.ok) {
    const headers = [...pick(answer.headers, ANSWER_HEADERS), UNBUFFERED]
    const body = answer.body && NodeStream.from(untilHungUp(answer.body, c.req.raw.signal))
    return new Response(body as ReadableStream | null, { status: answer.status, headers })
  }

  const failure = await answer.json().catch(() => null)
  if (answer.status === 401 || answer.status === 403) {
    return refuse(c, 502, 'The server with the AI models refused this server’s key. Tell its operator.')
  }
  const { message, ...details } = failure?.error ?? {}
  const retryAfter = answer.headers.get('retry-after')
  if (retryAfter) c.header('retry-after', retryAfter)
  return refuse(
    c,
    answer.status,
    message ?? `The server with the AI models answered ${answer.status}.`,
    details,
  )
}

/** Passes on what a model says. When its client hangs up, as with an agent that is stopped, that is no failure of the server. */
async function* untilHungUp(answer: AsyncIterable<Uint8Array>, signal: AbortSignal) {
  try {
    yield* answer
  } catch (error) {
    if (!signal.aborted) throw error
  }
}

/** The models of a server that has only the usual list. All of them are taken to be able to use tools. */
async function plainList(c: Context<Asked>, models: ModelServer): Promise<Response> {
  const plain = await passOn(c, models, '/v1/models')
  if (!plain.ok) return plain
  const { data } = (await plain.json()) as { data?: object[] }
  return c.json((data ?? []).map(model => ({ supports_tool_use: true, ...model })))
}

const refuse = (c: Context, status: number, message: string, details: object = {}) =>
  c.json(
    { type: 'error', error: { ...details, message: String(message).slice(0, MESSAGE_LENGTH) } },
    status as 400,
  )

const pick = (headers: Headers, names: string[]) =>
  names.flatMap((name): [string, string][] => {
    const value = headers.get(name)
    return value === null ? [] : [[name, value]]
  })
