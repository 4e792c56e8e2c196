// Deploys a fix to the test environment, and waits until a deployment with it is live. Somebody else may deploy another version
// meanwhile.

import { setTimeout } from 'node:timers/promises'
import type { Result } from '../../../core/result'
import { type Checkout, lockedGit, plumbing } from '../../../git'
import { driverOf } from '../../../pipeline'
import type { Job } from '../../common/work'
import { deployChanges } from '../../test-deploy'
import type { Stage08View } from '../../test-deploy/records'

/** The operations of the test deployment stage that are needed here. Tests replace them. */
interface Deployer {
  begin(projectId: string): Promise<Result<unknown>>
  state(projectId: string): Promise<Result<Stage08View>>
  /** How long to wait before looking again. */
  pauseMs: number
  longestMs: number
}

const DEPLOYER: Deployer = {
  // "auto": no user has asked for it, so that stage goes on counting the attempts of its own fixes.
  begin: projectId => deployChanges(projectId, { sha: null, rebuild: true }, 'auto'),
  async state(projectId) {
    const refresh = true
    return driverOf('deploy_test')!.state(projectId, refresh)
  },
  pauseMs: 2000,
  longestMs: 15 * 60_000,
}

interface Fix {
  projectId: string
  checkout: Checkout
  /** The fix's commit on the base branch. */
  sha: string
}

export interface NotDeployed {
  title: string
  detail: string
  outcome: 'asked' | 'failed'
}

const TOO_LATE = 'The test deployment didn’t finish in time.'
const FAILED = 'The test deployment failed.'

/** Refusals that pass: somebody deploys, or an agent works on the deployment. */
const BUSY_CODES = ['busy', 'driven_elsewhere']

/** Null: the fix is live. Otherwise a note for the user on why it isn't. */
export async function deployFix(
  fix: Fix,
  { signal }: Pick<Job, 'signal'>,
  deployer: Deployer = DEPLOYER,
): Promise<NotDeployed | null> {
  const pause = () => setTimeout(deployer.pauseMs, undefined, { signal })
  const refused = await beginWhenFree(fix, deployer, pause)
  if (refused) {
    const outcome = refused.code === 'setup_required' ? 'asked' : 'failed'
    return { title: 'Couldn’t deploy the fix', detail: refused.message, outcome }
  }
  const problem = await problemOf(fix, deployer, pause)
  return problem && { title: 'The test deployment didn’t take the fix', ...problem }
}

/** Begins the deployment, and waits as long as another one runs. Answers why it couldn't begin, or null. */
async function beginWhenFree(
  { projectId }: Fix,
  { begin, longestMs }: Deployer,
  pause: () => Promise<void>,
): Promise<{ code: string; message: string } | null> {
  for (const until = Date.now() + longestMs; Date.now() < until; await pause()) {
    const answer = await begin(projectId)
    if (answer.ok) return null
    if (!BUSY_CODES.includes(answer.error.code)) return answer.error
  }
  return { code: 'busy', message: TOO_LATE }
}

/** Waits until the deployment is over. Answers why the fix isn't live, or null when it is. */
async function problemOf(
  fix: Fix,
  { state, longestMs }: Deployer,
  pause: () => Promise<void>,
): Promise<Omit<NotDeployed, 'title'> | null> {
  /** The deployment was over at the last look, too. */
  let hasStopped = false
  for (const until = Date.now() + longestMs; Date.now() < until; await pause()) {
    const read = await state(fix.projectId)
    if (!read.ok || isGoingOn(read.data)) {
      hasStopped = false
      continue
    }
    const { deployment, outcome, error } = read.data
    const isOurs = await hasFix(fix, deployment?.commit)
    if (isOurs && deployment?.result === 'succeeded') return null
    const isOtherVersion = !isOurs && deployment?.result === 'succeeded' && !error
    // After a failure, that stage may begin a fix of its own, and deploy again. So a failure only counts at the second look.
    if (hasStopped) {
      let detail = (isOurs && outcome?.body) || error || FAILED
      if (isOtherVersion) detail = OTHER_VERSION
      return { detail, outcome: needsUser(read.data) ? 'asked' : 'failed' }
    }
    hasStopped = true
  }
  return { detail: TOO_LATE, outcome: 'failed' }
}

/** Whether only the user can help: no change of the code would, or that stage has asked the user for something. */
function needsUser({ run, autoFix }: Stage08View): boolean {
  const last = autoFix.trail.at(-1)
  // A note from before this run is about an earlier deployment.
  const isAsked = last?.outcome === 'asked' && last.at > (run?.startedAt ?? '')
  return isAsked || run?.error?.code === 'deploy_blocked'
}

const OTHER_VERSION = 'The test environment has a version without the fix.'

const isGoingOn = ({ working, elsewhere, autoFix }: Stage08View): boolean =>
  Boolean(working || elsewhere || autoFix.active)

/** Whether the deployed commit has the fix, also when other commits have followed. */
async function hasFix({ checkout, sha }: Fix, commit: string | null | undefined): Promise<boolean> {
  if (!commit) return false
  return lockedGit(checkout, async handle => {
    // A colleague may have deployed a commit that isn't in this checkout yet.
    if (!(await plumbing.sha(handle, commit))) await plumbing.fetch(handle)
    return plumbing.isAncestor(handle, sha, commit)
  }).catch(() => false)
}
