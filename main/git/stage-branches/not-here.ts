// Notices approved work that is missing here: it was approved on another computer, which couldn't push it yet. Else the
// next stage would begin without it, and nobody would know.

import { resolveBase } from '../checkout/base-branch'
import { lockedGit } from '../checkout/queue'
import { fetch } from '../commands/fetch'
import { type CheckoutHandle, must } from '../commands/git'
import { sha } from '../commands/sha'
import { newestRef } from '../phase-branches/conflicts'
import { phaseLabel } from '../phase-branches/names'
import type { MergedPhase } from '../phase-branches/records'
import { approved } from './approved'
import { stageLabel, stageMarks } from './names'
import type { StageTarget } from './records'

interface Work {
  label: string
  /** The commit that brought it to the base branch. */
  commit: string
  /** Arguments for `git log` that find the same work when it was merged as other commits. */
  searchArgs: string[]
}

/**
 * Gives the sentence for the user when approved work of this stage is missing here. Null: all is here, or the stage has
 * nothing that could be missing.
 */
export async function describeMissingWork(target: StageTarget, phases: readonly MergedPhase[] = []) {
  const { stage, project, checkout } = target
  const works = phases.flatMap(unpublishedWorkOf)

  // An approval names the last commit that the stage's branch had on the approving computer. When the remote's branch
  // ended with another one, that is named as well, and the first still had to be pushed.
  const [commit, commitOnRemote] = (approved(stage) && stage.gate.commits) || []
  if (commit && commitOnRemote) {
    works.push({
      label: `The last of stage ${stageLabel(stage)}`,
      commit,
      searchArgs: sinceApproval(target),
    })
  }
  if (!works.length) return null

  return lockedGit(checkout, async handle => {
    await fetch(handle)
    return findMissingWork(handle, target, await resolveBase(handle, project.facts.branch), works)
  })
}

/** The merge of a phase, unless the remote has it for sure. */
export function unpublishedWorkOf(phase: MergedPhase): Work[] {
  const label = phaseLabel(phase)
  const searchArgs = [`--grep=Plovin-Phase: ${label}`]
  return phase.isPublished ? [] : [{ label: `Phase ${label}`, commit: phase.commit, searchArgs }]
}

/** Finds work that has arrived since the approval as another commit: squashed, or copied. */
const sinceApproval = ({ stage }: Pick<StageTarget, 'stage'>) => [
  '--no-merges',
  `--since=${stage.gate.approvedAt}`,
]

/** Whether the base branch has the approved work though its commits are missing here. */
export const hasArrivedOtherwise = (
  handle: CheckoutHandle,
  target: Pick<StageTarget, 'project' | 'stage'>,
  base: string,
): Promise<boolean> => isOnBase(handle, target, base, sinceApproval(target))

/** Whether the base branch has commits of the stage that these arguments for `git log` find. */
async function isOnBase(
  handle: CheckoutHandle,
  { project, stage }: Pick<StageTarget, 'project' | 'stage'>,
  base: string,
  searchArgs: readonly string[],
): Promise<boolean> {
  const marks = stageMarks(project, stage).map(mark => `--grep=${mark}`)
  const search = ['log', '-1', '--format=%H', '--fixed-strings', '--all-match', ...marks, ...searchArgs]
  return (await must(handle, [...search, await newestRef(handle, base), '--'])) !== ''
}

/** The sentence about the first of these works that is missing. Null: all are here. */
export async function findMissingWork(
  handle: CheckoutHandle,
  target: StageTarget,
  base: string,
  works: readonly Work[],
): Promise<string | null> {
  for (const { label, commit, searchArgs } of works) {
    if (await sha(handle, commit)) continue
    if (!(await isOnBase(handle, target, base, searchArgs))) {
      return `${label} isn’t on ${base} yet: it was approved on another computer, which hasn’t pushed it. What is done now goes on without it.`
    }
  }
  return null
}
