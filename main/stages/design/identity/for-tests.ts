// For the tests of stage 03: an image model behind the gateway, and what the user does on the stage's screen.

import { vi } from 'vitest'
import type { ModelServer } from '../../../../services/gateway/models'
import type { ModelDouble } from '../../../../test/doubles/model'
import { startModel } from '../../../../test/doubles/model/start'
import type { Result } from '../../../core/result'
import { must } from '../../../session/for-tests'
import type { TestStages } from '../../for-tests'
import { stage03 } from './operations'
import type { Stage03View } from './records'

export interface ImageModel extends ModelDouble {
  models: ModelServer
  /** What it was asked to draw. */
  prompts(): string[]
}

export async function imageModel(...names: string[]): Promise<ImageModel> {
  const model = await startModel(names.length ? names : undefined)
  const asked = () => model.calls().filter(({ call }) => call.startsWith(DRAW))
  return {
    ...model,
    models: { address: model.address, key: '' },
    prompts: () => asked().map(({ call }) => call.slice(DRAW.length)),
  }
}

const DRAW = 'POST /v1/images/generations '

/** The view once the work that the operation has begun is over. */
export async function done(t: TestStages, operation: Promise<Result<Stage03View>>): Promise<Stage03View> {
  must(await operation)
  await vi.waitFor(
    () => {
      if (stage03.peek(t.id)?.working) throw new Error('It goes on.')
    },
    { interval: 20 },
  )
  return stage03.peek(t.id)!
}

/** The application has ended and is there again. */
export const restart = (t: TestStages) => stage03.forget(t.id)

/** Approves what the screen shows. */
export const approve = (t: TestStages) => stage03.approve(t.id, stage03.peek(t.id)?.approves?.mark ?? '')
