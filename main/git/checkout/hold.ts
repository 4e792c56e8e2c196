// Gives a stage the checkout's folder to itself, on its branch, for one turn, one task or one check. Whoever wants it
// meanwhile waits, first come, first served.

import type { Env } from '../../core/platform'
import { unlessAborted } from '../../core/time-limit'
import { changedFiles } from '../commands/changed-files'
import { currentBranch } from '../commands/current-branch'
import { differing } from '../commands/differing'
import { fetch } from '../commands/fetch'
import { type CheckoutHandle, gitOrThrow } from '../commands/git'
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
import { joinRemote } from '../stage-branches/join-remote'
import { followBase } from '../stage-branches/prepare-base'
import { fileIn } from '../stage-branches/read-file'
import type { StageTarget } from '../stage-branches/records'
import { noteWritten } from './as-before'
import { type Guarded, guard, stashFiles, type Writes } from './guard'
import { filesOfTree, treeOfFolder } from './own-index'
import { lockedGit, occupiedBy, releaseFolder } from './queue'
import { type RivalVersion, resetToRemote, rivalVersion } from './rival-version'

/** The folder, for who has it to itself. */
export interface Tree {
  path: string
  branch: string
  /** Where the branch's work goes in the end. */
  base: string
  /** What didn't go well on the way to the branch and is no reason to stop: "Working offline: …" */
  warning: string | null
  /** The branch of their own that somebody was working on in the folder. */
  left: string | null
  /**
   * Goes around everything that runs others' programs in the folder. Fails when they end on another branch. What they
   * changed outside `writes` (paths, a folder stands for all below it; everything without them, nothing for `[]`)
   * waits in git's stash then, under the name that comes back as `stashed`.
   */
  guard<T>(label: string, work: () => Promise<T>, writes?: Writes): Promise<Guarded<T>>
  /** Brings what others have pushed to the branch into it. Throws when the two don't go together. */
  catchUp(): Promise<void>
  /** Brings what has reached the base branch since into this one. Throws when the two don't go together. */
  followBase(): Promise<void>
  /** What others have pushed of a file that was changed here as well: for files that git can't merge. */
  rivalVersion(path: string): Promise<RivalVersion | null>
  /** Goes on from what others have pushed, in place of the branch's own commits. */
  takeTheirs(): Promise<void>
  /**
   * Moves what was changed in these files since the last commit into git's stash, and gives the name of the entry. With the
   * commit `since`, what was committed since then because another stage took the folder is undone as well.
   */
  stash(label: string, files: readonly string[], since?: string | null): Promise<string | null>
  /** The last commit. */
  head(): Promise<string | null>
  /** Takes the branch back to that commit. What was committed since stays in the files. */
  uncommit(commit: string): Promise<void>
  /** The same, where an agent has committed something since. What only the user has committed stays. */
  uncommitAgentWork(commit: string): Promise<void>
  /** Takes back the commits that may never be pushed, since they have a secret's value. Null: there is none. */
  takeBackSecrets(): Promise<TakenBack | null>
  /** What the commit has changed, as git shows it. Null: it isn't there. */
  show(commit: string): Promise<string | null>
  /** What a file held in that commit. Null: it wasn't there. */
  contentAt(path: string, commit: string): Promise<string | null>
  /** The files that differ from that commit, or from the last one, whether or not they were committed meanwhile. */
  changedFiles(since?: string | null): Promise<string[]>
  /** Everything in the folder, committed or not, as a tree of the repository. */
  snapshot(): Promise<string>
  /** Whether all that wasn't committed among these files is still as it was. */
  hasWorkOf(files: string): Promise<boolean>
  /** The folders with thousands of new files that were installed or built. */
  generatedFolders(): Promise<GeneratedFolder[]>
}

export interface TakenBack {
  /** The last commit before them. */
  before: string
  /** What they had changed. It stays in the folder. */
  files: string[]
}

export interface HoldOptions {
  env?: Env
  signal?: AbortSignal
  /** Hears in a line what is waited for, and what git does. `isTaken`: another stage has the folder. */
  report?: (text: string, isTaken?: boolean) => void
  runId?: string | null
}

type Target = StageTarget | PhaseTarget

export async function hold<T>(
  target: Target,
  { env, signal, report: say = () => {}, runId }: HoldOptions,
  work: (tree: Tree) => Promise<T>,
): Promise<T> {
  const { checkout } = target
  const leave = await queueUp(target, signal, say)
  try {
    let left: string | null = null
    const onLeaving = (branch: string) => {
      left = branch
    }
    const options = { env, runId, onLine: say, take: true, onLeaving }
    const entered =
      'phase' in target
        ? await enterPhase(target, options)
        : { branch: await enterStage(target, options), base: target.project.facts.branch, warning: null }
    signal?.throwIfAborted()
    const { branch } = entered
    const inFolder = <R>(job: (handle: CheckoutHandle) => Promise<R>) =>
      lockedGit(checkout, job, { env, by: target, inFolder: true })
    return await work({
      path: checkout.path,
      ...entered,
      left,
      guard: (label, job, writes) => guard(target, branch, { env, label, writes }, job),
      catchUp: () =>
        inFolder(async handle => {
          await fetch(handle)
          await joinRemote(handle, target, branch)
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
          // What has come with the base branch is there anyway, and the user's to mend.
          const before = (await secretToHoldBack(handle, localRef(branch), localRef(entered.base)))?.lastClean
          const files = before ? await differing(handle, before, localRef(branch)) : []
          if (before) await uncommit(handle, branch, before)
          return before ? { before, files } : null
        }),
      show: commit => inFolder(handle => showCommit(handle, commit)),
      contentAt: (path, commit) => inFolder(handle => fileIn(handle, commit, path)),
      changedFiles: since => inFolder(handle => changedSince(handle, since)),
      snapshot: () => inFolder(treeOfFolder),
      hasWorkOf: files =>
        inFolder(async handle => {
          const since = await differing(handle, files, await treeOfFolder(handle))
          const unfinished = await differing(handle, 'HEAD', files)
          return !unfinished.some(path => since.includes(path))
        }),
      generatedFolders: () => inFolder(generatedFolders),
    })
  } finally {
    releaseFolder(checkout)
    leave()
  }
}

async function uncommit(handle: CheckoutHandle, branch: string, commit: string): Promise<void> {
  // An agent may have gone to another branch, and that one isn't to be moved.
  const isOurs = (await currentBranch(handle)) === branch
  if (!isOurs || !(await isAncestor(handle, commit, 'HEAD'))) return
  // What the user has committed among it gets another name. Nobody may publish a secret's value by that one.
  const own = await ownCommits(handle, [`${commit}..HEAD`])
  const held = own.length ? await secretToHoldBack(handle, 'HEAD', commit) : null
  const tip = held ? held.lastClean : 'HEAD'
  if (own.length && tip && !(await isAncestor(handle, tip, commit))) await keepCommits(handle, tip, branch)
  noteWritten(handle, await differing(handle, commit, 'HEAD'), await filesOfTree(handle, 'HEAD'))
  await gitOrThrow(handle, ['reset', '--soft', commit])
}

async function changedSince(handle: CheckoutHandle, commit?: string | null): Promise<string[]> {
  const committed = commit ? await differing(handle, commit, 'HEAD') : []
  const files = await changedFiles(handle)
  return [...new Set([...committed, ...files.map(({ path }) => path)])]
}

interface Place {
  target: Target
  /** Resolves when it isn't in the line anymore. */
  left: Promise<void>
}

/** By folder, not by project: two projects may share a clone. The first in line has it. */
const waitingLines = new Map<string, Place[]>()

/** Resolves when it is the target's turn, with the step that ends it. */
async function queueUp(
  target: Target,
  signal: AbortSignal | undefined,
  say: (text: string, isTaken?: boolean) => void,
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
    say(occupiedBy(first.target), true)
    await unlessAborted(signal, first.left).catch(error => {
      leave()
      throw error
    })
  }
  return leave
}
