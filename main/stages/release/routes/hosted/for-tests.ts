// For the tests of whole releases without a host: a validated product that a service hosts, or its own workflow deploys.

import { expect, vi } from 'vitest'
import { STANDARD } from '../../../../../services/pipeline/template-store'
import { PATIENCE_MS } from '../../../../../test/patience.mjs'
import { runDeployWorkflow } from '../../../../deploy/github-actions/steps'
import type { DeployRoute } from '../../../../deploy/records'
import { listDeployments } from '../../../../deploy/service'
import { call } from '../../../../session'
import { must } from '../../../../session/for-tests'
import { resolve } from '../../../../session/workspace/access'
import { isIdle } from '../../../common/work'
import { testStages } from '../../../for-tests'
import { approves, passesTest } from '../../record/for-tests'
import { saveSetup } from '../../setup/save'
import { store } from '../../store'
import { RELEASE_STEPS } from '..'

export const soon = { secondMs: 1 }

/** One version has passed already. The last step is only a name: the address would have to be there for the whole world. */
export async function hostedShop(route: Exclude<DeployRoute, 'docker'>) {
  const stages = STANDARD.map(stage =>
    stage.kind === 'deploy_production' ? { ...stage, tools: [route] } : stage,
  )
  const t = await testStages({
    upTo: 'validation',
    github: route === 'github_actions',
    pipelineFile: { content: JSON.stringify({ apiVersion: 'plovin/v1', spec: { kind: 'linear', stages } }) },
  })
  must(await resolve())
  vi.spyOn(RELEASE_STEPS.github_actions, 'github_actions_run').mockImplementation(step =>
    runDeployWorkflow(step, soon),
  )
  const smoke = vi.spyOn(RELEASE_STEPS[route], 'smoke_test').mockResolvedValue({ detail: 'GET / → 200' })
  const connected = { connectionType: 'mcp', status: 'connected', config: {} }
  must(await call('PUT', `/integrations/${route}`, connected))
  t.seed.commit('.github/workflows/deploy.yml', 'name: Deploy\non: workflow_dispatch\n')

  /** Gives the version that has passed the test environment and the validation. */
  async function tested(content: string): Promise<string> {
    t.seed.commit('a.txt', content)
    t.seed.git('push', '--quiet', 'origin', 'HEAD:main')
    const commit = t.seed.git('rev-parse', 'HEAD')
    const imageTag = commit.slice(0, 7)
    await passesTest(t.id, { imageTag, commit }, route)
    await approves(t.id, 9)
    return imageTag
  }

  const version = await tested('1')
  must(await store.use(t.id, record => saveSetup(record, { hostname: 'shop.example.com' }), { reload: true }))
  const view = async () => must(store.reply(must(await store.recordOf(t.id, { reload: true }))))
  return {
    ...t,
    version,
    tested,
    view,
    smoke,
    /** When the work is over. */
    async rest() {
      const record = must(await store.recordOf(t.id))
      expect(await isIdle(record, PATIENCE_MS)).toBe(true)
      return view()
    },
    /** "1a2b3c4 succeeded", the newest first */
    released: async () =>
      must(await listDeployments(t.id, 'production')).map(({ imageTag, result }) => `${imageTag} ${result}`),
  }
}
