// Starts the models for one test.

import { mkdtempSync, rmSync } from 'node:fs'
import type { ServerResponse } from 'node:http'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { onTestFinished } from 'vitest'
import { readCalls } from '../log'
import { startWebDoubles } from '../web'
import { makeModel } from './index'

/** `address` is for the gateway, `PLOVIN_MODELS_URL`. The list of models has names alone, as most servers'. */
export async function startModel() {
  const folder = mkdtempSync(join(tmpdir(), 'model-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const log = join(folder, 'calls.jsonl')
  const model = makeModel(log)
  const list = (response: ServerResponse) => {
    response.writeHead(200, { 'content-type': 'application/json' })
    response.end(JSON.stringify({ data: [{ id: 'm1' }] }))
  }
  const web = await startWebDoubles(log, {
    model: (request, response, path) =>
      path === '/v1/models' ? list(response) : model.serve(request, response, path),
  })
  onTestFinished(() => web.close())
  return { ...model, address: web.address('model'), asked: () => readCalls(log) }
}
