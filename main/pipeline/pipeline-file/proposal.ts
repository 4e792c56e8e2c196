// Where the base branch changes by pull requests alone, a new version of the pipeline file waits in one of its own, apart from the
// documents: those may take longer to look at.

import { redact } from '../../core/process'
import type { Result } from '../../core/result'
import { type CheckoutHandle, GitError, github, plumbing } from '../../git'
import { blobAt } from './blob-at'

const { git, localRef, gitOrThrow, remoteRef, sha } = plumbing

const MAX_PUSHES = 3

export interface Proposal {
  number: number
  /** The pull request's page. */
  url: string
  isOpen: boolean
}

interface Place {
  branch: string
  tip: string
}

const firstBranch = (base: string) => `${plumbing.PROPOSALS}${base}-pipeline`

async function placesOf(handle: CheckoutHandle, base: string): Promise<Place[]> {
  const first = remoteRef(firstBranch(base))
  const args = ['for-each-ref', '--format=%(objectname) %(refname)', first, `${first}-*`]
  const refs = (await gitOrThrow(handle, args)).split('\n').filter(Boolean)
  return refs.map(line => {
    const [tip = '', ref = ''] = line.split(' ')
    return { tip, branch: ref.slice(remoteRef('').length) }
  })
}

async function pullOf(repository: string, branch: string, base: string) {
  return read(
    await github.findPullRequest(repository, branch, base),
    `look for the pull request of ${branch}`,
  )
}

function read<T>(result: Result<T>, what: string): T {
  if (result.ok) return result.data
  throw new GitError(`Couldn’t ${what}: ${result.error.message}`)
}

/** The one with this content, unless it is merged: somebody may have closed it, and isn't asked again. */
export async function findProposal(
  handle: CheckoutHandle,
  base: string,
  blob: string,
): Promise<Proposal | null> {
  if (!handle.github) return null
  for (const { branch, tip } of await placesOf(handle, base)) {
    if ((await blobAt(handle, tip)) !== blob) continue
    const pull = await pullOf(handle.github, branch, base)
    if (pull && pull.state !== 'merged') {
      return { number: pull.number, url: pull.url, isOpen: pull.state === 'open' }
    }
  }
  return null
}

/** `commitOn` makes the new version on top of a commit. */
export async function propose(
  handle: CheckoutHandle,
  repository: string,
  base: string,
  { blob, title, commitOn }: { blob: string; title: string; commitOn: (parent: string) => Promise<string> },
): Promise<Proposal> {
  for (let pushes = 1; ; pushes++) {
    // A colleague’s computer may have been quicker.
    const known = await findProposal(handle, base, blob)
    if (known) return known
    const { branch, tip } = await placeFor(handle, repository, base)
    const commit = tip && (await blobAt(handle, tip)) === blob ? tip : await commitOn(tip ?? remoteRef(base))
    const args = ['push', '--quiet', 'origin', `${commit}:${localRef(branch)}`]
    const pushed = await git(handle, args, { timeoutMs: plumbing.PUSH_TIMEOUT_MS })
    if (pushed.code !== 0) {
      const reason = plumbing.whyFailed(pushed)
      const isLate = plumbing.remoteMoved(reason) && pushes < MAX_PUSHES && !(await plumbing.fetch(handle))
      if (isLate) continue
      throw new GitError(`Couldn’t push ${branch}: ${reason}`)
    }
    await git(handle, ['update-ref', remoteRef(branch), commit])
    const body = `${base} changes by pull requests alone, so this waits here until somebody merges it. Plovin Arbenza keeps the file in sync with the project’s pipeline.`
    const opened = await github.openPullRequest(repository, {
      title: redact(title),
      body,
      draft: false,
      head: branch,
      base,
    })
    const { number, url } = read(opened, `open a pull request for ${branch}`)
    return { number, url, isOpen: true }
  }
}

/** The branch whose pull request is open, or that has none yet; else a new one. */
async function placeFor(
  handle: CheckoutHandle,
  repository: string,
  base: string,
): Promise<{ branch: string; tip: string | null }> {
  const places = await placesOf(handle, base)
  for (const place of places) {
    const pull = await pullOf(repository, place.branch, base)
    if (!pull || pull.state === 'open') return place
  }
  const first = firstBranch(base)
  for (let number = 1; ; number++) {
    const branch = number > 1 ? `${first}-${number}` : first
    if (!(await sha(handle, remoteRef(branch)))) return { branch, tip: null }
  }
}
