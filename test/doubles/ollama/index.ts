// An Ollama server on loopback, with models that a test may change at any time. Agents talk to them as to any other
// model double.
//
//   const ollama = await startOllama(log)
//   onTestFinished(() => ollama.close())
//   PLOVIN_OLLAMA_URL = ollama.url

import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { makeModel } from '../model'
import { makePlans, type Plans } from '../plans'

export interface ServedModel {
  name: string
  tools?: boolean
  /** In tokens. */
  context?: number
  size?: number
  /** "2026-03-01T10:00:00Z" */
  modified?: string
  /** The model runs in Ollama's cloud. */
  remote?: boolean
  /** The model is in memory, with so many tokens of context. */
  loaded?: number
}

export interface OllamaDouble {
  url: string
  models: ServedModel[]
  /** Who comes without this key is refused. */
  key: string | null
  /** "POST /api/show", in order. */
  calls: string[]
  /** The next such call is answered with this status and text, or not at all. */
  plan: Plans<{ status: number; text?: string } | 'silence'>['plan']
  close(): Promise<void>
}

export const CODER: ServedModel = {
  name: 'qwen3-coder:30b',
  tools: true,
  context: 262_144,
  size: 18_556_699_648,
  modified: '2026-03-01T10:00:00Z',
}
export const EMBEDDER: ServedModel = { name: 'nomic-embed-text', context: 2048, size: 274_302_450 }

/** The log takes what agents say to the models. */
export async function startOllama(log: string): Promise<OllamaDouble> {
  const model = makeModel(log)
  const plans = makePlans<{ status: number; text?: string } | 'silence'>()
  const server = createServer(async (request, response) => {
    const { method, url: path = '', headers } = request
    const call = `${method} ${path}`
    const answer = (status: number, body: unknown) => {
      response.writeHead(status, { 'content-type': 'application/json' })
      response.end(typeof body === 'string' ? body : JSON.stringify(body))
    }
    double.calls.push(call)
    const planned = plans.take(call)
    if (planned === 'silence') return
    if (planned) return answer(planned.status, planned.text ?? { error: 'As planned' })
    if (double.key && headers.authorization !== `Bearer ${double.key}`) {
      return answer(401, { error: 'unauthorized' })
    }
    if (path.startsWith('/v1/')) return model.serve(request, response, path)
    if (call === 'GET /api/version') return answer(200, { version: '0.12.6' })
    if (call === 'GET /api/tags') return answer(200, { models: double.models.map(tagOf) })
    if (call === 'GET /api/ps') {
      const running = double.models.filter(({ loaded }) => loaded)
      return answer(200, { models: running.map(each => ({ ...tagOf(each), context_length: each.loaded })) })
    }
    if (call === 'POST /api/show') {
      const { model: name } = JSON.parse(Buffer.concat(await request.toArray()).toString())
      const found = double.models.find(each => each.name === name)
      return found ? answer(200, detailsOf(found)) : answer(404, { error: `model '${name}' not found` })
    }
    answer(404, '404 page not found')
  })
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve))
  const double: OllamaDouble = {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    models: [CODER, EMBEDDER],
    key: null,
    calls: [],
    plan: plans.plan,
    close: () =>
      new Promise(resolve => {
        server.close(() => resolve())
        server.closeAllConnections()
      }),
  }
  return double
}

const tagOf = ({ name, size, modified, remote, context, tools }: ServedModel) => ({
  name,
  model: name,
  // A model that has changed has another one.
  digest: `${name}-${context}-${tools}`,
  size,
  modified_at: modified,
  ...(remote && { remote_host: 'https://ollama.com:443' }),
  details: { family: 'qwen3', parameter_size: '30B', quantization_level: 'Q4_K_M' },
})

const detailsOf = ({ tools, context }: ServedModel) => ({
  capabilities: tools ? ['completion', 'tools'] : ['embedding'],
  model_info: { 'general.architecture': 'qwen3', 'qwen3.context_length': context },
})
