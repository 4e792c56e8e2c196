// What was approved without a network is on the other computer alone, and whoever goes on here would go on without it in silence.

import { resolveBase } from '../checkout/base-branch'
import { lockedGit } from '../checkout/queue'
import { fetch } from '../commands/fetch'
import { type CheckoutHandle, gitOrThrow } from '../commands/git'
import { sha } from '../commands/sha'
import { newestRef } from '../phase-branches/conflicts'
import { phaseLabel } from '../phase-branches/names'
import type { MergedPhase } from '../phase-branches/records'
import { approved } from './approved'
import { stageLabel, stageMarks } from './names'
import type { StageTarget } from './records'

interface Work {
  what: string
  commit: string
  /** Of the stage's commits, those that it may have become: it may have been merged in another form. */
  became: string[]
}

/** For a stage that builds on this one. Null: all is here, or there is no repository that could tell. */
export async function notHere(target: StageTarget, phases: readonly MergedPhase[] = []) {
  const { stage, project, checkout } = target
  const works = phases.flatMap(workOf)
  // The remote's branch ended with another one then: this was still to be pushed.
  const [commit, pushed] = (approved(stage) && stage.gate.commits) || []
  const became = ['--no-merges', `--since=${stage.gate.approvedAt}`]
  if (commit && pushed) works.push({ what: `The last of stage ${stageLabel(stage)}`, commit, became })
  if (!works.length) return null
  return lockedGit(checkout, async handle => {
    await fetch(handle)
    return notArrived(handle, target, await resolveBase(handle, project.facts.branch), works)
  })
}

export function workOf(phase: MergedPhase): Work[] {
  const label = phaseLabel(phase)
  const became = [`--grep=Plovin-Phase: ${label}`]
  return phase.isPublished ? [] : [{ what: `Phase ${label}`, commit: phase.commit, became }]
}

export async function notArrived(
  handle: CheckoutHandle,
  { project, stage }: StageTarget,
  base: string,
  works: readonly Work[],
): Promise<string | null> {
  const marks = stageMarks(project, stage).map(mark => `--grep=${mark}`)
  for (const { what, commit, became } of works) {
    if (await sha(handle, commit)) continue
    const search = ['log', '-1', '--format=%H', '--fixed-strings', '--all-match', ...marks, ...became]
    if (!(await gitOrThrow(handle, [...search, await newestRef(handle, base), '--']))) {
      return `${what} isn’t on ${base} yet: it was approved on another computer, which hasn’t pushed it. What is done now goes on without it.`
    }
  }
  return null
}
