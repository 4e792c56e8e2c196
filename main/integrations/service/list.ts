// All tools of the workspace, GitHub among them.

import { setTimeout as wait } from 'node:timers/promises'
import type { Result } from '../../core/result'
import { call } from '../../session'
import { syncGitHub } from '../code-hosts/mirror'
import type { IntegrationRecord } from '../records'

const GITHUB_SYNC_WAIT_MS = 3000

export async function list(): Promise<Result<IntegrationRecord[]>> {
  // A look at GitHub that takes longer goes on.
  await Promise.race([syncGitHub(), wait(GITHUB_SYNC_WAIT_MS, undefined, { ref: false })])
  return call('GET', '/integrations')
}
