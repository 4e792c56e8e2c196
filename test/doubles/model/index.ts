// The models that agents and the application talk to. The language model speaks the four interfaces that coding agents
// know, so that the real programs can run whole turns without a network. It doesn't think: it says what a test has
// planned, and otherwise "Done.". The image model draws the same simple mark each time, in the colors that the prompt
// names.

import type { ServerResponse } from 'node:http'
import { text as readText } from 'node:stream/consumers'
import { setTimeout as wait } from 'node:timers/promises'
import { picture } from '../agents/picture.mjs'
import { recordCall } from '../log'
import { makePlans, type Plans } from '../plans'
import type { Serve } from '../web'
import { apiAt, type LanguageModelApi } from './interfaces'

/** What the model answers to one request. */
export interface Reply {
  text?: string
  /** A tool that the agent is to use: it sends the result with its next request, which needs a reply of its own. */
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
  /** From the image model, in place of its mark. */
  picture?: { b64_json: string } | { url: string }
  /** How long the model thinks before it answers. */
  afterMs?: number
}

export interface ModelDouble {
  /** For `startWebDoubles`. Each agent adds the path of its interface to the address that it is given. */
  serve: Serve
  /**
   * A call reads "POST /v1/messages " and then the last thing that the agent has said, or what is to be drawn. Agents
   * also send requests without tools, to name a session for example: these get "Done." and use up no planned reply.
   */
  plan: Plans<Reply>['plan']
}

export const IMAGES_PATH = '/v1/images/generations'

/** By how much a color of a drawn mark may be off. */
const NOISE = 6

/** `log`: the file that takes every request, with the key that came along. */
export function makeModel(log: string): ModelDouble {
  const plans = makePlans<Reply>()
  const serve: Serve = async (request, response, path) => {
    const api = apiAt(path)
    const isDrawing = path === IMAGES_PATH
    if (!api && !isDrawing) return

    const body = JSON.parse((await readText(request)) || '{}')
    const call = `${request.method} ${path} ${api ? api.lastText(body) : body.prompt}`
    const { authorization, 'x-api-key': apiKey, 'x-goog-api-key': googleKey } = request.headers
    const key = authorization?.replace(/^Bearer /i, '') ?? apiKey ?? googleKey
    const planned = isDrawing || body.tools?.length ? plans.take(call) : undefined
    recordCall(log, { double: 'model', call, key, body })

    if (planned?.afterMs) await wait(planned.afterMs)
    if (planned?.error) refuse(response, planned.error)
    else if (api) answer(response, api, planned ?? { text: 'Done.' }, body.model)
    else sendPicture(response, planned?.picture ?? markFor(body.prompt))
  }
  return { serve, plan: plans.plan }
}

/** White is only the ground that the mark is drawn on. */
function markFor(prompt: string) {
  const colors = (prompt.match(/#[\da-f]{6}\b/gi) ?? []).filter(hex => !/^#f{6}$/i.test(hex))
  return { b64_json: picture(colors.length ? colors : ['#111111'], NOISE).toString('base64') }
}

export function sendJson(response: ServerResponse, status: number, body: object): void {
  response.writeHead(status, { 'content-type': 'application/json' })
  response.end(JSON.stringify(body))
}

const sendPicture = (response: ServerResponse, image: object) =>
  sendJson(response, 200, { created: 1, data: [image] })

const refuse = (response: ServerResponse, { status, message }: NonNullable<Reply['error']>) =>
  sendJson(response, status, { type: 'error', error: { type: 'api_error', code: status, message } })

/** Language models answer with a stream of events. */
function answer(response: ServerResponse, api: LanguageModelApi, reply: Reply, model = 'test-model') {
  const events = api.events(reply, model)
  const sentEvents = reply.breaksOff ? events.slice(0, Math.ceil(events.length / 2)) : events
  response.writeHead(200, { 'content-type': 'text/event-stream' })
  for (const event of sentEvents) {
    const name = (event as { type?: string }).type
    response.write(`${name ? `event: ${name}\n` : ''}data: ${JSON.stringify(event)}\n\n`)
  }
  if (reply.breaksOff) response.destroy()
  else response.end(api.end ?? '')
}
