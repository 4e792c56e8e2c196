// The agent's changes on their way to the base branch. Each is one commit with a branch of its own until it has got there, so that
// nothing is lost when the remote refuses it or the application ends.

import type { Env } from '../../../core/platform'
import { messageOf } from '../../../core/result'
import {
  type Checkout,
  type CheckoutHandle,
  CONTACT_EMAIL,
  GitError,
  landCommitOnBase,
  lockedGit,
  plumbing,
} from '../../../git'
import { tellMended } from '../../common/mended'
import { pad2, targetOf } from '../../common/record'
import type { Stage08Memory } from '../memory'
import type { AgentCommit } from '../records'
import { store } from '../store'

const { git, gitOrThrow } = plumbing

/** A copy of one commit, in which an agent works. */
export interface Copy {
  checkout: Checkout
  path: string
  /** Where git keeps what belongs to the copy: asked before the agent could say something else. */
  gitDir: string
  /** The commit that it was made of. */
  from: string
  /** The base branch. */
  base: string
}

export const openCopy = (checkout: Checkout, path: string, from: string, branch: string): Promise<Copy> =>
  lockedGit(checkout, async handle => {
    const gitDir = await gitOrThrow({ ...handle, dir: path }, ['rev-parse', '--absolute-git-dir'])
    return { checkout, path, from, gitDir: gitDir.trim(), base: await plumbing.resolveBase(handle, branch) }
  })

/** The base branch hasn't moved since. */
export const isBuiltOn = (checkout: Checkout, commit: string, base: string): Promise<boolean> =>
  lockedGit(checkout, handle => plumbing.isAncestor(handle, base, commit))

/** Nothing that the agent has written there may lead git elsewhere, or have it run a program. */
const SETTINGS = {
  'core.symlinks': 'false',
  'core.hooksPath': '/dev/null',
  'core.fsmonitor': 'false',
  'core.sparseCheckout': 'false',
}

const inCopy = ({ path, gitDir }: Copy, handle: CheckoutHandle): CheckoutHandle => ({
  ...handle,
  dir: path,
  gitDir,
  sparse: false,
  env: plumbing.withSettings({ ...handle.env, GIT_DIR: gitDir, GIT_WORK_TREE: path }, SETTINGS),
})

interface Wording {
  subject: string
  /** What was asked for, without any secret. */
  request: string
}

/** Null: nothing has changed. */
export const commitChanges = (
  copy: Copy,
  { project, stage }: Pick<Stage08Memory, 'project' | 'stage'>,
  { subject, request }: Wording,
): Promise<AgentCommit | null> =>
  lockedGit(copy.checkout, async handle => {
    const own = inCopy(copy, handle)
    // Agents aren't to commit by themselves. Those that have done so get one commit all the same.
    if ((await plumbing.sha(own, 'HEAD')) !== copy.from) {
      await gitOrThrow(own, ['reset', '--quiet', '--soft', copy.from])
    }
    if (!(await plumbing.addPossible(own)).staged.length) return null
    const text = plumbing.message(
      subject,
      `Requested in the Agent block of stage ${pad2(stage.number)} (Deploy to test environment):`,
      request.replace(/^/gm, '> '),
      `Plovin-Project: ${project.id}\nPlovin-Stage: ${pad2(stage.number)}\nCo-authored-by: Plovin <${CONTACT_EMAIL}>`,
    )
    const args = [...(await plumbing.identity(own)), 'commit', '--quiet', '--no-verify', '--file', '-']
    const made = await git(own, args, { input: text })
    if (made.code !== 0) throw new Error(`Couldn’t commit the agent’s changes: ${plumbing.whyFailed(made)}`)
    const sha = (await gitOrThrow(own, ['rev-parse', 'HEAD'])).trim()
    const keptOn = await freeBranch(handle)
    await gitOrThrow(handle, ['branch', keptOn, sha])
    const counts = (await gitOrThrow(own, ['diff', '--numstat', copy.from, sha]))
      .split('\n')
      .filter(Boolean)
      .map(line => line.split('\t').map(Number))
    const sum = (at: number) => counts.reduce((all, count) => all + (count[at] || 0), 0)
    return {
      sha,
      subject,
      branch: copy.base,
      files: counts.length,
      additions: sum(0),
      deletions: sum(1),
      pushed: false,
      pushError: null,
      keptOn,
    }
  })

async function freeBranch(handle: CheckoutHandle): Promise<string> {
  const name = `plovin/stage-08-agent-${new Date().toISOString().replace(/\D/g, '').slice(0, 14)}`
  for (let count = 1; ; count++) {
    const branch = count > 1 ? `${name}-${count}` : name
    if (!(await plumbing.hasRef(handle, plumbing.localRef(branch)))) return branch
  }
}

/** Onto the base branch, here and on the remote. A commit that can't get there stays on its own branch. */
export async function publish(record: Stage08Memory, commit: AgentCommit, env: Env): Promise<AgentCommit> {
  const waiting: string[] = []
  try {
    const onWaiting = (where: string) => void waiting.push(where)
    const sha = await landCommitOnBase(targetOf(record), commit.sha, { env, onWaiting })
    tellMended(store, record)
    const waits = waiting.length > 0
    return { ...commit, sha, pushed: true, pushError: null, keptOn: null, ...(waits && { waits }) }
  } catch (error) {
    const isConflict = error instanceof GitError && error.isConflict
    return { ...commit, pushError: messageOf(error), ...(isConflict && { isConflict }) }
  }
}

/** The branch's commit has got to the base branch. A branch that can't be dropped is in nobody's way. */
export async function dropBranch(
  { checkout }: Pick<Stage08Memory, 'checkout'>,
  branch: string | null,
): Promise<void> {
  if (!checkout || !branch) return
  await lockedGit(checkout, handle => git(handle, ['branch', '--quiet', '-D', branch])).catch(() => {})
}
