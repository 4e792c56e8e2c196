// The models of an operator, on loopback. The language model says what a test has planned, in the four interfaces that coding
// agents speak, so that the real programs run whole turns without a network. The image model draws marks.

import type { ServerResponse } from 'node:http'
import { text as readText } from 'node:stream/consumers'
import { picture } from '../agents/picture.mjs'
import { recordCall } from '../log'
import { makePlans, type Plans } from '../plans'
import type { Serve } from '../web'
import { type Interface, interfaceOf } from './interfaces'

/** What the model says to one request. With a tool call the agent comes back with the tool's result. */
export interface Reply {
  text?: string
  call?: {
    tool: string
    input: Record<string, unknown>
    /** Where Codex puts the tools of an MCP server. */
    namespace?: string
  }
  /** In place of everything else. */
  error?: { status: number; message: string }
  /** The connection breaks off after the first half of the answer. */
  breaksOff?: boolean
  /** For an image model, in place of a mark in the colors that the prompt names. */
  picture?: { b64_json: string } | { url: string }
  /** How long the model thinks. */
  afterMs?: number
}

export interface ModelDouble {
  /** For the web doubles. Each agent adds the path of its interface to the address that it is given. */
  serve: Serve
  /** A call reads "POST /v1/messages ", and then what the agent said last, or what is to be drawn. */
  plan: Plans<Reply>['plan']
}

/** Requests without tools, with which agents name their sessions and the like, use up no planned reply. */
export function makeModel(log: string): ModelDouble {
  const plans = makePlans<Reply>()
  const serve: Serve = async (request, response, path) => {
    const face = interfaceOf(path)
    const draws = path === '/v1/images/generations'
    if (!face && !draws) return
    const body = JSON.parse((await readText(request)) || '{}')
    const call = `${request.method} ${path} ${face ? face.lastText(body) : body.prompt}`
    const { authorization, 'x-api-key': apiKey, 'x-goog-api-key': googleKey } = request.headers
    const key = authorization?.replace(/^Bearer /i, '') ?? apiKey ?? googleKey
    const planned = draws || body.tools?.length ? plans.take(call) : undefined
    recordCall(log, { double: 'model', call, key, body })
    if (planned?.afterMs) await new Promise(resolve => setTimeout(resolve, planned.afterMs))
    if (planned?.error) refuse(response, planned.error)
    else if (face) answer(face, response, planned ?? { text: 'Done.' }, body)
    else draw(response, planned?.picture ?? markOf(body.prompt))
  }
  return { serve, plan: plans.plan }
}

const NOISE = 6

function markOf(prompt: string) {
  const colors = (prompt.match(/#[\da-f]{6}\b/gi) ?? []).filter(hex => !/^#f{6}$/i.test(hex))
  return { b64_json: picture(colors.length ? colors : ['#111111'], NOISE).toString('base64') }
}

const sendJson = (response: ServerResponse, status: number, body: object) => {
  response.writeHead(status, { 'content-type': 'application/json' })
  response.end(JSON.stringify(body))
}

const draw = (response: ServerResponse, drawn: object) =>
  sendJson(response, 200, { created: 1, data: [drawn] })

const refuse = (response: ServerResponse, { status, message }: NonNullable<Reply['error']>) =>
  sendJson(response, status, { type: 'error', error: { type: 'api_error', code: status, message } })

function answer(face: Interface, response: ServerResponse, reply: Reply, body: { model?: string }) {
  const events = face.events(reply, body.model ?? 'test-model')
  response.writeHead(200, { 'content-type': 'text/event-stream' })
  const shown = reply.breaksOff ? events.slice(0, Math.ceil(events.length / 2)) : events
  for (const event of shown) {
    const name = (event as { type?: string }).type
    response.write(`${name ? `event: ${name}\n` : ''}data: ${JSON.stringify(event)}\n\n`)
  }
  if (reply.breaksOff) response.destroy()
  else response.end(face.end ?? '')
}
