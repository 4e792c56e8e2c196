// The turn that mends a phase's pull request: conflicts with the base branch, and checks that fail.

import type { PhaseConflict } from '../../../git'
import type { CheckEntry } from '../pull-request/records'
import { COMMON_RULES, NO_GIT_RULE, REQUIREMENTS_RULE, sections } from './sections'

export const PULL_REQUEST_PROTOCOL = [
  'You are running headless inside Plovin Arbenza and fix a build phase’s pull request so that it can be merged. Nobody answers questions.',
  `- When there are conflicts, Plovin has already started merging the base branch, or what others have pushed, into the phase’s branch: resolve them in the files. ${NO_GIT_RULE} Plovin concludes the merge, commits and pushes.`,
  '- Don’t edit .vask/specs/, .vask/features/ or .vask/design/.',
  `- ${REQUIREMENTS_RULE}`,
  COMMON_RULES,
  '- Track your steps in your task list (TaskCreate, or TodoWrite).',
  `- End your final message with exactly one of these lines:
  COMMIT: <a conventional commit subject for the fix, e.g. "fix(engagement): weight whatsapp events as configured">
  BLOCKED: <one sentence: what is missing, and what the user has to do>`,
].join('\n')

export interface PullRequestFix {
  /** The project's name. */
  project: string
  /** Null: it isn't about a phase, but about the fixes of later stages' findings, which are on the stage's own branch. */
  phase: { number: number; name: string } | null
  /** Null: there is none. The work is only to be merged with what others have pushed. */
  pullRequest: { number: number; url: string } | null
  base: string
  /** What the conflicts are with: the base branch, or what others have pushed to the phase's own. */
  merging: string
  conflicts: readonly (Pick<PhaseConflict, 'path' | 'lockfile'> & { reason: string | null })[]
  failing: readonly Pick<CheckEntry, 'name' | 'excerpt'>[]
  /** From 1. */
  attempt: number
  /** Why the attempt before this one has stopped. Null: there was none, or it went well. */
  stopped: string | null
}

export function pullRequestPrompt(fix: PullRequestFix): string {
  const { project, phase, pullRequest, base, attempt, stopped } = fix
  const work = phase ? `phase ${phase.number} · ${phase.name}` : 'the fixes'
  const lastStop = stopped ? ` The last one stopped: ${stopped}` : ''
  return sections(
    pullRequest
      ? `Fix pull request #${pullRequest.number} (${pullRequest.url}) — ${work} of the ${project} MVP — so it can be merged into ${base}.`
      : `Bring ${work} of the ${project} MVP together with what others have pushed.`,
    attempt > 1 && `This is attempt ${attempt}.${lastStop}`,
    conflictsOf(fix),
    checksOf(fix),
    `Then:
1. Run the project’s tests, lint and typecheck that exist, and fix what fails.
2. Keep the change to what ${pullRequest ? 'the PR' : 'the merge'} needs. Don’t refactor unrelated code.
3. Finish with a two- or three-line summary of what changed, then the COMMIT (or BLOCKED) line.`,
  )
}

function conflictsOf({ conflicts, merging, phase }: PullRequestFix): string {
  if (!conflicts.length) return ''
  const lockfiles = conflicts.filter(({ lockfile }) => lockfile).map(({ path }) => path)
  const branch = phase ? 'phase' : 'stage'
  return [
    `The working tree is in the middle of merging ${merging} into the ${branch}’s branch, and these files have conflicts (marked <<<<<<<, ======= and >>>>>>>):`,
    ...conflicts.map(({ path, reason }) => (reason ? `- ${path} — ${reason}` : `- ${path}`)),
    `Resolve every conflict so that both sides’ intent survives: the changes of ${merging} and this ${branch}’s work. Remove every marker. Don’t merge lock files by hand (${lockfiles.join(', ') || 'none here'}): settle the manifest (package.json…) first, then regenerate the lock file with the project’s package manager.`,
  ].join('\n')
}

function checksOf({ failing, base }: PullRequestFix): string {
  if (!failing.length) return ''
  return [
    'These CI checks fail on the PR’s latest commit:',
    ...failing.flatMap(({ name, excerpt }) => {
      const lines = (excerpt ?? []).map(({ text }) => `    ${text.trim()}`)
      return [`- ${name}${lines.length ? ':' : ''}`, ...lines]
    }),
    `Reproduce them locally with the project’s own scripts and fix the cause. Change a test only when it is wrong, for example because of what changed on ${base}.`,
  ].join('\n')
}
