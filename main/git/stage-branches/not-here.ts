// What was approved without a network is on the other computer alone, and whoever goes on here would go on without it in silence.

import { resolveBase } from '../checkout/base-branch'
import { lockedGit } from '../checkout/queue'
import { fetch } from '../commands/fetch'
import { type CheckoutHandle, gitOrThrow } from '../commands/git'
import { sha } from '../commands/sha'
import { newestRef } from '../phase-branches/conflicts'
import { phaseLabel } from '../phase-branches/names'
import type { MergedPhase } from '../phase-branches/records'
import { isApproved } from './approved'
import { stageLabel, stageMarks } from './names'
import type { StageTarget } from './records'

interface Work {
  label: string
  commit: string
  /** Of the stage's commits, those that it may have become: it may have been merged in another form. */
  searchArgs: string[]
}

/** For a stage that builds on this one. Null: all is here, or there is no repository that could tell. */
export async function describeMissingWork(target: StageTarget, phases: readonly MergedPhase[] = []) {
  const { stage, project, checkout } = target
  const works = phases.flatMap(unpublishedWorkOf)
  // The remote's branch ended with another one then: this was still to be pushed.
  const [commit, pushed] = (isApproved(stage) && stage.gate.commits) || []
  const became = ['--no-merges', `--since=${stage.gate.approvedAt}`]
  if (commit && pushed) {
    works.push({ label: `The last of stage ${stageLabel(stage)}`, commit, searchArgs: became })
  }
  if (!works.length) return null
  return lockedGit(checkout, async handle => {
    await fetch(handle)
    return findMissingWork(handle, target, await resolveBase(handle, project.facts.branch), works)
  })
}

export function unpublishedWorkOf(phase: MergedPhase): Work[] {
  const label = phaseLabel(phase)
  const became = [`--grep=Plovin-Phase: ${label}`]
  return phase.isPublished ? [] : [{ label: `Phase ${label}`, commit: phase.commit, searchArgs: became }]
}

export async function findMissingWork(
  handle: CheckoutHandle,
  { project, stage }: StageTarget,
  base: string,
  works: readonly Work[],
): Promise<string | null> {
  const marks = stageMarks(project, stage).map(mark => `--grep=${mark}`)
  for (const { label: what, commit, searchArgs: became } of works) {
    if (await sha(handle, commit)) continue
    const search = ['log', '-1', '--format=%H', '--fixed-strings', '--all-match', ...marks, ...became]
    if (!(await gitOrThrow(handle, [...search, await newestRef(handle, base), '--']))) {
      return `${what} isn’t on ${base} yet: it was approved on another computer, which hasn’t pushed it. What is done now goes on without it.`
    }
  }
  return null
}
