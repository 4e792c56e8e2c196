/*
 * Runs onPhaseBranch twice for one phase while origin already has a branch of that name: the first
 * run must leave the old code out, the second must keep what was committed in between.
 */
import { expect, test, vi } from 'vitest'
import { commitPhase, findPhaseCommit } from '../../../git'
import type { Drive } from '../../common/drive'
import { testPhases } from '../for-tests'
import { phaseTarget } from '../pull-request/open'
import { onPhaseBranch } from './place'

test('a phase begins without the code of an earlier one with its name, and goes on with its own', async () => {
  const t = await testPhases({ phases: ['Cart'], github: false })
  const { record, run, checkout } = t
  const row = record.phases[0]!
  const branch = 'plovin/stage-06-phase-1-cart'
  t.seed.git('switch', '--quiet', '--create', branch)
  // The old date puts this commit before the phase's startedAt, which the search with `after`
  // relies on.
  vi.stubEnv('GIT_COMMITTER_DATE', '2026-01-01T00:00:00Z')
  t.seed.write('old.ts', '')
  t.seed.git('add', '--all')
  t.seed.git('commit', '--quiet', '--message', 'feat: old\n\nPlovin-Task: VASK-1')
  vi.stubEnv('GIT_COMMITTER_DATE', undefined)
  t.seed.git('push', '--quiet', 'origin', branch)

  const { signal } = new AbortController()
  const drive = { run, env: process.env, signal, say: () => {} } as unknown as Drive
  const files = () => onPhaseBranch(record, drive, row, async () => checkout.git('ls-files').split('\n'))
  // startedAt is still unset when this run begins, so the branch is asked for as new.
  expect(await files()).not.toContain('old.ts')
  expect(row).toMatchObject({ branch, startedAt: expect.any(String) })
  // Nor does what an earlier task had done count for one with the same id.
  const found = (after?: string) => findPhaseCommit(phaseTarget(record, row), { task: 'VASK-1', after })
  // Without `after` the old commit is found, so the null is due to startedAt alone.
  expect([await found(), await found(row.startedAt!)]).toMatchObject([{ subject: 'feat: old' }, null])
  checkout.make('new.ts', '')
  expect(await commitPhase(phaseTarget(record, row), { subject: 'feat: new' })).toMatchObject({
    pushError: null,
  })
  // With startedAt set, isNew is false and the phase's own commit stays.
  expect(await files()).toContain('new.ts')
})
