// The pipeline file as it is on a project's base branch, and new versions of it there, whatever is checked out. A new
// version is pushed before any local branch moves, so that one that the remote refuses leaves no trace. Where it takes pull requests
// alone, the version waits in one.

import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { PIPELINE_FILE_PATH } from '../../../common/pipelines'
import { fail, ok, type Result } from '../../core/result'
import {
  type Checkout,
  type CheckoutHandle,
  CONTACT_EMAIL,
  GITHUB_HOST,
  GitError,
  type GitProject,
  lockedGit,
  plumbing,
} from '../../git'
import type { Project } from '../../session/records'
import { blobAt } from './blob-at'
import { findProposal, type Proposal, propose } from './proposal'

const { aheadBehind, git, localRef, gitOrThrow, remoteRef, tipsOf } = plumbing

const LARGEST = 2 ** 20
const MAX_PUSHES = 2

type FileProject = GitProject & Pick<Project, 'name' | 'templateName'>

export interface BaseFile {
  base: string
  /** Git's id of the content; null when there is no such file. */
  blob: string | null
  content: string | null
  /** The last one that changed the file. */
  commit: string | null
  /** The file's page on GitHub. */
  fileUrl: string | null
}

export interface NewVersion {
  content: string
  /** What the pipeline service calls this content. */
  digest: string
  /** The blob that the new version replaces; null: there is no file yet. */
  expected: string | null
}

type Written =
  | { status: 'written'; blob: string; commit: string }
  | { status: 'same' | 'changed' }
  | { status: 'proposed'; proposal: Proposal }

/** Fails with `no_remote` or `no_base` where there is nothing to compare yet, else with `git_failed`. */
export async function readBaseFile(project: FileProject, checkout: Checkout): Promise<Result<BaseFile>> {
  try {
    return await lockedGit(checkout, handle => readFile(handle, project.facts.branch))
  } catch (error) {
    return fail('git_failed', (error as Error).message)
  }
}

async function readFile(handle: CheckoutHandle, wanted: string): Promise<Result<BaseFile>> {
  const { origin } = await handle.settings()
  if (!origin) return fail('no_remote', `${handle.display} has no remote (origin).`)
  const offline = await plumbing.fetch(handle)
  if (offline) return fail('git_failed', `Couldn’t reach the remote: ${offline}`)
  const base = await plumbing.resolveBase(handle, wanted)
  await plumbing.catchUp(handle, base)
  const { tip } = await newest(handle, base)
  if (!tip) return fail('no_base', `${base} isn’t on the remote yet.`)
  const blob = await blobAt(handle, tip)
  return ok({
    base,
    blob,
    content: blob && (await contentOf(handle, blob)),
    commit: blob && (await lastChange(handle, tip)),
    fileUrl: fileUrl(handle, base),
  })
}

/** Somebody else's version is never replaced: "changed" says that there is one, "same" that it has this content. */
export const writeBaseFile = (
  project: FileProject,
  checkout: Checkout,
  { content, digest, expected }: NewVersion,
): Promise<Written> =>
  lockedGit(checkout, async handle => {
    const base = await plumbing.resolveBase(handle, project.facts.branch)
    const blob = await blobOf(handle, content)
    const text = commitMessage(project, digest, expected === null)
    const known = await findProposal(handle, base, blob)
    if (known) return { status: 'proposed', proposal: known }
    for (let pushes = 0; ; pushes++) {
      const parent = await placeToCommit(handle, base, project)
      const present = await blobAt(handle, parent)
      if (present === blob) return { status: 'same' }
      if (present !== expected) return { status: 'changed' }
      if (pushes === MAX_PUSHES) {
        throw new GitError(`Couldn’t push ${base}: it keeps changing on the remote. Retry in a moment.`)
      }
      const commit = await commitOn(handle, parent, blob, text)
      const published = await publish(handle, base, commit)
      if (published === 'done') return { status: 'written', blob, commit }
      if (published === 'protected' && handle.github) {
        const title = text.split('\n', 1)[0] ?? ''
        const version = { blob, title, commitOn: (parent: string) => commitOn(handle, parent, blob, text) }
        return { status: 'proposed', proposal: await propose(handle, handle.github, base, version) }
      }
    }
  })

const blobOf = async (handle: CheckoutHandle, content: string): Promise<string> => {
  const hash = ['hash-object', '-w', '--stdin', `--path=${PIPELINE_FILE_PATH}`]
  return (await gitOrThrow(handle, hash, { input: content })).trim()
}

/** Where this content waits for somebody to merge it, as far as that is known here. */
export const waitingFor = (
  project: FileProject,
  checkout: Checkout,
  content: string,
): Promise<Proposal | null> =>
  lockedGit(checkout, async handle => {
    const base = await plumbing.resolveBase(handle, project.facts.branch)
    return findProposal(handle, base, await blobOf(handle, content))
  })

/** Where the base branch is furthest: here when the remote has nothing that this side lacks, else there. */
async function newest(handle: CheckoutHandle, base: string) {
  const { local, remote, current } = await tipsOf(handle, base)
  const apart = local && remote ? await aheadBehind(handle, local, remote) : null
  return {
    tip: apart?.behind ? remote : (local ?? remote),
    diverged: Boolean(apart?.ahead && apart.behind),
    current,
  }
}

async function placeToCommit(handle: CheckoutHandle, base: string, project: GitProject): Promise<string> {
  const { tip, diverged, current } = await newest(handle, base)
  if (!tip) throw new GitError(`${base} isn’t on the remote yet.`)
  if (current && (await isEdited(handle))) {
    throw new GitError(
      `${PIPELINE_FILE_PATH} has changes in ${handle.display} that aren’t committed. Commit or discard them, then retry.`,
    )
  }
  // What somebody has committed there themselves isn't published along with it.
  const { remote } = await tipsOf(handle, base)
  if (remote && (await plumbing.unapprovedCommits(handle, base, project)).length) {
    if (diverged || (await blobAt(handle, remote)) === (await blobAt(handle, tip))) return remote
    throw new GitError(
      `${PIPELINE_FILE_PATH} was changed on ${base} in ${handle.display}, and nobody has pushed that. Push it, then retry.`,
    )
  }
  if (!diverged) return tip
  if (!current) {
    throw new GitError(
      `${base} has commits on ${handle.display} that the remote doesn’t, and the other way around. Plovin writes ${PIPELINE_FILE_PATH} once they’re merged (the next stage approval merges them).`,
    )
  }
  await plumbing.mustBeIdle(handle)
  await plumbing.syncBase(handle, base)
  return (await tipsOf(handle, base)).local ?? tip
}

/** Also by a file that git ignores: the new version would not go past it into the work tree. */
async function isEdited(handle: CheckoutHandle): Promise<boolean> {
  const args = ['status', '--porcelain', '--ignored', '--untracked-files=all', '--', PIPELINE_FILE_PATH]
  return (await gitOrThrow(handle, args, { env: { GIT_OPTIONAL_LOCKS: '0' } })) !== ''
}

/** Built in an index of its own: the user's work tree, and what they have staged, are no part of it. */
async function commitOn(handle: CheckoutHandle, parent: string, blob: string, text: string): Promise<string> {
  const index = join(handle.gitDir, `plovin-pipeline-file-${process.pid}-${Date.now()}.index`)
  const env = { GIT_INDEX_FILE: index }
  try {
    await gitOrThrow(handle, ['read-tree', parent], { env })
    const entry = `100644,${blob},${PIPELINE_FILE_PATH}`
    await gitOrThrow(handle, ['update-index', '--add', '--cacheinfo', entry], { env })
    const tree = (await gitOrThrow(handle, ['write-tree'], { env })).trim()
    const args = [...(await plumbing.identity(handle)), 'commit-tree', tree, '-p', parent, '-F', '-']
    return (await gitOrThrow(handle, args, { input: text })).trim()
  } finally {
    await rm(index, { force: true })
  }
}

/** "late" when the remote has moved meanwhile. Refusals for any other reason are final. */
async function publish(
  handle: CheckoutHandle,
  base: string,
  commit: string,
): Promise<'done' | 'late' | 'protected'> {
  const { remote } = await tipsOf(handle, base)
  const args = ['push', 'origin', `${commit}:${localRef(base)}`]
  const pushed = await git(handle, args, { timeoutMs: plumbing.PUSH_TIMEOUT_MS })
  if (pushed.code === 0) {
    const elsewhere = plumbing.takenElsewhere(pushed.stderr, base)
    if (elsewhere) throw new GitError(`Couldn’t push ${base}: ${elsewhere}`)
    await git(handle, ['update-ref', remoteRef(base), commit])
    await plumbing.catchUp(handle, base)
    return 'done'
  }
  if (handle.github && plumbing.isProtected(pushed.stderr)) return 'protected'
  const offline = await plumbing.fetch(handle)
  if (offline || (await tipsOf(handle, base)).remote === remote) {
    throw new GitError(`Couldn’t push ${base}: ${plumbing.whyFailed(pushed)}`)
  }
  return 'late'
}

async function contentOf(handle: CheckoutHandle, blob: string): Promise<string> {
  try {
    const size = Number(await gitOrThrow(handle, ['cat-file', '-s', blob]))
    if (size > LARGEST) throw new Error('it is larger than 1 MB.')
    return await gitOrThrow(handle, ['cat-file', 'blob', blob])
  } catch (error) {
    throw new GitError(`Couldn’t read ${PIPELINE_FILE_PATH}: ${(error as Error).message}`)
  }
}

async function lastChange(handle: CheckoutHandle, commit: string): Promise<string | null> {
  const { stdout } = await git(handle, ['log', '-1', '--format=%H', commit, '--', PIPELINE_FILE_PATH])
  return stdout.trim() || null
}

const fileUrl = ({ github }: CheckoutHandle, base: string): string | null => {
  const branch = base.split('/').map(encodeURIComponent).join('/')
  return github && `https://${GITHUB_HOST}/${github}/blob/${branch}/${PIPELINE_FILE_PATH}`
}

function commitMessage({ id, name, templateName }: FileProject, digest: string, isNew: boolean): string {
  const project = plumbing.oneLine(name)
  const template = plumbing.oneLine(templateName ?? '') || project
  return plumbing.joinParagraphs(
    `chore(pipeline): ${isNew ? 'add' : 'update'} ${PIPELINE_FILE_PATH}`,
    `Plovin Arbenza keeps this file in sync with the pipeline of ${project} (${template}). Edit it and Plovin shows the changes before applying them.`,
    [`Plovin-Project: ${id}`, `Plovin-Pipeline: ${digest}`, `Co-authored-by: Plovin <${CONTACT_EMAIL}>`].join(
      '\n',
    ),
  )
}
