// For the tests of the review: one review of a real checkout, by whichever agent the stage has.

import { featuresDocPaths } from '../../../../git'
import { startRun } from '../../../../session'
import { must } from '../../../../session/for-tests'
import type { Drive } from '../../../common/drive'
import { askAgent, inCheckout } from '../../../common/turn'
import { testStages } from '../../../for-tests'
import type { CheckContext } from '../../definition'
import { testContext } from '../../for-tests'
import type { LlmReviewContext } from '../../records'
import { ensureReportsDir } from '../../repository/reports'
import { store } from '../../store'
import { llmReview } from './check'

/** `tools` are the testing stage's. */
export async function testReviews(tools: string[] = []) {
  // Each kind doubles as id and name. The `tools` argument reaches the testing stage alone; the
  // two stages before it get an empty list.
  const stages = ['premise', 'features', 'testing'].map(kind => ({
    id: kind,
    kind,
    name: kind,
    artifactName: '',
    tools: kind === 'testing' ? tools : [],
  }))
  const content = JSON.stringify({ apiVersion: 'plovin/v1', spec: { kind: 'linear', stages } })
  const t = await testStages({ upTo: 'testing', pipelineFile: { content } })
  // The code must be committed and pushed before the run starts: a repository without code ends as
  // "There is no code to review", and no agent is asked.
  t.seed.commit('src/pay.js', 'export const pay = () => 1\n')
  t.seed.git('push', '--quiet', 'origin', 'HEAD:main')
  const record = must(await store.recordOf(t.id))
  const run = must(await startRun(t.id, record.stage.number, { trigger: 'user' }))
  // `llm` is merged over the defaults field by field, while `more` is spread last and replaces
  // whole entries of the context, such as `timeoutMs`.
  const review = async (llm: Partial<LlmReviewContext> = {}, more: Partial<CheckContext> = {}) => {
    const { signal } = new AbortController()
    // The cast hides that just these five members exist; any other member of a drive is undefined
    // here.
    const drive = { run, env: process.env, signal, say() {}, async check() {} } as unknown as Drive
    return inCheckout(store, record, drive, async tree => {
      const sha = (await tree.head())!
      must(await ensureReportsDir(tree.path, tree.path))
      const { context, lines } = await testContext(tree.path, {
        shellEnv: process.env,
        stageTools: record.stage.tools,
        project: record.project,
        featuresDocs: featuresDocPaths({ artifactName: '' }),
        commit: { sha, branch: tree.branch },
        llm: { mode: 'balanced', maxRounds: 3, round: 1, previous: [], since: null, ...llm },
        reviewer: {
          // Questions go to the real `askAgent`, with the same tree whose head is the reviewed
          // commit. `once` ignores its first argument and asks again each time.
          ask: askOf => askAgent(record, drive, tree, askOf),
          once: (_, ask) => ask(),
          changed: since => tree.changedFiles(since),
        },
        ...more,
      })
      // The context brings a configuration without services.
      t.settings({})
      // `sha` is returned so that a later call can pass it as `since`.
      return { sha, tree, lines, outcome: await llmReview.run(context) }
    })
  }
  return { ...t, review }
}
