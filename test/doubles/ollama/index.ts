// An Ollama server on loopback. It tells its version, which models it has, what they can do and which are in memory; a
// test may change all of it at any time. Agents talk to its models as to those of `../model`: they say what a test has
// planned. Models can't be downloaded, loaded or removed.
//
//   const ollama = await startOllama(log)
//   onTestFinished(() => ollama.close())
//   PLOVIN_OLLAMA_URL = ollama.url

import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { closeServer } from '../listen'
import { makeModel } from '../model'
import { makePlans, type Plans } from '../plans'

export interface ServedModel {
  name: string
  /** Whether it can use tools. Models that can't are for embeddings alone. */
  tools?: boolean
  /** How much it could take at once, in tokens. */
  context?: number
  /** In bytes. */
  size?: number
  /** "2026-03-01T10:00:00Z" */
  modified?: string
  /** The model runs in Ollama's cloud. */
  remote?: boolean
  /** How much it takes at once now, in tokens. Without it, the model isn't in memory. */
  loaded?: number
}

/** An HTTP status with its text, or no answer at all. */
type PlannedAnswer = { status: number; text?: string } | 'silence'

export interface OllamaDouble {
  url: string
  models: ServedModel[]
  /** Who comes without this key is refused. Null: everybody is let in. */
  key: string | null
  /** "POST /api/show", in order. */
  calls: string[]
  /** What such a call gets in place of its usual answer. */
  plan: Plans<PlannedAnswer>['plan']
  close(): Promise<void>
}

/** A model that agents can work with, and one that they can't. The server has both at the beginning. */
export const CODER: ServedModel = {
  name: 'qwen3-coder:30b',
  tools: true,
  context: 262_144,
  size: 18_556_699_648,
  modified: '2026-03-01T10:00:00Z',
}
export const EMBEDDER: ServedModel = { name: 'nomic-embed-text', context: 2048, size: 274_302_450 }

/** `log`: the file that takes what agents say to the models. */
export async function startOllama(log: string): Promise<OllamaDouble> {
  const model = makeModel(log)
  const plans = makePlans<PlannedAnswer>()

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
    if (call === 'GET /api/tags') return answer(200, { models: double.models.map(describe) })
    if (call === 'GET /api/ps') {
      const inMemory = double.models.filter(({ loaded }) => loaded)
      return answer(200, {
        models: inMemory.map(each => ({ ...describe(each), context_length: each.loaded })),
      })
    }
    if (call === 'POST /api/show') {
      const { model: name } = JSON.parse(Buffer.concat(await request.toArray()).toString())
      const shown = double.models.find(each => each.name === name)
      if (!shown) return answer(404, { error: `model '${name}' not found` })
      return answer(200, describeAbilities(shown))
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
    close: () => closeServer(server),
  }
  return double
}

const describe = ({ name, size, modified, remote, context, tools }: ServedModel) => ({
  name,
  model: name,
  // Another one when the model has changed, as a real digest would be.
  digest: `${name}-${context}-${tools}`,
  size,
  modified_at: modified,
  ...(remote && { remote_host: 'https://ollama.com:443' }),
  details: { family: 'qwen3', parameter_size: '30B', quantization_level: 'Q4_K_M' },
})

const describeAbilities = ({ tools, context }: ServedModel) => ({
  capabilities: tools ? ['completion', 'tools'] : ['embedding'],
  model_info: { 'general.architecture': 'qwen3', 'qwen3.context_length': context },
})
