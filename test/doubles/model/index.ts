// A language model on loopback. It says what a test has planned, in the four interfaces that coding agents speak, so
// that the real programs run whole turns without a network.

import type { ServerResponse } from 'node:http'
import { text as readText } from 'node:stream/consumers'
import { recordCall } from '../log'
import { makePlans, type Plans } from '../plans'
import type { Serve } from '../web'
import { type Interface, interfaceOf } from './interfaces'

/** What the model says to one request. With a tool call the agent comes back with the tool's result. */
export interface Reply {
  text?: string
  call?: { tool: string; input: Record<string, unknown> }
  /** In place of everything else. */
  error?: { status: number; message: string }
  /** The connection breaks off after the first half of the answer. */
  breaksOff?: boolean
  /** How long the model thinks. */
  afterMs?: number
}

export interface ModelDouble {
  /** For the web doubles. Each agent adds the path of its interface to the address that it is given. */
  serve: Serve
  /** A call reads "POST /v1/messages ", and then what the agent said last. */
  plan: Plans<Reply>['plan']
}

/** Requests without tools, with which agents name their sessions and the like, use up no planned reply. */
export function makeModel(log: string): ModelDouble {
  const plans = makePlans<Reply>()
  const serve: Serve = async (request, response, path) => {
    const face = interfaceOf(path)
    if (!face) return
    const body = JSON.parse((await readText(request)) || '{}')
    const call = `${request.method} ${path} ${face.lastText(body)}`
    const { authorization, 'x-api-key': apiKey, 'x-goog-api-key': googleKey } = request.headers
    const key = authorization?.replace(/^Bearer /i, '') ?? apiKey ?? googleKey
    const planned = body.tools?.length ? plans.take(call) : undefined
    recordCall(log, { double: 'model', call, key, body })
    await answer(face, response, planned ?? { text: 'Done.' }, body)
  }
  return { serve, plan: plans.plan }
}

async function answer(face: Interface, response: ServerResponse, reply: Reply, body: { model?: string }) {
  if (reply.afterMs) await new Promise(resolve => setTimeout(resolve, reply.afterMs))
  if (reply.error) {
    const { status, message } = reply.error
    response.writeHead(status, { 'content-type': 'application/json' })
    response.end(JSON.stringify({ type: 'error', error: { type: 'api_error', code: status, message } }))
    return
  }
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
