// Names the branches of stages, and words the lines in commits that name their stage. These words never change, since
// they are read from existing repositories.

import { nameSlug, pad2 } from '../../../common/texts'
import type { Project, Stage } from '../../session/records'
import { resolveBase } from '../checkout/base-branch'
import { repositories } from '../checkout-types'
import { type BranchTips, branchTips, tipsOf } from '../commands/branch-tips'
import { commitInFile } from '../commands/commit-in-file'
import { type CheckoutHandle, must } from '../commands/git'
import { CONTACT_EMAIL } from '../commands/identity'
import { validBranch } from '../commands/valid-branch'
import type { GitProject, GitStage, StageTarget } from './records'

/** Used when the user's pattern gives names that git doesn't allow. */
export const FALLBACK_PATTERN = 'plovin/stage-{stage}-{slug}'

/** In characters. */
const LONGEST_SLUG = 40

type NamedStage = Pick<Stage, 'number' | 'name'>

export const slugOf = (name: string): string => nameSlug(name, 'stage', LONGEST_SLUG)

/** The stage's branch by this pattern: "plovin/stage-03-visual-identity" */
export const branchName = (pattern: string, { number, name }: NamedStage): string =>
  pattern.replaceAll('{stage}', pad2(number)).replaceAll('{slug}', slugOf(name))

/** "03 · Visual identity" */
export const stageLabel = ({ number, name }: NamedStage): string => `${pad2(number)} · ${oneLine(name)}`

/** Begins the subject of a stage's commits: "docs(stage-03): Visual identity" */
export const stageSubject = ({ number, name }: NamedStage): string =>
  `docs(stage-${pad2(number)}): ${oneLine(name)}`

/** The pattern for names of branches, from the user's settings. */
export const patternOf = async (): Promise<string> =>
  (await repositories().getDefaults()).branchPattern || FALLBACK_PATTERN

/** The branch of a stage in this repository. */
export async function branchOf(
  handle: CheckoutHandle,
  { project, stage }: { project: Pick<GitProject, 'id' | 'facts'>; stage: NamedStage },
): Promise<string> {
  const patternName = branchName(await patternOf(), stage)
  const isValid = await validBranch(handle, patternName)
  return ownBranch(handle, project, isValid ? patternName : branchName(FALLBACK_PATTERN, stage))
}

/** Whether a branch may belong to a stage or to one of its phases. */
export async function isStageBranch(branch: string, stages: readonly NamedStage[]): Promise<boolean> {
  // Git may refuse the names that the user's pattern gives.
  const patterns = [await patternOf(), FALLBACK_PATTERN]
  return stages.some(stage =>
    patterns.some(pattern => {
      const [prefix] = pattern.replaceAll('{stage}', pad2(stage.number)).split('{slug}', 1)
      return branch.startsWith(prefix || branchName(pattern, stage))
    }),
  )
}

/** The last paragraph of every commit message. It names the project, the stage and the run. */
export const trailers = (
  project: Pick<Project, 'id'>,
  stage: NamedStage,
  runNumber?: number | null,
): string =>
  [
    `Plovin-Project: ${project.id}`,
    `Plovin-Stage: ${stageLabel(stage)}`,
    runNumber && `Plovin-Run: ${runNumber}`,
    `Co-authored-by: Plovin <${CONTACT_EMAIL}>`,
  ]
    .filter(Boolean)
    .join('\n')

/** The texts in messages by which a stage's commits are found, also after the stage was renamed. */
export const stageMarks = (project: Pick<Project, 'id'>, { number }: NamedStage): string[] => [
  `Plovin-Project: ${project.id}`,
  `Plovin-Stage: ${pad2(number)} · `,
]

/**
 * The reference that marks where a branch ended when its merge after an approval had a conflict. What the user merges
 * there after that resolves the conflict (`resolutionOf`). The time of the approval is in its name, so that a later one
 * gets another.
 */
export const conflictRef = ({ stage }: Pick<StageTarget, 'stage'>, branch: string): string =>
  `refs/plovin/conflict/${approvalTime(stage)}/${branch}`

/** When the stage was approved, in milliseconds. 0: it never was. */
export const approvalTime = ({ gate }: Pick<GitStage, 'gate'>): number =>
  Date.parse(gate.approvedAt ?? '') || 0

/** Replaces line breaks and the like by single blanks. */
export const oneLine = (text: string): string => text.replace(/[\s\p{Cc}]+/gu, ' ').trim()

/** A commit message of these paragraphs; empty ones are left out. */
export const joinParagraphs = (...paragraphs: (string | null | undefined)[]): string =>
  paragraphs
    .map(text => text?.replaceAll('\0', '').trim())
    .filter(Boolean)
    .join('\n\n')

const PROJECT_KEY = 'Plovin-Project'
const SUFFIX_LENGTH = 8

/**
 * Gives the project a branch of its own when another project has unmerged work on the branch `name` in the same
 * repository. The own branch has the end of the project's id behind the name, and is used from then on.
 */
async function ownBranch(
  handle: CheckoutHandle,
  { id, facts }: Pick<GitProject, 'id' | 'facts'>,
  name: string,
): Promise<string> {
  const ownName = `${name}-${id.replace(/[^a-z\d]/gi, '').slice(-SUFFIX_LENGTH)}`
  const tips = await branchTips(handle, [name, ownName, facts.branch])
  const [sharedTips, ownTips, baseTips] = tips.map(existingTips)
  if (ownTips?.length) return ownName
  const tip = sharedTips?.[0]
  if (!tip || baseTips?.includes(tip)) return name

  // Usually the last commit names this project, and reading it from its file is quick.
  if ((await commitInFile(handle, tip))?.includes(`${PROJECT_KEY}: ${id}`)) return name
  const merged = baseTips?.length ? baseTips : await tipsOfBase(handle, facts.branch)
  const search = [
    'log',
    '-1',
    `--grep=^${PROJECT_KEY}: `,
    `--format=%(trailers:key=${PROJECT_KEY},valueonly)`,
  ]
  const newest = (await must(handle, [...search, tip, '--not', ...merged])).trim().split('\n').at(-1)
  return newest && newest !== id ? ownName : name
}

const existingTips = ({ local, remote }: BranchTips) => [local, remote].filter(commit => commit !== null)

const tipsOfBase = async (handle: CheckoutHandle, wanted: string): Promise<string[]> =>
  existingTips(await tipsOf(handle, await resolveBase(handle, wanted)))
