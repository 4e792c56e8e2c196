/**
 * What a pull request’s report comes to: in one word and a sentence, and for each of the three things that can hold a
 * merge up.
 */
import {
  Ban,
  Check,
  CircleAlert,
  CircleCheck,
  CircleMinus,
  CircleQuestionMark,
  CircleX,
  Eye,
  GitMerge,
  LoaderCircle,
} from 'lucide-react'
import type { PullRequestReport } from '../../../../main/stages/build/pull-request/records'
import { counted, formatDuration } from '../../../ui/format'
import type { KitIcon, StatusTone } from '../../../ui/kit'

interface Look {
  icon: KitIcon
  tone: StatusTone
  spin?: boolean
}

/**
 * Shared by the states that are still in progress. It is spread first where a field has to differ,
 * as the neutral tone of an unknown mergeability does.
 */
const CHECKING: Look = { icon: LoaderCircle, tone: 'accent', spin: true }

export interface Standing extends Look {
  label: string
  sentence: string
}

/** `fixer`: the name of the agent that fixes the pull request right now, or null. */
export function standingOf(report: PullRequestReport, fixer: string | null): Standing {
  // The conditions below run from most to least decisive and the first match returns, so their
  // order is part of the result. Moving one changes the verdict of reports that meet several.
  const { state, number, phase, problems, ci, mergeable, review } = report
  const pr = `PR #${number}`
  if (state === 'merged') {
    return { label: 'Merged', icon: GitMerge, tone: 'success', sentence: `${pr} is merged.` }
  }
  // Comes before the problems, because a closed pull request may list its closing as one, and
  // would then be called Blocked without the advice to reopen it.
  if (state === 'closed') {
    const sentence = `${pr} was closed on GitHub; reopen it to approve phase ${phase}.`
    return { label: 'Closed', icon: Ban, tone: 'danger', sentence }
  }
  // A running fix outranks the problems it is working on: with “Behind main” and a fixer the label
  // is Fixing, and with fixer null it is Blocked.
  if (fixer) return { label: 'Fixing', ...CHECKING, sentence: `${fixer} is fixing ${pr}.` }
  if (problems.length) {
    const sentence = `Phase ${phase} can’t be approved until this PR is mergeable.`
    return { label: 'Blocked', icon: Ban, tone: 'danger', sentence }
  }
  // One open question is enough: pending checks hold the verdict at Checking even if the branch
  // has no conflicts.
  if (ci.state === 'pending' || mergeable === 'unknown') {
    return { label: 'Checking', ...CHECKING, sentence: `GitHub is still checking ${pr}.` }
  }
  // What couldn’t be read must not pass for good news. Without this and the review check below,
  // such a report would fall through to Ready.
  if (ci.unread) {
    const sentence = `GitHub didn’t tell how the checks of ${pr} went.`
    return { label: 'Unknown', icon: CircleQuestionMark, tone: 'warning', sentence }
  }
  if (review.unread) {
    const sentence = `GitHub didn’t tell whether reviewers of ${pr} want changes.`
    return { label: 'Unknown', icon: CircleQuestionMark, tone: 'warning', sentence }
  }
  const sentence = `${pr} can be merged: approve phase ${phase} to merge it.`
  return { label: 'Ready', icon: Check, tone: 'success', sentence }
}

interface Aspect extends Look {
  label: string
  value: string
  note: string
}

/**
 * The order is relied on by position in the tests. Each helper returns everything but the label,
 * which is added here.
 */
export const aspectsOf = (report: PullRequestReport): Aspect[] => [
  { label: 'Mergeability', ...mergeability(report) },
  { label: 'CI', ...ciOf(report) },
  { label: 'Review', ...reviewOf(report) },
]

type AspectVerdict = Omit<Aspect, 'label'>

function mergeability({ mergeable, conflicts, base, behindBy }: PullRequestReport): AspectVerdict {
  const icon = GitMerge
  switch (mergeable) {
    case 'conflicts': {
      // The files may be unknown although the conflict is certain. An empty list then gives the
      // plain word instead of “0 conflicts”, while one file gives “1 conflict”.
      const value = conflicts.length ? counted(conflicts.length, 'conflict') : 'Conflicts'
      return { icon, tone: 'danger', value, note: `with ${base}` }
    }
    case 'behind': {
      // Null and 0 both lead to the general advice, since neither gives a count worth showing; 1
      // gives “1 commit to merge in”.
      const note = behindBy ? `${counted(behindBy, 'commit')} to merge in` : 'update the branch first'
      return { icon, tone: 'warning', value: `Behind ${base}`, note }
    }
    case 'blocked':
      return { icon, tone: 'warning', value: 'Blocked', note: 'branch protection rules' }
    case 'unknown':
      return { ...CHECKING, tone: 'neutral', value: 'Checking…', note: 'GitHub is computing it' }
    case 'clean':
      return { icon, tone: 'success', value: 'No conflicts', note: `with ${base}` }
  }
}

function ciOf({ ci }: PullRequestReport): AspectVerdict {
  const { state, total, skipped = 0, failed, running, provider, durationMs, unread } = ci
  // A null duration becomes false and is filtered out along with a missing provider. A duration of
  // 0 is still formatted, because the test is against null. With both facts the note reads “GitHub
  // Actions · 3m 04s”; with neither, the fallback below applies.
  const facts = [provider, durationMs !== null && formatDuration(durationMs)].filter(Boolean)
  const note = facts.join(' · ') || 'on the latest commit'
  // Has to precede the switch: a failed read can come with state “none”, which would otherwise be
  // shown as “No checks”.
  if (unread) return { icon: CircleQuestionMark, tone: 'warning', value: 'Not read', note: unread }
  switch (state) {
    case 'failure':
      return { icon: CircleX, tone: 'danger', value: `${failed} of ${total} failing`, note }
    case 'pending':
      return { ...CHECKING, value: pendingText(total, running), note }
    case 'success':
      // Skipped checks count towards the total. With 3 in total, 3 skipped gives “All skipped” in
      // a neutral tone, 1 skipped gives “2 passing, 1 skipped”, and none gives “All 3 passing”.
      if (skipped === total) return { icon: CircleMinus, tone: 'neutral', value: 'All skipped', note }
      return {
        icon: CircleCheck,
        tone: 'success',
        note,
        value: skipped ? `${total - skipped} passing, ${skipped} skipped` : `All ${total} passing`,
      }
    case 'none':
      return { icon: CircleMinus, tone: 'neutral', value: 'No checks', note }
  }
}

function reviewOf({ draft, review }: PullRequestReport): AspectVerdict {
  const { approvals, changesRequested, unread } = review
  if (unread) return { icon: CircleQuestionMark, tone: 'warning', value: 'Not read', note: unread }
  // One request for changes outweighs the approvals: 1 approval and 2 requests read “Changes
  // requested, 2 reviewers”.
  if (changesRequested) {
    const note = counted(changesRequested, 'reviewer')
    return { icon: CircleAlert, tone: 'danger', value: 'Changes requested', note }
  }
  const note = counted(approvals, 'approval')
  if (approvals) return { icon: CircleCheck, tone: 'success', value: 'Approved', note }
  // Reached with no approvals, so the note says 0, after “draft” if the pull request is one.
  return { icon: Eye, tone: 'warning', value: 'Awaiting you', note: `${draft ? 'draft · ' : ''}${note}` }
}

/** A workflow may go on after its checks have ended: then none is running, and CI is still pending. */
const pendingText = (total: number, running: number) => {
  // With a total of 3, 2 running gives “2 running” and 0 running gives “Still running”. A total of
  // 0 means no check has been reported yet.
  if (running) return `${running} running`
  if (total) return 'Still running'
  return 'Not started yet'
}
