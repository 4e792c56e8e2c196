// Reads the state of a stage's branch for the stage screens. It changes nothing, and doesn't wait for the checkout's queue.

import { redact } from '../../core/process'
import { fail, ok, type Result } from '../../core/result'
import { getProject } from '../../session'
import type { Project, Stage } from '../../session/records'
import { approvedTip } from '../checkout/approved-base'
import { resolveBase } from '../checkout/base-branch'
import { open } from '../checkout/open'
import { publicationOf } from '../checkout/publish-base'
import { findCheckout, GITHUB_HOST } from '../checkout-types'
import { aheadBehind } from '../commands/ahead-behind'
import { tipsOf } from '../commands/branch-tips'
import { type CheckoutHandle, git } from '../commands/git'
import { messageOf } from '../commands/git-error'
import { hasRemote } from '../commands/has-remote'
import { literalPaths } from '../commands/pathspec'
import { localRef, remoteRef, waitingRef } from '../commands/refs'
import { sha } from '../commands/sha'
import { isAboutAddress } from '../commands/why'
import { approved, isReadOnly } from './approved'
import { approvedCommit, isToBeMerged } from './approved-commit'
import { isListening, pushState } from './listeners'
import { branchName, branchOf, patternOf } from './names'
import { hasArrivedOtherwise } from './not-here'
import { noteOf } from './notes'
import { pathsOf } from './paths'
import type { GitProject, GitStage, StageGitState, StageTarget } from './records'

/** How the branch of a stage stands. */
export async function describe(project: GitProject, stage: GitStage): Promise<StageGitState> {
  const checkout = await findCheckout(project.id)
  return checkout ? readState(await open(checkout), project, stage) : unknownState(project, stage)
}

/** The state when the project has no checkout on this computer. */
const unknownState = async (project: GitProject, stage: GitStage): Promise<StageGitState> => ({
  atAddress: isAboutAddress(noteOf(project.id, stage.number).error ?? ''),
  projectId: project.id,
  stageNumber: stage.number,
  branch: branchName(await patternOf(), stage),
  base: project.facts.branch,
  checkout: null,
  exists: false,
  current: false,
  head: null,
  commits: 0,
  unpushed: null,
  merged: false,
  branchUrl: null,
  commitUrl: null,
  ...noteOf(project.id, stage.number),
})

async function readState(
  handle: CheckoutHandle,
  project: GitProject,
  stage: GitStage,
): Promise<StageGitState> {
  const [branch, base] = await Promise.all([
    branchOf(handle, { project, stage }),
    resolveBase(handle, project.facts.branch),
  ])
  const tips = await tipsOf(handle, branch)
  const approvedBase = await approvedTip(handle, base)

  const target = { project, stage }
  const commit = approved(stage) ? await approvedCommit(handle, target, branch, base) : null
  const isWaiting = commit && (await isToBeMerged(handle, target, commit, approvedBase))
  const merged = approved(stage) && !isWaiting
  const lacks = merged && !commit && (await lacksWork(handle, target, base))

  const isOnlyHere = !(await hasRemote(handle))

  // The work of a merged stage is on the base branch.
  const shownBranch = merged ? base : branch
  const [head, work, unpushed] = await Promise.all([
    lastCommit(handle, merged && approvedBase ? approvedBase : localRef(branch)),
    merged ? null : aheadBehind(handle, localRef(branch), approvedBase ?? localRef(base)),
    merged
      ? aheadBehind(handle, waitingRef(base), remoteRef(base))
      : aheadBehind(handle, localRef(branch), remoteRef(branch)),
  ])
  // `unpushed` is null when nothing waits, and when the remote doesn't have the branch.
  const isAllPushed = isOnlyHere || (merged && !(await sha(handle, waitingRef(base))))

  // The remote may have the same content by other commits, or in a pull request that waits. Then nothing is left to push.
  const publication = merged && !isAllPushed ? await publicationOf(handle, base) : null
  const repositoryUrl = handle.github && `https://${GITHUB_HOST}/${handle.github}`
  const branchPath = shownBranch.split('/').map(encodeURIComponent).join('/')
  const search = new URLSearchParams({ q: `is:pr head:${publication?.waitsOn}` })
  return {
    ...(await unknownState(project, stage)),
    branch,
    base,
    checkout: handle.display,
    exists: !!tips.local,
    current: tips.current,
    head,
    commits: work?.ahead ?? 0,
    unpushed: isAllPushed || publication?.isThere || publication?.waitsOn ? 0 : (unpushed?.ahead ?? null),
    merged,
    lacks,
    waitsAt: publication?.waitsOn && repositoryUrl ? `${repositoryUrl}/pulls?${search}` : null,
    held: isReadOnly(project),
    isOnlyHere,
    branchUrl: repositoryUrl && `${repositoryUrl}/commits/${branchPath}`,
    commitUrl: repositoryUrl && head && `${repositoryUrl}/commit/${head.sha}`,
  }
}

/** Whether the stage was approved on a computer that hasn't pushed its work yet. */
async function lacksWork(
  handle: CheckoutHandle,
  { project, stage }: Pick<StageTarget, 'project' | 'stage'>,
  base: string,
): Promise<boolean> {
  if (stage.gate.commits?.length) return !(await hasArrivedOtherwise(handle, { project, stage }, base))
  const paths = await pathsOf(handle, stage)
  if (!paths.length) return false
  const refs = [localRef(base), remoteRef(base)]
  const listings = refs.map(ref =>
    git(handle, ['ls-tree', '--full-tree', '--name-only', ref, '--', ...paths]),
  )
  if ((await Promise.all(listings)).some(({ stdout }) => stdout)) return false
  // They may have been here, and somebody has deleted them.
  const search = ['log', '-1', '--format=%H', '--ignore-missing', ...refs, ...literalPaths(paths)]
  const { stdout } = await git(handle, search)
  return !stdout
}

async function lastCommit(handle: CheckoutHandle, ref: string): Promise<StageGitState['head']> {
  const { code, stdout } = await git(handle, ['log', '-1', '--format=%H%x00%s%x00%cI', ref])
  const [sha = '', subject = '', at = ''] = stdout.trim().split('\0')
  return code === 0 && sha ? { sha, subject: redact(subject), at } : null
}

/** Sends the state of the stage's branch to the screens. When it can't be read, nothing is sent. */
export async function announce(
  handle: CheckoutHandle,
  { project, stage }: Pick<StageTarget, 'project' | 'stage'>,
): Promise<void> {
  if (!isListening()) return
  await readState(handle, project, stage)
    .then(pushState)
    .catch(() => {})
}

export async function stageFor(
  projectId: string,
  stageNumber: number,
): Promise<Result<{ project: Project; stage: Stage }>> {
  const project = await getProject(projectId)
  if (!project.ok) return project
  const stage = project.data.stages.find(({ number }) => number === stageNumber)
  return stage ? ok({ project: project.data, stage }) : fail('not_found', 'This project has no such stage.')
}

/** How a stage's branch stands, for the screens, which only have the ids. */
export async function state(projectId: string, stageNumber: number): Promise<Result<StageGitState>> {
  const projectAndStage = await stageFor(projectId, stageNumber)
  if (!projectAndStage.ok) return projectAndStage
  try {
    return ok(await describe(projectAndStage.data.project, projectAndStage.data.stage))
  } catch (error) {
    return fail('git_failed', messageOf(error))
  }
}
