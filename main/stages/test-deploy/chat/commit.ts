// Brings the agent's changes to the base branch. The changes of one turn are one commit. It has a branch of its own until it is
// on the base branch, so that nothing is lost when the remote refuses it or the application ends.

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

const { git, must } = plumbing

/** The folder in which an agent works: a checkout of one commit, beside the project's own. */
export interface Copy {
  checkout: Checkout
  path: string
  /** The copy's git folder. It is looked up before the agent begins, which could lead git to another one. */
  gitDir: string
  /** The commit that the copy was made of. */
  from: string
  /** The name of the base branch. */
  base: string
}

export const openCopy = (checkout: Checkout, path: string, from: string, branch: string): Promise<Copy> =>
  lockedGit(checkout, async handle => {
    const gitDir = await must({ ...handle, dir: path }, ['rev-parse', '--absolute-git-dir'])
    return { checkout, path, from, gitDir: gitDir.trim(), base: await plumbing.resolveBase(handle, branch) }
  })

/** Whether the commit has everything that is on the base branch, whose newest commit is `base`. */
export const isBuiltOn = (checkout: Checkout, commit: string, base: string): Promise<boolean> =>
  lockedGit(checkout, handle => plumbing.isAncestor(handle, base, commit))

/** Git settings for work in the copy: no file that the agent has written there may lead git elsewhere, or make it run a program. */
const SETTINGS = {
  'core.symlinks': 'false',
  'core.hooksPath': '/dev/null',
  'core.fsmonitor': 'false',
  'core.sparseCheckout': 'false',
}

/** The handle for git commands that work in the copy. */
const inCopy = ({ path, gitDir }: Copy, handle: CheckoutHandle): CheckoutHandle => ({
  ...handle,
  dir: path,
  gitDir,
  sparse: false,
  env: plumbing.withSettings({ ...handle.env, GIT_DIR: gitDir, GIT_WORK_TREE: path }, SETTINGS),
})

interface CommitWording {
  subject: string
  /** The user's request, without secret values. */
  request: string
}

/** Commits all that the agent has changed. Null: it has changed nothing. */
export const commitChanges = (
  copy: Copy,
  { project, stage }: Pick<Stage08Memory, 'project' | 'stage'>,
  { subject, request }: CommitWording,
): Promise<AgentCommit | null> =>
  lockedGit(copy.checkout, async handle => {
    const copyHandle = inCopy(copy, handle)
    // Agents are told not to commit. If one has done so, its commits and all other changes become one commit here.
    if ((await plumbing.sha(copyHandle, 'HEAD')) !== copy.from) {
      await must(copyHandle, ['reset', '--quiet', '--soft', copy.from])
    }
    if (!(await plumbing.addPossible(copyHandle)).staged.length) return null

    const text = plumbing.joinParagraphs(
      subject,
      `Requested in the Agent block of stage ${pad2(stage.number)} (Deploy to test environment):`,
      request.replace(/^/gm, '> '),
      `Plovin-Project: ${project.id}\nPlovin-Stage: ${pad2(stage.number)}\nCo-authored-by: Plovin <${CONTACT_EMAIL}>`,
    )
    const args = [...(await plumbing.identity(copyHandle)), 'commit', '--quiet', '--no-verify', '--file', '-']
    const committed = await git(copyHandle, args, { input: text })
    if (committed.code !== 0) {
      throw new Error(`Couldn’t commit the agent’s changes: ${plumbing.why(committed)}`)
    }

    const sha = (await must(copyHandle, ['rev-parse', 'HEAD'])).trim()
    const keptOn = await freeBranch(handle)
    await must(handle, ['branch', keptOn, sha])

    // A line for each file: how many lines were added, how many were removed, and the path. Binary files have "-" for both.
    const numstat = await must(copyHandle, ['diff', '--numstat', copy.from, sha])
    const counts = numstat
      .split('\n')
      .filter(Boolean)
      .map(line => line.split('\t').map(Number))
    const sum = (column: number) => counts.reduce((total, count) => total + (count[column] || 0), 0)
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

/** A name that no branch has yet, as "plovin/stage-08-agent-20260131140305". */
async function freeBranch(handle: CheckoutHandle): Promise<string> {
  const name = `plovin/stage-08-agent-${new Date().toISOString().replace(/\D/g, '').slice(0, 14)}`
  for (let count = 1; ; count++) {
    const branch = count > 1 ? `${name}-${count}` : name
    if (!(await plumbing.hasRef(handle, plumbing.localRef(branch)))) return branch
  }
}

/**
 * Brings the commit to the base branch, here and on the remote. If that fails, it stays on its own branch, and the answer tells
 * why.
 */
export async function publish(record: Stage08Memory, commit: AgentCommit, env: Env): Promise<AgentCommit> {
  // Where the base branch takes pull requests only, the commit waits in one. Each entry is a sentence that tells which.
  const waitingPlaces: string[] = []
  const onWaiting = (where: string) => void waitingPlaces.push(where)
  try {
    const sha = await landCommitOnBase(targetOf(record), commit.sha, { env, onWaiting })
    tellMended(store, record)
    const waits = waitingPlaces.length > 0
    return { ...commit, sha, pushed: true, pushError: null, keptOn: null, ...(waits && { waits }) }
  } catch (error) {
    const isConflict = error instanceof GitError && error.isConflict
    return { ...commit, pushError: messageOf(error), ...(isConflict && { isConflict }) }
  }
}

/** Deletes the branch of a commit that has got to the base branch. If that fails, the branch does no harm. */
export async function dropBranch(
  { checkout }: Pick<Stage08Memory, 'checkout'>,
  branch: string | null,
): Promise<void> {
  if (!checkout || !branch) return
  await lockedGit(checkout, handle => git(handle, ['branch', '--quiet', '-D', branch])).catch(() => {})
}
