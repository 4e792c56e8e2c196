// Starts the models for one test, with a server of their own that also lists them.

import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { onTestFinished } from 'vitest'
import { readCalls } from '../log'
import { startWebDoubles } from '../web'
import { IMAGES_PATH, makeModel, sendJson } from './index'

/**
 * `address` is for `PLOVIN_MODELS_URL`, `plan` says what the models answer, and `calls` lists what they were asked.
 * `names` are the models that the server has: pictures are drawn only when one of them is for images. Whatever its
 * name, a model says the same.
 */
export async function startModel(names: readonly string[] = ['m1', 'gpt-image-2', 'gpt-image-1.5']) {
  const folder = mkdtempSync(join(tmpdir(), 'model-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const log = join(folder, 'calls.jsonl')
  const model = makeModel(log)

  const hasImages = names.some(name => name.includes('image'))
  const web = await startWebDoubles(log, {
    model(request, response, path) {
      // As most servers, it tells nothing of its models but their names.
      if (path === '/v1/models') return sendJson(response, 200, { data: names.map(id => ({ id })) })
      if (path !== IMAGES_PATH || hasImages) return model.serve(request, response, path)
      sendJson(response, 404, { error: { message: 'The model does not exist.' } })
    },
  })
  onTestFinished(() => web.close())
  return { ...model, address: web.address('model'), calls: () => readCalls(log) }
}
