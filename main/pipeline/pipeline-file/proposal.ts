// Some base branches can only be changed by pull requests. There, a new version of the pipeline file gets a pull
// request of its own, apart from the stages' documents, since people may need longer to look at those.

import { redact } from '../../core/process'
import type { Result } from '../../core/result'
import { type CheckoutHandle, GitError, github, plumbing } from '../../git'
import { blobAt } from './blob-at'

const { git, localRef, must, remoteRef, sha } = plumbing

const MAX_PUSHES = 3

/** A pull request with a new version of the pipeline file. */
export interface Proposal {
  number: number
  /** The pull request's page. */
  url: string
  isOpen: boolean
}

interface ProposalBranch {
  branch: string
  /** Its newest commit. */
  tip: string
}

const firstBranch = (base: string) => `${plumbing.PROPOSALS}${base}-pipeline`

/** The branches that were made for new versions of the file, as the last fetch has brought them here. */
async function proposalBranches(handle: CheckoutHandle, base: string): Promise<ProposalBranch[]> {
  const first = remoteRef(firstBranch(base))
  const args = ['for-each-ref', '--format=%(objectname) %(refname)', first, `${first}-*`]
  const refs = (await must(handle, args)).split('\n').filter(Boolean)
  return refs.map(line => {
    const [tip = '', ref = ''] = line.split(' ')
    return { tip, branch: ref.slice(remoteRef('').length) }
  })
}

async function pullRequestOf(repository: string, branch: string, base: string) {
  const found = await github.findPullRequest(repository, branch, base)
  return dataOf(found, `look for the pull request of ${branch}`)
}

/** Throws when the request has failed. `action` goes on with "Couldn’t …". */
function dataOf<T>(result: Result<T>, action: string): T {
  if (result.ok) return result.data
  throw new GitError(`Couldn’t ${action}: ${result.error.message}`)
}

/**
 * The pull request with this content that isn't merged. A closed one counts as well: somebody has turned the change
 * down, and isn't asked again.
 */
export async function findProposal(
  handle: CheckoutHandle,
  base: string,
  blob: string,
): Promise<Proposal | null> {
  if (!handle.github) return null
  for (const { branch, tip } of await proposalBranches(handle, base)) {
    if ((await blobAt(handle, tip)) !== blob) continue
    const pull = await pullRequestOf(handle.github, branch, base)
    if (pull && pull.state !== 'merged') {
      return { number: pull.number, url: pull.url, isOpen: pull.state === 'open' }
    }
  }
  return null
}

/** Opens a pull request with the new version. `commitOn` makes a commit of it on top of another one. */
export async function propose(
  handle: CheckoutHandle,
  repository: string,
  base: string,
  { blob, title, commitOn }: { blob: string; title: string; commitOn: (parent: string) => Promise<string> },
): Promise<Proposal> {
  for (let pushes = 1; ; pushes++) {
    // A colleague’s computer may have been quicker.
    const existing = await findProposal(handle, base, blob)
    if (existing) return existing

    const { branch, tip } = await branchForProposal(handle, repository, base)
    const commit = tip && (await blobAt(handle, tip)) === blob ? tip : await commitOn(tip ?? remoteRef(base))
    const args = ['push', '--quiet', 'origin', `${commit}:${localRef(branch)}`]
    const pushed = await git(handle, args, { timeoutMs: plumbing.PUSH_TIMEOUT_MS })
    if (pushed.code !== 0) {
      const reason = plumbing.why(pushed)
      const mayTryAgain =
        plumbing.remoteMoved(reason) && pushes < MAX_PUSHES && !(await plumbing.fetch(handle))
      if (mayTryAgain) continue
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
    const { number, url } = dataOf(opened, `open a pull request for ${branch}`)
    return { number, url, isOpen: true }
  }
}

/** The branch for the next version: one whose pull request is open or was never opened, or else a new one. */
async function branchForProposal(
  handle: CheckoutHandle,
  repository: string,
  base: string,
): Promise<{ branch: string; tip: string | null }> {
  for (const existing of await proposalBranches(handle, base)) {
    const pull = await pullRequestOf(repository, existing.branch, base)
    if (!pull || pull.state === 'open') return existing
  }
  const first = firstBranch(base)
  for (let number = 1; ; number++) {
    const branch = number > 1 ? `${first}-${number}` : first
    if (!(await sha(handle, remoteRef(branch)))) return { branch, tip: null }
  }
}
