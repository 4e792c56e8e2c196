// Gives a stage the checkout's folder to itself, on its branch, for one turn, one task or one check. Whoever wants it
// meanwhile waits, first come, first served.

import type { Env } from '../../core/platform'
import { unlessAborted } from '../../core/time-limit'
import { changedFiles } from '../commands/changed-files'
import { currentBranch } from '../commands/current-branch'
import { differing } from '../commands/differing'
import { fetch } from '../commands/fetch'
import { type CheckoutHandle, must } from '../commands/git'
import { secretToHoldBack } from '../commands/held-back'
import { isAncestor } from '../commands/is-ancestor'
import { keepCommits } from '../commands/keep-commits'
import { type GeneratedFolder, generatedFolders } from '../commands/masses'
import { localRef } from '../commands/refs'
import { sha } from '../commands/sha'
import { showCommit } from '../commands/show-commit'
import { hasAgentsCommits, ownCommits } from '../commands/whose-commits'
import { enterPhase } from '../phase-branches/enter'
import type { PhaseTarget } from '../phase-branches/records'
import { enterStage } from '../stage-branches/enter'
import { mergeRemoteBranch } from '../stage-branches/join-remote'
import { followBase } from '../stage-branches/prepare-base'
import { fileIn } from '../stage-branches/read-file'
import type { StageTarget } from '../stage-branches/records'
import { type Guarded, guard, stashFiles, type Writes } from './guard'
import { filesOfTree, treeOfFolder } from './own-index'
import { lockedGit, occupiedBy, releaseFolder } from './queue'
import { type RivalVersion, resetToRemote, rivalVersion } from './rival-version'
import type { Suspects } from './unnamed-files'
import { noteWritten, type UncommittedChanges, uncommittedChanges } from './written'

/** The checkout's folder, as the stage that has it to itself may use it. */
export interface Tree {
  path: string
  branch: string
  /** The branch that this one is merged into in the end. */
  base: string
  /** What the user should know, though the work can begin: "Working offline: …" */
  warning: string | null
  /** A branch of the user's own that was checked out before. Null: there was none. */
  left: string | null
  /**
   * Runs an agent, a test or another foreign program in the folder. Throws when it ends on another branch, or has rewritten
   * this one's commits. `writes` are the paths that it may change, a folder standing for all below it; without `writes` it may
   * change everything. Other changes go into git's stash, and `stashed` names the entry. Without such changes it may name one
   * with the user's unfinished work as it was before. `suspects` tells at the end who may have written each changed file.
   */
  guard<T>(label: string, work: () => Promise<T>, writes?: Writes, suspects?: Suspects): Promise<Guarded<T>>
  /** Merges what others have pushed to the branch. Throws when that conflicts. */
  catchUp(): Promise<void>
  /** Merges what is new on the base branch into this one. Throws when that conflicts. */
  followBase(): Promise<void>
  /**
   * For files that git can't merge: tells of a version that others have pushed, when the file was changed here as well.
   * Else null.
   */
  rivalVersion(path: string): Promise<RivalVersion | null>
  /** Replaces the branch's own commits by those that others have pushed. They stay on another branch. */
  takeTheirs(): Promise<void>
  /**
   * Moves what was changed in these files since the last commit into git's stash, and gives the name of the entry. With
   * `since`, a commit, changes are undone as well that were committed since then because another stage needed the folder.
   */
  stash(label: string, files: readonly string[], since?: string | null): Promise<string | null>
  /** The last commit. Null: the branch has none yet. */
  head(): Promise<string | null>
  /** Undoes the commits after this one. Their changes stay in the files. */
  uncommit(commit: string): Promise<void>
  /** Undoes the commits after this one if an agent has made any of them. */
  uncommitAgentWork(commit: string): Promise<void>
  /** Undoes the commits from the first one on that has a secret's value and may never be pushed. Null: there is none. */
  takeBackSecrets(): Promise<TakenBack | null>
  /** The changes of a commit, as `git show` prints them. Null: there is no such commit. */
  show(commit: string): Promise<string | null>
  /** The file's text in that commit. Null: it wasn't there. */
  contentAt(path: string, commit: string): Promise<string | null>
  /** The files that were changed since that commit, committed or not. Without it, those that aren't committed. */
  changedFiles(since?: string | null): Promise<string[]>
  /** The files that aren't committed, by who has written them. */
  uncommitted(): Promise<UncommittedChanges>
  /** Saves the folder's content in the repository, committed or not, and gives the id of that tree. */
  snapshot(): Promise<string>
  /** Whether all uncommitted work of a snapshot is still in the folder as it was then. */
  hasWorkOf(snapshot: string): Promise<boolean>
  /** Folders full of new files that were installed or built, as "node_modules". */
  generatedFolders(): Promise<GeneratedFolder[]>
}

/** Commits that were undone. */
export interface TakenBack {
  /** The last commit before them. */
  before: string
  /** The files that they had changed. The changes stay in the folder. */
  files: string[]
}

export interface HoldOptions {
  env?: Env
  signal?: AbortSignal
  /** Gets lines that say what is waited for and what git does. `isTaken`: another stage has the folder. */
  report?: (text: string, isTaken?: boolean) => void
  runId?: string | null
}

type Target = StageTarget | PhaseTarget

/**
 * Waits for the folder, checks the target's branch out, and runs `work` there. Others get the folder when that has
 * ended.
 */
export async function hold<T>(
  target: Target,
  { env, signal, report = () => {}, runId }: HoldOptions,
  work: (tree: Tree) => Promise<T>,
): Promise<T> {
  const { checkout } = target
  const leave = await queueUp(target, signal, report)
  try {
    let leftBranch: string | null = null
    const onLeaving = (branch: string) => {
      leftBranch = branch
    }
    // With `take`, nobody else gets the folder from now on, until `releaseFolder`.
    const options = { env, runId, onLine: report, take: true, onLeaving }
    const enteredBranch =
      'phase' in target
        ? await enterPhase(target, options)
        : { branch: await enterStage(target, options), base: target.project.facts.branch, warning: null }
    signal?.throwIfAborted()
    return await work({
      path: checkout.path,
      ...enteredBranch,
      left: leftBranch,
      ...treeActions(target, enteredBranch, env),
    })
  } finally {
    releaseFolder(checkout)
    leave()
  }
}

type TreeActions = Omit<Tree, 'path' | 'branch' | 'base' | 'warning' | 'left'>

/** All that a stage can do with the folder. Each is a git job of its own. */
function treeActions(
  target: Target,
  { branch, base }: Pick<Tree, 'branch' | 'base'>,
  env?: Env,
): TreeActions {
  const inFolder = <R>(job: (handle: CheckoutHandle) => Promise<R>) =>
    lockedGit(target.checkout, job, { env, by: target, inFolder: true })
  return {
    guard: (label, job, writes, suspects) => guard(target, branch, { env, label, writes, suspects }, job),
    catchUp: () =>
      inFolder(async handle => {
        await fetch(handle)
        await mergeRemoteBranch(handle, target, branch)
      }),
    followBase: () =>
      inFolder(async handle => {
        if (!('phase' in target)) await followBase(handle, target, branch)
      }),
    rivalVersion: path => inFolder(handle => rivalVersion(handle, target, branch, path)),
    takeTheirs: () => inFolder(handle => resetToRemote(handle, branch)),
    stash: (label, files, since) => stashFiles(target, label, files, { env, since }),
    head: () => inFolder(handle => sha(handle, 'HEAD')),
    uncommit: commit => inFolder(handle => uncommit(handle, branch, commit)),
    uncommitAgentWork: commit =>
      inFolder(async handle => {
        if (await hasAgentsCommits(handle, commit)) await uncommit(handle, branch, commit)
      }),
    takeBackSecrets: () =>
      inFolder(async handle => {
        // A value that has come with the base branch stays: undoing commits here wouldn't remove it there.
        const secret = await secretToHoldBack(handle, localRef(branch), localRef(base))
        const before = secret?.lastClean
        if (!before) return null
        const files = await differing(handle, before, localRef(branch))
        await uncommit(handle, branch, before)
        return { before, files }
      }),
    show: commit => inFolder(handle => showCommit(handle, commit)),
    contentAt: (path, commit) => inFolder(handle => fileIn(handle, commit, path)),
    changedFiles: since => inFolder(handle => changedSince(handle, since)),
    uncommitted: () => inFolder(uncommittedChanges),
    snapshot: () => inFolder(treeOfFolder),
    hasWorkOf: snapshot =>
      inFolder(async handle => {
        const changedPaths = await differing(handle, snapshot, await treeOfFolder(handle))
        const uncommitted = await differing(handle, 'HEAD', snapshot)
        return !uncommitted.some(path => changedPaths.includes(path))
      }),
    generatedFolders: () => inFolder(generatedFolders),
  }
}

/** Moves the branch back to `commit`. The files stay as they are. */
async function uncommit(handle: CheckoutHandle, branch: string, commit: string): Promise<void> {
  // An agent may have gone to another branch, and that one isn't to be moved.
  const isOurs = (await currentBranch(handle)) === branch
  if (!isOurs || !(await isAncestor(handle, commit, 'HEAD'))) return

  // The user's own commits among them stay on another branch, but only up to the first one with a secret's value.
  const own = await ownCommits(handle, [`${commit}..HEAD`])
  const secret = own.length ? await secretToHoldBack(handle, 'HEAD', commit) : null
  const tip = secret ? secret.lastClean : 'HEAD'
  const isLost = own.length > 0 && tip && !(await isAncestor(handle, tip, commit))
  if (isLost) await keepCommits(handle, tip, localRef(branch))
  noteWritten(handle, await differing(handle, commit, 'HEAD'), await filesOfTree(handle, 'HEAD'))
  await must(handle, ['reset', '--soft', commit])
}

async function changedSince(handle: CheckoutHandle, commit?: string | null): Promise<string[]> {
  const committed = commit ? await differing(handle, commit, 'HEAD') : []
  const files = await changedFiles(handle)
  return [...new Set([...committed, ...files.map(({ path }) => path)])]
}

/** A stage or phase that has the folder or waits for it. */
interface Place {
  target: Target
  /** Resolves when it has left the line. */
  left: Promise<void>
}

/** Who waits for each folder, by its path: two projects may share a clone. The first in line has the folder. */
const waitingLines = new Map<string, Place[]>()

/** Resolves when it is the target's turn, with the function that ends it. */
async function queueUp(
  target: Target,
  signal: AbortSignal | undefined,
  report: (text: string, isTaken?: boolean) => void,
): Promise<() => void> {
  signal?.throwIfAborted()
  const { path } = target.checkout
  const line = waitingLines.get(path) ?? []
  waitingLines.set(path, line)

  let leave = () => {}
  const left = new Promise<void>(resolve => {
    leave = resolve
  })
  const place = { target, left: left.then(() => void line.splice(line.indexOf(place), 1)) }
  line.push(place)

  for (let first = line[0]; first && first !== place; first = line[0]) {
    const isTaken = true
    report(occupiedBy(first.target), isTaken)
    await unlessAborted(signal, first.left).catch(error => {
      leave()
      throw error
    })
  }
  return leave
}
