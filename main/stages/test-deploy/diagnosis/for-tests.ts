// For the tests of the agents: a product whose test deployment has failed on a host, as everybody knows it from the services.

import { symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { config, setConfig } from '../../../core/config'
import type { DeployStepKey } from '../../../deploy/records'
import { finishDeployment, linkRun, updateStep } from '../../../deploy/service'
import type { StepCode } from '../../../deploy/steps/errors'
import { writeSealed } from '../../../integrations'
import { appendRunLogs, patchRun, startRun } from '../../../session'
import { must } from '../../../session/for-tests'
import { openRepository } from '../../common/deploying/commit'
import type { SetupInput } from '../../common/deploying/setup/records'
import { type StagesInput, testStages } from '../../for-tests'
import { planFor } from '../for-tests'
import { eventChunk, stepChunks, stepKey } from '../record/log'
import { saveSetup } from '../setup/store'
import { store } from '../store'

interface Given {
  step?: DeployStepKey
  error?: string
  /** The reason of the failure, where it is one that is known. */
  code?: StepCode
  /** The step's log. */
  lines?: string[]
  /** What the test host answers to every command. */
  host?: string
  setup?: SetupInput
  /** What the repository has beside its README. */
  files?: Record<string, string>
  /** Symbolic links in the repository, with the path that each leads to. */
  links?: Record<string, string>
  /** The commit that was deployed: the newest one when left out. */
  commit?: string
  /** The services haven't heard yet how the run has ended. */
  isUntold?: boolean
}

export async function failedShop(
  {
    step = 'start_container',
    error = 'It crashed.',
    code,
    lines = [],
    host = '',
    setup,
    files = {},
    links = {},
    commit,
    isUntold = false,
  }: Given = {},
  input: StagesInput = {},
) {
  const t = await testStages({ upTo: 'deploy_test', ...input })
  const ssh = join(t.folder, 'ssh')
  writeFileSync(ssh, `#!/bin/sh\ncat <<'END'\n${host}\nEND\n`, { mode: 0o755 })
  setConfig({ ...config(), sshCommand: ssh })
  await writeSealed('docker', 'remote', { host: '10.0.0.5', user: 'ana' })
  for (const [name, target] of Object.entries(links)) symlinkSync(target, join(t.seed.path, name))
  if (Object.keys(links).length) t.seed.commit('package.json', '{}\n')
  for (const [name, content] of Object.entries(files)) t.seed.commit(name, content)
  t.seed.git('push', '--quiet', 'origin', 'HEAD:main')
  const sha = commit ?? t.seed.git('rev-parse', 'HEAD')
  must(await saveSetup(t.id, { hostname: 'shop.test.example.com', containerPort: 3000, ...setup }, 'docker'))

  const record = must(await store.recordOf(t.id))
  await openRepository(record.project, { env: process.env, signal: new AbortController().signal })
  const [deployment] = record.deployments
  if (!deployment) throw new Error('The service has made no deployment.')
  const run = must(await startRun(t.id, record.stage.number, { trigger: 'user' }))
  must(await linkRun(deployment.id, run.id))
  const log = lines.map(text => ({ t: '12:00:00', level: 'info' as const, text }))
  const failure = { toolId: null, unreachable: false, code: code ?? null, status: null }
  const plan = planFor(deployment, { sha, version: sha.slice(0, 7), hostPort: 20_000 })
  must(
    await appendRunLogs(run.id, [
      eventChunk({ type: 'plan', plan }, { isBorrowed: false }),
      ...stepChunks(stepKey(step, deployment.id, { isBorrowed: false }), log),
      eventChunk(
        { type: 'step', deploymentId: deployment.id, key: step, status: 'failed', detail: null, failure },
        { isBorrowed: false },
      ),
    ]),
  )
  must(await updateStep(deployment.id, step, { status: 'failed', error }))
  must(await finishDeployment(deployment.id, 'failed'))
  if (!isUntold) must(await patchRun(run.id, { status: 'failed' }))
  return { ...t, sha, record: must(await store.recordOf(t.id, { reload: true })) }
}
