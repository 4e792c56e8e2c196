/*
 * Compares the sentences that deployHint and whereCommitIs build with literal texts. The states
 * come from the shared fixtures: the table swaps in a different undeployed change for each row,
 * and the second test alters single fields of commits taken from the conversations.
 */
import { expect, test } from 'vitest'
import type { Stage08View, UndeployedChange } from '../../../../main/stages/test-deploy/records'
import { failed, heard, live, preview, talked } from '../for-tests'
import { deployHint, whereCommitIs } from './words'

const sha = '51c0ffee5d0e4b7f9a86c2d13f0b7e4a9c8d6e21'
/**
 * With no sha, deployHint looks at rebuild next, and only then at phase and retryFrom.
 */
const setup = { sha: null, setup: true, rebuild: false }

// The last row is failed too, but without retryFrom there is no step to go on from.
test.each<[string, Stage08View, UndeployedChange]>([
  ['Deploys 51c0ffe.', failed, { ...setup, sha }],
  ['Deploys 51c0ffe as a preview of Phase 2.', preview, { ...setup, sha }],
  ['Retries from the failed step with the new setup.', failed, setup],
  ['Deploys again (the image is rebuilt).', failed, { ...setup, rebuild: true }],
  ['Deploys again with the new setup.', live, setup],
  ['Deploys again with the new setup.', { ...failed, retryFrom: null }, setup],
])('%s', (hint, state, undeployed) =>
  expect(deployHint({ ...state, agent: { ...state.agent, undeployed } })).toBe(hint),
)

test('a commit says where it has got to', () => {
  const pushed = talked.agent.messages.at(-1)!.change!.commit!
  const waiting = heard.agent.messages[1]!.change!.commit!
  // With a push error the reason comes first, even though keptOn is set.
  const refused = { ...waiting, keptOn: 'plovin/x', pushError: 'remote: denied' }
  expect([pushed, { ...pushed, waits: true }, waiting, refused].map(whereCommitIs)).toEqual([
    'pushed to main',
    'in a pull request to main',
    'kept on plovin/stage-08-agent-20260305140700 until you deploy it',
    'not pushed (remote: denied) — kept on plovin/x',
  ])
})
