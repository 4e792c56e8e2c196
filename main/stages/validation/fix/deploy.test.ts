// Which deployment has a fix, in a real repository: colleagues deploy too.

import { expect, test } from 'vitest'
import { fail, ok } from '../../../core/result'
import { within } from '../../../core/time-limit'
import { gitProject } from '../../../git/for-tests'
import type { Stage08View } from '../../test-deploy/records'
import { deployFix } from './deploy'

/**
 * What one look at the deployment stage finds. A list of them is what `deployFix` sees, one after
 * the other.
 */
interface Look {
  commit?: string
  result?: 'succeeded' | 'failed'
  working?: boolean
  body?: string
  error?: string
  /** The code of the run's error. */
  code?: string
}

/**
 * Fills in only what `deployFix` reads, hence the cast. The trail is empty, so only the code
 * `deploy_blocked` can lead to 'asked' here.
 */
const viewOf = ({ commit, result = 'succeeded', working, body, code, error = undefined }: Look) =>
  ({
    working: working ? {} : null,
    elsewhere: null,
    autoFix: { active: null, trail: [] },
    error: error ?? null,
    run: code ? { error: { code, message: 'Whatever it says.' } } : null,
    deployment: commit ? { commit, result } : null,
    outcome: body ? { body } : null,
  }) as unknown as Stage08View

test('waits for the deployment that has the fix, and for no other one', async () => {
  const shop = gitProject()
  const { checkout } = shop.stage(9)
  const commit = (name: string) => {
    shop.commit(name, name)
    return shop.git('rev-parse', 'HEAD')
  }
  // Each commit is built on the one before, so `later` contains the fix and `old` doesn't.
  const [old, sha, later] = ['old', 'fix', 'later'].map(commit) as [string, string, string]
  const other = { title: 'The test deployment didn’t take the fix', outcome: 'failed' }
  const without = { ...other, detail: 'The test environment has a version without the fix.' }

  const deployed = async (looks: Look[], refusals: string[] = []) => {
    const signal = within(10_000)
    return deployFix(
      { projectId: 'p', checkout, sha },
      { signal },
      {
        pauseMs: 1,
        longestMs: 5000,
        async begin() {
          // Each try to begin uses up one refusal. Once there are none, it succeeds.
          const code = refusals.shift()
          return code ? fail(code, `It is ${code}.`) : ok(null)
        },
        // The last look is repeated for good. A single one is thus seen twice, which a failure
        // needs before it counts.
        state: async () => ok(viewOf(looks.length > 1 ? looks.shift()! : looks[0]!)),
      },
    )
  }
  // The old commit isn't judged while the stage is still working.
  expect(await deployed([{ working: true, commit: old }, { commit: sha }])).toBeNull()
  // What is built on the fix has it too.
  expect(await deployed([{ commit: later }], ['busy', 'driven_elsewhere'])).toBeNull()
  // The deployment was mended there, and tried again.
  expect(await deployed([{ commit: sha, result: 'failed' }, { working: true }, { commit: sha }])).toBeNull()
  expect(await deployed([{ commit: old }])).toEqual(without)
  // No repository here has this commit, even after fetching, so it counts as one without the fix.
  expect(await deployed([{ commit: 'f'.repeat(40) }])).toEqual(without)
  expect(await deployed([{ commit: sha, result: 'failed', body: 'Nothing was exposed.' }])).toEqual({
    ...other,
    detail: 'Nothing was exposed.',
  })
  const detail = 'DATABASE_URL needs a value.'
  // The old version did deploy well, but the error goes before the remark on another version.
  expect(await deployed([{ commit: old, error: detail, code: 'deploy_blocked' }])).toEqual({
    ...other,
    detail,
    outcome: 'asked',
  })
  expect(await deployed([{ commit: old, error: detail, code: 'deploy_failed' }])).toEqual({
    ...other,
    detail,
  })
  // This refusal doesn't pass by waiting, so no look is ever taken.
  expect(await deployed([], ['setup_required'])).toEqual({
    title: 'Couldn’t deploy the fix',
    detail: 'It is setup_required.',
    outcome: 'asked',
  })
})
