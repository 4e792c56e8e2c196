// Brings a fix to the test environment, and waits for the deployment that has it: another version may be deployed meanwhile.

import { setTimeout } from 'node:timers/promises'
import type { Result } from '../../../core/result'
import { type Checkout, lockedGit, plumbing } from '../../../git'
import { driverOf } from '../../../pipeline'
import type { Job } from '../../common/work'
import { deployChanges } from '../../test-deploy'
import type { Stage08View } from '../../test-deploy/records'

/** The test deployment, as far as it is needed here. */
interface Deployer {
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

interface Fix {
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
  const problem = await problemOf(fix, deployer, pause)
  return problem && { title: 'The test deployment didn’t take the fix', ...problem }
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
): Promise<Omit<NotDeployed, 'title'> | null> {
  let hasStopped = false
  for (const until = Date.now() + longestMs; Date.now() < until; await pause()) {
    const read = await state(fix.projectId)
    if (!read.ok || isGoingOn(read.data)) {
      hasStopped = false
      continue
    }
    const { deployment, outcome, error } = read.data
    const isOurs = await holds(fix, deployment?.commit)
    if (isOurs && deployment?.result === 'succeeded') return null
    const isOther = !isOurs && deployment?.result === 'succeeded' && !error
    // The deployment may be mended there, and tried again.
    if (hasStopped) {
      const detail = isOther ? OTHER : (isOurs && outcome?.body) || error || FAILED
      return { detail, outcome: needsUser(read.data) ? 'asked' : 'failed' }
    }
    hasStopped = true
  }
  return { detail: TOO_LATE, outcome: 'failed' }
}

/** No change of the code would help, or the user was asked for something already. */
function needsUser({ run, autoFix }: Stage08View): boolean {
  const last = autoFix.trail.at(-1)
  // What was said of an earlier deployment says nothing of this one.
  const isAsked = last?.outcome === 'asked' && last.at > (run?.startedAt ?? '')
  return isAsked || run?.error?.code === 'deploy_blocked'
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
