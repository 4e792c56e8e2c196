// For the tests of whole releases: a product whose versions have passed the test environment and the validation.

import type { DeployHost } from '../../../../test/deploy-host'
import { approveStage, getProject, patchRun, startRun } from '../../../session'
import { must } from '../../../session/testing'
import { isIdle } from '../../common/work'
import { BY_HAND, PUBLIC, testedShop } from '../../test-deploy/drive/testing'
import { stage08 } from '../../test-deploy/operations'
import { store as testStore } from '../../test-deploy/store'
import type { StagesInput } from '../../testing'
import type { ProductionSetupInput } from '../records'
import { saveSetup } from '../setup/save'
import { store } from '../store'

/**
 * Five minutes: how long `validated` waits for the test deployment to come to rest.
 */
export const LONG_MS = 300_000

export async function validatedShop(
  host: Pick<DeployHost, 'login' | 'sshCommand'>,
  setup: Partial<ProductionSetupInput> = {},
  input: StagesInput = BY_HAND,
) {
  const t = await testedShop(host, {}, input)
  // Takes a stage through a run without doing its work: the run is started, put up for review, and
  // only then is the stage approved.
  const approve = async (number: number) => {
    const run = must(await startRun(t.id, number, { trigger: 'user' }))
    must(await patchRun(run.id, { status: 'needs_review' }))
    must(await approveStage(t.id, number, {}))
  }
  // `input` is spread last, so a test can replace the hostname. It can also call this again later
  // to change the setup, as with `{ envRemove: ['SHOP'] }`.
  const setUp = async (input: Partial<ProductionSetupInput>) =>
    must(await store.use(t.id, r => saveSetup(r, { hostname: PUBLIC, ...input }), true))
  await setUp(setup)
  return {
    ...t,
    setUp,
    /** A new version of the server, as far as the release. Gives its version. */
    async validated(content: string): Promise<string> {
      const commit = t.commit(content)
      must(await stage08.start(t.id))
      const r = must(await testStore.recordOf(t.id))
      // The work goes on after `start` has returned, so the result is read only once the stage is
      // idle. The newest deployment is the first in the list.
      if (!(await isIdle(r, LONG_MS)) || r.deployments[0]?.result !== 'succeeded')
        throw new Error(`It wasn't deployed to test: ${r.error ?? JSON.stringify(r.deployments[0]?.steps)}`)
      // Stages count from 1, so stage 8 is at index 7. It is approved only if it isn't done
      // already.
      const { stages } = must(await getProject(t.id))
      if (stages[7]?.status !== 'done') must(await approveStage(t.id, 8, {}))
      await approve(9)
      // The first seven characters of the commit's id, which is how the views name a version.
      return commit.slice(0, 7)
    },
    /** What a customer gets: "200 hello" */
    buy: () => t.proxy.visit(PUBLIC),
  }
}
