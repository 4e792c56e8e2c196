// Brings a fix to the test environment, and waits for the deployment that has it: another version may be deployed meanwhile.

import { setTimeout } from 'node:timers/promises'
import type { Result } from '../../../core/result'
import { type Checkout, lockedGit, plumbing } from '../../../git'
import { driverOf } from '../../../pipeline'
import type { Job } from '../../common/work'
import { deployChanges } from '../../test-deploy'
import type { Stage08View } from '../../test-deploy/records'

/** The test deployment, as far as it is needed here. */
export interface Deployer {
  begin(projectId: string): Promise<Result<unknown>>
  state(projectId: string): Promise<Result<Stage08View>>
  /** Between two looks. */
  pauseMs: number
  longestMs: number
}

const DEPLOYER: Deployer = {
  begin: projectId => deployChanges(projectId, { sha: null, rebuild: true }, 'auto'),
  state: async projectId => driverOf('deploy_test')!.state(projectId, true),
  pauseMs: 2000,
  longestMs: 15 * 60_000,
}

export interface Fix {
  projectId: string
  checkout: Checkout
  /** On the base branch. */
  sha: string
}

export interface NotDeployed {
  title: string
  detail: string
  outcome: 'asked' | 'failed'
}

const TOO_LATE = 'The test deployment didn’t finish in time.'
const FAILED = 'The test deployment failed.'

/** Somebody deploys, or an agent works on the deployment. */
const IN_THE_WAY = ['busy', 'driven_elsewhere']

/** What only the user can bring about. */
const NEEDS_USER = /\b(?:needs?|set|credentials?|variables?)\b/i

/** Null: the address answers with the fix. */
export async function deployFix(
  fix: Fix,
  { signal }: Pick<Job, 'signal'>,
  deployer: Deployer = DEPLOYER,
): Promise<NotDeployed | null> {
  const pause = () => setTimeout(deployer.pauseMs, undefined, { signal })
  const refused = await begun(fix, deployer, pause)
  if (refused) {
    const outcome = refused.code === 'setup_required' ? 'asked' : 'failed'
    return { title: 'Couldn’t deploy the fix', detail: refused.message, outcome }
  }
  const detail = await problemOf(fix, deployer, pause)
  if (detail === null) return null
  const outcome = NEEDS_USER.test(detail) ? 'asked' : 'failed'
  return { title: 'The test deployment didn’t take the fix', detail, outcome }
}

async function begun(
  { projectId }: Fix,
  { begin, longestMs }: Deployer,
  pause: () => Promise<void>,
): Promise<{ code: string; message: string } | null> {
  for (const until = Date.now() + longestMs; Date.now() < until; await pause()) {
    const answer = await begin(projectId)
    if (answer.ok) return null
    if (!IN_THE_WAY.includes(answer.error.code)) return answer.error
  }
  return { code: 'busy', message: TOO_LATE }
}

/** Why the fix isn't live; null when it is. */
async function problemOf(
  fix: Fix,
  { state, longestMs }: Deployer,
  pause: () => Promise<void>,
): Promise<string | null> {
  let last: string | null = null
  for (const until = Date.now() + longestMs; Date.now() < until; await pause()) {
    const read = await state(fix.projectId)
    if (!read.ok || isGoingOn(read.data)) {
      last = null
      continue
    }
    const { deployment, outcome, error } = read.data
    const isOurs = await holds(fix, deployment?.commit)
    if (isOurs && deployment?.result === 'succeeded') return null
    const isOther = !isOurs && deployment?.result === 'succeeded' && !error
    const problem = isOther ? OTHER : (isOurs && outcome?.body) || error || FAILED
    // It may be mended there, and tried again.
    if (last !== null) return problem
    last = problem
  }
  return TOO_LATE
}

const OTHER = 'The test environment has a version without the fix.'

const isGoingOn = ({ working, elsewhere, autoFix }: Stage08View): boolean =>
  Boolean(working || elsewhere || autoFix.active)

/** What is built on the fix has it too. */
async function holds({ checkout, sha }: Fix, commit: string | null | undefined): Promise<boolean> {
  if (!commit) return false
  return lockedGit(checkout, async handle => {
    // A colleague may have deployed what isn't here yet.
    if (!(await plumbing.sha(handle, commit))) await plumbing.fetch(handle)
    return plumbing.isAncestor(handle, sha, commit)
  }).catch(() => false)
}
