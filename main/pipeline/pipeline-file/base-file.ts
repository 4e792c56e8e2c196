// Reads the pipeline file on a project's base branch, and commits new versions of it there. That works whichever branch
// is checked out. A new version is pushed before any local branch moves, so one that the remote refuses leaves no
// trace. Where the branch can only be changed by pull requests, the version waits in one.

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

const { git, localRef, must, remoteRef, tipsOf } = plumbing

const LARGEST_BYTES = 2 ** 20
const MAX_PUSHES = 2

type FileProject = GitProject & Pick<Project, 'name' | 'templateName'>

export interface BaseFile {
  base: string
  /** Git's id of the file's content. Null: there is no such file. */
  blob: string | null
  content: string | null
  /** The last commit that has changed the file. */
  commit: string | null
  /** The file's page on GitHub. */
  fileUrl: string | null
}

export interface NewVersion {
  content: string
  /** The pipeline service's digest of the content. It is written into the commit message. */
  digest: string
  /** The blob that the new version is to replace. Null: there should be no file yet. */
  expected: string | null
}

type WriteOutcome =
  | { status: 'written'; blob: string; commit: string }
  /** "same": the file has this content already. "changed": somebody has made another version, and that is never replaced. */
  | { status: 'same' | 'changed' }
  | { status: 'proposed'; proposal: Proposal }

/** Fails with `no_remote` or `no_base` when there is nothing to read yet, and else with `git_failed`. */
export async function readBaseFile(project: FileProject, checkout: Checkout): Promise<Result<BaseFile>> {
  try {
    return await lockedGit(checkout, handle => readFile(handle, project.facts.branch))
  } catch (error) {
    return fail('git_failed', (error as Error).message)
  }
}

async function readFile(handle: CheckoutHandle, baseBranch: string): Promise<Result<BaseFile>> {
  const { origin } = await handle.settings()
  if (!origin) return fail('no_remote', `${handle.display} has no remote (origin).`)
  const offline = await plumbing.fetch(handle)
  if (offline) return fail('git_failed', `Couldn’t reach the remote: ${offline}`)
  const base = await plumbing.resolveBase(handle, baseBranch)
  await plumbing.syncBase(handle, base).catch(() => {})
  const tip = await plumbing.approvedTip(handle, base)
  if (!tip) return fail('no_base', `${base} isn’t on the remote yet.`)
  const blob = await blobAt(handle, tip)
  return ok({
    base,
    blob,
    content: blob && (await contentOf(handle, blob)),
    commit: blob && (await lastChangeOf(handle, tip)),
    fileUrl: fileUrl(handle, base),
  })
}

/** Commits a new version of the file on the base branch, and pushes it. */
export const writeBaseFile = (
  project: FileProject,
  checkout: Checkout,
  { content, digest, expected }: NewVersion,
): Promise<WriteOutcome> =>
  lockedGit(checkout, async handle => {
    const base = await plumbing.resolveBase(handle, project.facts.branch)
    const blob = await storeBlob(handle, content)
    const message = commitMessage(project, digest, { isNew: expected === null })
    const waiting = await findProposal(handle, base, blob)
    if (waiting) return { status: 'proposed', proposal: waiting }

    for (let pushes = 0; ; pushes++) {
      const parent = await commitToBuildOn(handle, base)
      const currentBlob = await blobAt(handle, parent)
      if (currentBlob === blob) return { status: 'same' }
      if (currentBlob !== expected) return { status: 'changed' }
      if (pushes === MAX_PUSHES) {
        throw new GitError(`Couldn’t push ${base}: it keeps changing on the remote. Retry in a moment.`)
      }

      const commit = await commitOn(handle, parent, blob, message)
      const outcome = await pushCommit(handle, base, commit)
      if (outcome === 'done') return { status: 'written', blob, commit }
      if (outcome === 'protected' && handle.github) {
        const title = message.split('\n', 1)[0] ?? ''
        const version = {
          blob,
          title,
          commitOn: (parent: string) => commitOn(handle, parent, blob, message),
        }
        return { status: 'proposed', proposal: await propose(handle, handle.github, base, version) }
      }
    }
  })

/** Stores the content in the repository, and answers git's id of it. */
async function storeBlob(handle: CheckoutHandle, content: string): Promise<string> {
  const args = ['hash-object', '-w', '--stdin', `--path=${PIPELINE_FILE_PATH}`]
  const id = await must(handle, args, { input: content })
  return id.trim()
}

/** The pull request in which this content waits for somebody to merge it. Null: there is none that is known here. */
export const findWaitingProposal = (
  project: FileProject,
  checkout: Checkout,
  content: string,
): Promise<Proposal | null> =>
  lockedGit(checkout, async handle => {
    const base = await plumbing.resolveBase(handle, project.facts.branch)
    return findProposal(handle, base, await storeBlob(handle, content))
  })

/** The commit on top of which the new version is made. Throws when there is none that could be pushed. */
async function commitToBuildOn(handle: CheckoutHandle, base: string): Promise<string> {
  await plumbing.levelBase(handle, base)
  const tip = await plumbing.approvedTip(handle, base)
  if (!tip) throw new GitError(`${base} isn’t on the remote yet.`)
  const { local, current } = await tipsOf(handle, base)
  if (current && (await isEdited(handle))) {
    throw new GitError(
      `${PIPELINE_FILE_PATH} has changes in ${handle.display} that aren’t committed. Commit or discard them, then retry.`,
    )
  }

  // The user's own commits on the branch stay here. With another version of the file among them, that one would be lost.
  if (local && (await hasUnpushedVersion(handle, local, tip))) {
    throw new GitError(
      `${PIPELINE_FILE_PATH} was changed on ${base} in ${handle.display}, and nobody has pushed that. Push it, then retry.`,
    )
  }
  return tip
}

/** Whether a commit that only the local branch has leaves the file with other content than the remote's. */
async function hasUnpushedVersion(handle: CheckoutHandle, local: string, tip: string): Promise<boolean> {
  const args = ['rev-list', '--max-count=1', local, '--not', tip, '--', PIPELINE_FILE_PATH]
  const hasOwnChange = (await must(handle, args)) !== ''
  return hasOwnChange && (await blobAt(handle, local)) !== (await blobAt(handle, tip))
}

/**
 * Whether the file in the work tree has changes that aren't committed. One that git ignores counts as well, since it
 * would keep the new version from being checked out.
 */
async function isEdited(handle: CheckoutHandle): Promise<boolean> {
  const args = ['status', '--porcelain', '--ignored', '--untracked-files=all', '--', PIPELINE_FILE_PATH]
  return (await must(handle, args, { env: { GIT_OPTIONAL_LOCKS: '0' } })) !== ''
}

/**
 * Makes a commit with the new version, and answers its id. It is built in an index of its own, so that neither the
 * user's files nor what they have staged are touched.
 */
async function commitOn(
  handle: CheckoutHandle,
  parent: string,
  blob: string,
  message: string,
): Promise<string> {
  const index = join(handle.gitDir, `plovin-pipeline-file-${process.pid}-${Date.now()}.index`)
  const env = { GIT_INDEX_FILE: index }
  try {
    await must(handle, ['read-tree', parent], { env })
    const entry = `100644,${blob},${PIPELINE_FILE_PATH}`
    await must(handle, ['update-index', '--add', '--cacheinfo', entry], { env })
    const tree = (await must(handle, ['write-tree'], { env })).trim()
    const args = [...(await plumbing.identity(handle)), 'commit-tree', tree, '-p', parent, '-F', '-']
    return (await must(handle, args, { input: message })).trim()
  } finally {
    await rm(index, { force: true })
  }
}

/**
 * Pushes the commit to the base branch. "late": the remote has got another commit meanwhile. "protected": the branch
 * can only be changed by pull requests. Throws when the remote refuses for any other reason.
 */
async function pushCommit(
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
    await plumbing.syncBase(handle, base).catch(() => {})
    return 'done'
  }
  if (handle.github && plumbing.isProtected(pushed.stderr)) return 'protected'
  const offline = await plumbing.fetch(handle)
  if (offline || (await tipsOf(handle, base)).remote === remote) {
    throw new GitError(`Couldn’t push ${base}: ${plumbing.why(pushed)}`)
  }
  return 'late'
}

async function contentOf(handle: CheckoutHandle, blob: string): Promise<string> {
  try {
    const size = Number(await must(handle, ['cat-file', '-s', blob]))
    if (size > LARGEST_BYTES) throw new Error('it is larger than 1 MB.')
    return await must(handle, ['cat-file', 'blob', blob])
  } catch (error) {
    throw new GitError(`Couldn’t read ${PIPELINE_FILE_PATH}: ${(error as Error).message}`)
  }
}

/** The last commit, up to this one, that has changed the file. */
async function lastChangeOf(handle: CheckoutHandle, commit: string): Promise<string | null> {
  const { stdout } = await git(handle, ['log', '-1', '--format=%H', commit, '--', PIPELINE_FILE_PATH])
  return stdout.trim() || null
}

const fileUrl = ({ github }: CheckoutHandle, base: string): string | null => {
  const branch = base.split('/').map(encodeURIComponent).join('/')
  return github && `https://${GITHUB_HOST}/${github}/blob/${branch}/${PIPELINE_FILE_PATH}`
}

function commitMessage(
  { id, name, templateName }: FileProject,
  digest: string,
  { isNew }: { isNew: boolean },
): string {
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
