// For the tests of whole releases: a product whose versions have passed the test environment and the validation.

import { expect } from 'vitest'
import { STANDARD } from '../../../../services/pipeline/template-store'
import type { DeployHost } from '../../../../test/deploy-host'
import { PATIENCE_MS } from '../../../../test/patience.mjs'
import type { Result } from '../../../core/result'
import { passedImage } from '../../../deploy/host/for-tests'
import { testStep } from '../../../deploy/steps/for-tests'
import { getProject } from '../../../session'
import { must } from '../../../session/for-tests'
import { isIdle } from '../../common/work'
import type { StagesInput } from '../../for-tests'
import { BY_HAND, PUBLIC, testedShop } from '../../test-deploy/drive/for-tests'
import { deploy } from '../operations/control'
import { approves, passesTest } from '../record/for-tests'
import type { ProductionSetupInput, Stage10View } from '../records'
import { saveSetup } from '../setup/save'
import { store } from '../store'

/** A release leads to the next iteration. */
export const LOOP: StagesInput = {
  pipelineFile: {
    content: JSON.stringify({
      apiVersion: 'plovin/v1',
      spec: {
        kind: 'loop',
        stages: STANDARD.map(stage => ({ ...stage, gate: 'approval' })),
        loop: { reentryStageId: STANDARD[1]?.id, phases: [] },
      },
    }),
  },
}

export async function validatedShop(
  host: DeployHost,
  setup: Partial<ProductionSetupInput> = {},
  input: StagesInput = BY_HAND,
) {
  const t = await testedShop(host, {}, input)
  const setUp = async (input: Partial<ProductionSetupInput>) =>
    must(await store.use(t.id, record => saveSetup(record, { hostname: PUBLIC, ...input }), { reload: true }))
  await setUp(setup)
  return {
    ...t,
    setUp,
    /** A new version of the server, as far as the release: there is an image of it, which nobody has run. Gives its version. */
    async validated(content: string): Promise<string> {
      const sha = t.commit(content)
      const project = must(await getProject(t.id))
      const tested = testStep({ project, host: host.login, checkout: { path: '', display: '' }, sha })
      passedImage(host.engine, tested, content)
      await passesTest(t.id, { imageTag: tested.plan.version, commit: sha })
      if (project.stages[7]?.status !== 'done') await approves(t.id, 8)
      await approves(t.id, 9)
      return tested.plan.version
    },
    /** What a customer gets: "200 hello" */
    buy: () => t.proxy.visit(PUBLIC),
  }
}

type Shop = Awaited<ReturnType<typeof validatedShop>>

/** Waits for the end of what goes on, and gives what is shown then. */
export async function rest({ id }: Shop): Promise<Stage10View> {
  const record = must(await store.recordOf(id))
  expect(await isIdle(record, PATIENCE_MS)).toBe(true)
  return must(store.reply(must(await store.recordOf(id, { reload: true }))))
}

export async function after(shop: Shop, answer: Promise<Result<unknown>>): Promise<Stage10View> {
  must(await answer)
  return rest(shop)
}

/** The mark of what a release would bring now. */
export async function ready(shop: Shop): Promise<string> {
  const view = must(store.reply(must(await store.recordOf(shop.id, { reload: true }))))
  return view.approves?.mark ?? ''
}

export const release = async (shop: Shop): Promise<Stage10View> =>
  after(shop, deploy(shop.id, 'DEPLOY', null, await ready(shop)))
