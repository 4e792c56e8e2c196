// Starts the models for one test.

import { mkdtempSync, rmSync } from 'node:fs'
import type { ServerResponse } from 'node:http'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { onTestFinished } from 'vitest'
import { readCalls } from '../log'
import { startWebDoubles } from '../web'
import { makeModel } from './index'

const IMAGES = '/v1/images/generations'

/** `address` is for the gateway, `PLOVIN_MODELS_URL`. The list of models has names alone, as most servers'. */
export async function startModel(names: readonly string[] = ['m1', 'gpt-image-2', 'gpt-image-1.5']) {
  const folder = mkdtempSync(join(tmpdir(), 'model-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const log = join(folder, 'calls.jsonl')
  const model = makeModel(log)
  const list = (response: ServerResponse) => {
    response.writeHead(200, { 'content-type': 'application/json' })
    response.end(JSON.stringify({ data: names.map(id => ({ id })) }))
  }
  const hasImages = names.some(name => name.includes('image'))
  const web = await startWebDoubles(log, {
    model(request, response, path) {
      if (path === '/v1/models') return list(response)
      if (path !== IMAGES || hasImages) return model.serve(request, response, path)
      response.writeHead(404, { 'content-type': 'application/json' })
      response.end(JSON.stringify({ error: { message: 'The model does not exist.' } }))
    },
  })
  onTestFinished(() => web.close())
  return { ...model, address: web.address('model'), asked: () => readCalls(log) }
}
