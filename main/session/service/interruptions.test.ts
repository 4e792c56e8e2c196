/*
 * Leaves on disk what a process that ended in the middle of a run would leave, then starts the
 * recovery and reads the run at once. That read has to pass the gate set by `gateReads`, so it
 * must already show the recovered state. What this state is depends on whether the outbox still
 * holds a fact about how the run ended.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { device } from '../../core/device'
import { initInterruptions, ready } from '../../core/work-guard'
import { must, testServices } from '../for-tests'
import { type Fact, tellEnd } from '../outbox/outbox'
import { resolve } from '../workspace/access'
import { activeWorkspaceId, inWorkspace, selectedWorkspaceId, signedInUser } from '../workspace/active'
import { gateReads, send } from './client'
import { createProject } from './projects'
import { driveEnd, driveMark, getRun, patchRun, startRun } from './runs'

test.each<[string, ((runId: string) => Fact) | null, object]>([
  ['is closed', null, { status: 'failed', error: { code: 'interrupted' } }],
  [
    'ends as it had ended there',
    id => ({ method: 'PATCH', path: `/runs/${id}`, body: { status: 'needs_review' } }),
    { status: 'needs_review', error: null },
  ],
  [
    'waits for a person as it did there',
    id => ({ method: 'DELETE', path: driveEnd(id, 'Your approval') }),
    { status: 'running', drive: null, waitsFor: 'Your approval' },
  ],
])('before anybody reads a run that an earlier process left running, it %s', async (_, factOf, expected) => {
  const { userData } = await testServices()
  must(await resolve())
  const source = { mode: 'create', repositoryName: 'acme/shop', repositoryUrl: '' } as const
  const project = must(await createProject({ name: 'Shop', premise: 'Sell things', source }))
  const run = must(await startRun(project.id, 1, { trigger: 'user', device: device() }))
  must(await patchRun(run.id, { status: 'running' }))
  const startedAt = '2020-01-01T00:00:00.000Z'
  const workspaceId = selectedWorkspaceId()
  const left = { runId: run.id, projectId: project.id, stage: 1, since: startedAt, workspaceId }
  const ledger = { pid: 4_000_000, startedAt, quit: false, runs: [left], children: [], pending: [] }
  writeFileSync(join(userData, 'in-flight-4000000.json'), JSON.stringify(ledger))
  if (factOf) {
    const folder = join(userData, 'outbox', signedInUser()!)
    mkdirSync(folder, { recursive: true })
    // The entry keeps the claim and the workspace of the run, since it is sent later and by
    // another process.
    const entry = { key: 'key_1', workspaceId, drive: driveMark(run), fact: factOf(run.id) }
    writeFileSync(join(folder, `${project.id}-1.jsonl`), JSON.stringify(entry))
  }

  gateReads(ready)
  // The gate is module state, and would otherwise hold back the reads of the next case.
  onTestFinished(() => gateReads(null))
  // Not awaited, so that `getRun` below has to do the waiting. The recovery gets `send`, which
  // skips the gate: with `call`, its reads would wait for `ready`, which itself waits for them.
  void initInterruptions(userData, { send, inWorkspace, activeWorkspaceId, tellEnd })
  expect(must(await getRun(run.id))).toMatchObject(expected)
})
