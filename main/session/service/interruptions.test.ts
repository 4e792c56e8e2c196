import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { initInterruptions, ready } from '../../core/work-guard'
import { must, testServices } from '../testing'
import { resolve } from '../workspace/access'
import { activeWorkspaceId, inWorkspace, selectedWorkspaceId } from '../workspace/active'
import { gateReads, send } from './client'
import { createProject } from './projects'
import { getRun, patchRun, startRun } from './runs'

test('nobody reads a run that an earlier process left running before it is closed', async () => {
  const { userData } = await testServices()
  must(await resolve())
  const source = { mode: 'create', repositoryName: 'acme/shop', repositoryUrl: '' } as const
  const project = must(await createProject({ name: 'Shop', premise: 'Sell things', source }))
  const run = must(await startRun(project.id, 1, { trigger: 'user' }))
  must(await patchRun(run.id, { status: 'running' }))
  const startedAt = '2020-01-01T00:00:00.000Z'
  const left = {
    runId: run.id,
    projectId: project.id,
    stage: 1,
    since: startedAt,
    workspaceId: selectedWorkspaceId(),
  }
  const ledger = { pid: 4_000_000, startedAt, quit: false, runs: [left], children: [], pending: [] }
  writeFileSync(join(userData, 'in-flight-4000000.json'), JSON.stringify(ledger))

  gateReads(ready)
  onTestFinished(() => gateReads(null))
  void initInterruptions(userData, { send, inWorkspace, activeWorkspaceId })
  expect(must(await getRun(run.id))).toMatchObject({ status: 'failed', error: { code: 'interrupted' } })
})
