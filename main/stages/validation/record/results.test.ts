/*
 * Plays the case where another computer has validated and pushes its results late. The same call
 * is made before and after the push, and the copied report shows whether the second one searched
 * again.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { fakeShell } from '../../../core/for-tests/fake-shell'
import { setShell } from '../../../core/shell'
import { gitProject } from '../../../git/for-tests'
import type { Run } from '../../../session/records'
import type { Stage09Memory } from '../memory'
import { REPORT_PATH } from './paths'
import { bringResults, readResult } from './results'

test('results that couldn’t be copied are there the next time', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'results-'))
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
  setShell(fakeShell(folder))
  const shop = gitProject()
  const target = shop.stage(9)
  const record = { ...target, reportText: '# Fine\n' } as unknown as Stage09Memory
  const run = { id: 'run_1', status: 'done' } as Run
  // The computer that has validated hasn't pushed them yet.
  await bringResults(record, run)
  // The search found nothing to copy and failed without throwing, so it was forgotten; a
  // remembered one would block the next attempt.
  expect(await readResult(record, run.id, REPORT_PATH)).toBeNull()
  // The text has to match the record's report, or the copied folder would be deleted as another
  // run's.
  shop.write(REPORT_PATH, '# Fine\n')
  shop.git('add', '--all')
  shop.git('commit', '--quiet', '--message', 'Validate')
  shop.git('push', '--quiet')
  await bringResults(record, run)
  expect(String(await readResult(record, run.id, REPORT_PATH))).toBe('# Fine\n')
})
