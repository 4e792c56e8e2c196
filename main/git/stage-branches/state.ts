// The state of a stage's branch as the stage screens show it. Read beside the checkout's queue, never changing anything.

import { redact } from '../../core/process'
import { fail, ok, type Result } from '../../core/result'
import { getProject } from '../../session'
import type { Project, Stage } from '../../session/records'
import { resolveBase } from '../checkout/base-branch'
import { openCheckout } from '../checkout/open'
import { publicationOf } from '../checkout/publish-base'
import { findCheckout, GITHUB_HOST } from '../checkout-types'
import { aheadBehind } from '../commands/ahead-behind'
import { tipsOf } from '../commands/branch-tips'
import { type CheckoutHandle, git } from '../commands/git'
import { messageOf } from '../commands/git-error'
import { literalPaths } from '../commands/pathspec'
import { localRef, remoteRef } from '../commands/refs'
import { isAboutAddress } from '../commands/why'
import { isApproved, isReadOnly } from './approved'
import { hasOnlyLateWork, landingOf } from './landed'
import { isListening, pushState } from './listeners'
import { branchName, branchOf, patternOf } from './names'
import { noteOf } from './notes'
import { pathsOf } from './paths'
import type { GitProject, GitStage, StageGitState, StageTarget } from './records'

export async function describeStage(project: GitProject, stage: GitStage): Promise<StageGitState> {
  const checkout = await findCheckout(project.id)
  return checkout ? readState(await openCheckout(checkout), project, stage) : unknownState(project, stage)
}

/** The state where the project isn't on this machine. */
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
  // When a stage was approved elsewhere, only the remote has its branch.
  const tip = tips.local ?? tips.remote
  const target = { project, stage }
  const merged =
    isApproved(stage) &&
    (!tip ||
      !!(await landingOf(handle, target, tip, base)) ||
      (await hasOnlyLateWork(handle, target, tips, base)))
  const lacks = merged && !tip && (await lacksDocuments(handle, stage, base))
  const shown = merged ? base : branch
  const [head, work, remote] = await Promise.all([
    lastCommit(handle, localRef(shown)),
    merged ? null : aheadBehind(handle, localRef(branch), localRef(base)),
    aheadBehind(handle, localRef(shown), remoteRef(shown)),
  ])
  const publication = merged && remote?.ahead ? await publicationOf(handle, base) : null
  const web = handle.github && `https://${GITHUB_HOST}/${handle.github}`
  const listed = new URLSearchParams({ q: `is:pr head:${publication?.waitsOn}` })
  return {
    ...(await unknownState(project, stage)),
    branch,
    base,
    checkout: handle.display,
    exists: !!tips.local,
    current: tips.current,
    head,
    commits: work?.ahead ?? 0,
    unpushed: publication?.isThere || publication?.waitsOn ? 0 : (remote?.ahead ?? null),
    merged,
    lacks,
    waitsAt: publication?.waitsOn && web ? `${web}/pulls?${listed}` : null,
    held: isReadOnly(project),
    branchUrl: web && `${web}/commits/${shown.split('/').map(encodeURIComponent).join('/')}`,
    commitUrl: web && head && `${web}/commit/${head.sha}`,
  }
}

/** Whether the stage was approved on a computer that hasn't pushed its documents yet. */
async function lacksDocuments(handle: CheckoutHandle, stage: GitStage, base: string): Promise<boolean> {
  const paths = await pathsOf(handle, stage)
  if (!paths.length) return false
  const refs = [localRef(base), remoteRef(base)]
  const listed = refs.map(ref => git(handle, ['ls-tree', '--full-tree', '--name-only', ref, '--', ...paths]))
  if ((await Promise.all(listed)).some(({ stdout }) => stdout)) return false
  // Somebody may have taken them out again.
  const { stdout } = await git(handle, [
    'log',
    '-1',
    '--format=%H',
    '--ignore-missing',
    ...refs,
    ...literalPaths(paths),
  ])
  return !stdout
}

async function lastCommit(handle: CheckoutHandle, ref: string): Promise<StageGitState['head']> {
  const { code, stdout } = await git(handle, ['log', '-1', '--format=%H%x00%s%x00%cI', ref])
  const [sha = '', subject = '', at = ''] = stdout.trim().split('\0')
  return code === 0 && sha ? { sha, subject: redact(subject), at } : null
}

/** Tells the screens. A state that can't be read isn't told. */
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

export async function readStageState(projectId: string, stageNumber: number): Promise<Result<StageGitState>> {
  const found = await stageFor(projectId, stageNumber)
  if (!found.ok) return found
  try {
    return ok(await describeStage(found.data.project, found.data.stage))
  } catch (error) {
    return fail('git_failed', messageOf(error))
  }
}
