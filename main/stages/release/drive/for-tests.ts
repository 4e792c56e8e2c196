// For the tests of whole releases: a product whose versions have passed the test environment and the validation.

import { STANDARD } from '../../../../services/pipeline/template-store'
import type { DeployHost } from '../../../../test/deploy-host'
import { passedImage } from '../../../deploy/host/for-tests'
import { testStep } from '../../../deploy/steps/for-tests'
import { getProject } from '../../../session'
import { must } from '../../../session/for-tests'
import type { StagesInput } from '../../for-tests'
import { BY_HAND, PUBLIC, testedShop } from '../../test-deploy/drive/for-tests'
import { approves, passesTest } from '../record/for-tests'
import type { ProductionSetupInput } from '../records'
import { saveSetup } from '../setup/save'
import { store } from '../store'

/** A release leads to the next iteration. */
export const LOOP: StagesInput = {
  pipelineFile: {
    content: JSON.stringify({
      apiVersion: 'plovin/v1',
      spec: {
        ...{ kind: 'loop', stages: STANDARD.map(stage => ({ ...stage, gate: 'approval' })) },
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
    must(await store.use(t.id, r => saveSetup(r, { hostname: PUBLIC, ...input }), true))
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
