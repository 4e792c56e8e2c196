// How stage branches are named, and how commits say which stage they belong to. Stored repositories are read by these
// words: they never change.

import { nameSlug, pad2 } from '../../../common/texts'
import type { Project, Stage } from '../../session/records'
import { resolveBase } from '../checkout/base-branch'
import { repositories } from '../checkout-types'
import { type BranchTips, branchTips, tipsOf } from '../commands/branch-tips'
import { commitInFile } from '../commands/commit-in-file'
import { type CheckoutHandle, gitOrThrow } from '../commands/git'
import { CONTACT_EMAIL } from '../commands/identity'
import { validBranch } from '../commands/valid-branch'
import type { GitProject, StageTarget } from './records'

export const FALLBACK_PATTERN = 'plovin/stage-{stage}-{slug}'

const LONGEST_SLUG = 40

type NamedStage = Pick<Stage, 'number' | 'name'>

export const slugOf = (name: string): string => nameSlug(name, 'stage', LONGEST_SLUG)

export const branchName = (pattern: string, { number, name }: NamedStage): string =>
  pattern.replaceAll('{stage}', pad2(number)).replaceAll('{slug}', slugOf(name))

/** "03 · Visual identity" */
export const stageLabel = ({ number, name }: NamedStage): string => `${pad2(number)} · ${oneLine(name)}`

export const stageSubject = ({ number, name }: NamedStage): string =>
  `docs(stage-${pad2(number)}): ${oneLine(name)}`

export const patternOf = async (): Promise<string> =>
  (await repositories().getDefaults()).branchPattern || FALLBACK_PATTERN

export async function branchOf(
  handle: CheckoutHandle,
  { project, stage }: { project: Pick<GitProject, 'id' | 'facts'>; stage: NamedStage },
): Promise<string> {
  const wanted = branchName(await patternOf(), stage)
  const valid = await validBranch(handle, wanted)
  return ownBranch(handle, project, valid ? wanted : branchName(FALLBACK_PATTERN, stage))
}

/** Whether a branch may belong to a stage or to one of its phases. */
export async function isStageBranch(branch: string, stages: readonly NamedStage[]): Promise<boolean> {
  const pattern = await patternOf()
  return stages.some(stage => {
    const [start] = pattern.replaceAll('{stage}', pad2(stage.number)).split('{slug}', 1)
    return branch.startsWith(start || branchName(pattern, stage))
  })
}

/** The last paragraph of every commit message. */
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

/** The marks by which a stage's commits are found again, also after the stage was renamed. */
export const stageMarks = (project: Pick<Project, 'id'>, { number }: NamedStage): string[] => [
  `Plovin-Project: ${project.id}`,
  `Plovin-Stage: ${pad2(number)} · `,
]

/**
 * Where a branch stood when its approval met a conflict, until that is resolved: what is committed there since then belongs to what was
 * approved.
 */
export const conflictRef = ({ stage }: Pick<StageTarget, 'stage'>, branch: string): string =>
  `refs/plovin/conflict/${Date.parse(stage.gate.approvedAt ?? '') || 0}/${branch}`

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
 * A branch belongs to one project: on a repository that another one has worked on, this one would begin with its draft.
 * While the other's work is open on the branch, this project's has the end of its id behind the name, and keeps it.
 */
async function ownBranch(
  handle: CheckoutHandle,
  { id, facts }: Pick<GitProject, 'id' | 'facts'>,
  name: string,
): Promise<string> {
  const own = `${name}-${id.replace(/[^a-z\d]/gi, '').slice(-SUFFIX_LENGTH)}`
  const [itself, others, base] = (await branchTips(handle, [name, own, facts.branch])).map(existingTips)
  if (others?.length) return own
  const tip = itself?.[0]
  if (!tip || base?.includes(tip)) return name
  if ((await commitInFile(handle, tip))?.includes(`${PROJECT_KEY}: ${id}`)) return name
  const merged = base?.length ? base : await tipsOfBase(handle, facts.branch)
  const last = ['log', '-1', `--grep=^${PROJECT_KEY}: `, `--format=%(trailers:key=${PROJECT_KEY},valueonly)`]
  const newest = (await gitOrThrow(handle, [...last, tip, '--not', ...merged])).trim().split('\n').at(-1)
  return newest && newest !== id ? own : name
}

const existingTips = ({ local, remote }: BranchTips) => [local, remote].filter(commit => commit !== null)

const tipsOfBase = async (handle: CheckoutHandle, wanted: string): Promise<string[]> =>
  existingTips(await tipsOf(handle, await resolveBase(handle, wanted)))
