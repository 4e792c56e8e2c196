/** A stage’s way to the base branch in a few words. */
import { Check, GitMerge, GitPullRequest, LoaderCircle, Lock, TriangleAlert, Upload } from 'lucide-react'
import type { StageGitState } from '../../../../main/git'
import { counted, OS } from '../../../ui/format'
import type { KitIcon } from '../../../ui/kit'

interface BranchStatus {
  icon: KitIcon
  tone: 'muted' | 'accent' | 'danger' | 'success' | 'warning'
  text: string
  /** What is left to do once the work is merged, as "2 commits not pushed". */
  warning?: string
  title?: string
  /** A page with more about it. */
  to?: string
  spin?: boolean
  canRetry?: boolean
}

const notPushed = (commits: number) => `${counted(commits, 'commit')} not pushed`

/**
 * The first case that applies wins, so the order of the checks is a ranking: running work hides an
 * error, and an error hides all but a finished merge.
 */
export function branchStatus(
  { busy, error, merged, lacks, base, unpushed, commits, held, waitsAt, isOnlyHere }: StageGitState,
  retrying: boolean,
): BranchStatus {
  if (busy || retrying) return { icon: LoaderCircle, tone: 'accent', text: busy ?? 'Retrying…', spin: true }
  // Null for `unpushed` doesn't count as arrived, only 0 does. An error that comes with an arrived
  // merge is demoted to the warning further down instead of replacing the good news.
  const hasArrived = merged && unpushed === 0 && !lacks && !waitsAt
  if (error && !hasArrived) {
    return { icon: TriangleAlert, tone: 'danger', text: error, title: error, canRetry: true }
  }

  if (waitsAt) {
    return {
      icon: GitPullRequest,
      tone: 'warning',
      text: `Waits in a pull request to ${base}`,
      title: `${base} is protected: somebody has to merge the pull request on GitHub.`,
      to: waitsAt,
    }
  }
  // Like the pull request, this has to be checked before `merged`, or the stage would read as
  // merged into the base branch too early.
  if (lacks) {
    return {
      icon: TriangleAlert,
      tone: 'warning',
      text: `Approved, and not on ${base} yet`,
      title: 'It was approved on another computer, which hasn’t pushed it yet.',
      canRetry: true,
    }
  }
  if (merged) {
    // An error gets this far only when `unpushed` is 0, so the two never compete. With 2 unpushed
    // commits and no error the warning is "2 commits not pushed"; with neither it is undefined,
    // and no retry is offered.
    const warning = unpushed ? notPushed(unpushed) : (error ?? undefined)
    return {
      icon: GitMerge,
      tone: 'success',
      text: `Merged into ${base}`,
      warning,
      canRetry: Boolean(warning),
    }
  }
  const ahead = `${counted(commits, 'commit')} ahead of ${base}`
  const noChanges = `No changes yet · from ${base}`
  // This case and `held` precede the check of `unpushed`, so work that is meant to stay here isn't
  // reported as missing on the remote.
  if (isOnlyHere) {
    return {
      icon: Check,
      tone: 'muted',
      text: commits ? ahead : noChanges,
      title: `This repository has no remote, so the work stays on ${OS.thisDevice}.`,
    }
  }
  if (held) {
    return {
      icon: Lock,
      tone: 'muted',
      text: `On ${OS.thisDevice} until you approve it`,
      title: 'Nothing is pushed to an imported repository before that.',
    }
  }
  // Null and 0 differ here: null gives "Not on the remote yet", 3 gives "3 commits not pushed",
  // and 0 falls through to the last line.
  if (unpushed === null || unpushed > 0) {
    return {
      icon: Upload,
      // Before its first commit there is nothing to push.
      tone: unpushed || commits ? 'warning' : 'muted',
      text: unpushed ? notPushed(unpushed) : 'Not on the remote yet',
      title: 'Plovin pushes on the next change, or use Retry.',
    }
  }

  return { icon: Check, tone: 'muted', text: commits ? `${ahead} · pushed` : noChanges }
}
