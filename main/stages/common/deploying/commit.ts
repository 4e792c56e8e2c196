// Finds the code that is to be deployed: the project's repository, and the newest commit of its base branch.

import type { Env } from '../../../core/platform'
import { Failed, newFailure } from '../../../core/result'
import { unlessAborted } from '../../../core/time-limit'
import { type Checkout, ensureCheckout, lockedGit, newestOfBase, plumbing } from '../../../git'
import type { Project } from '../../../session/records'
import { repositoryOf } from '../record'

/** The project's checkout. The repository is cloned if needed. */
export async function openRepository(
  project: Project,
  { env, signal }: { env: Env; signal: AbortSignal },
): Promise<Checkout> {
  const { branch } = project.facts
  const ensured = await ensureCheckout(project.id, repositoryOf(project), env, { signal, branch })
  signal.throwIfAborted()
  if (!ensured.ok) throw new Failed(newFailure('error', ensured.message, ensured.way))
  return ensured.checkout
}

/** Fetches the newest commits. When that fails, nothing can be deployed: an old version would pass for the newest one. */
export async function fetchNewest(checkout: Checkout, signal: AbortSignal): Promise<void> {
  signal.throwIfAborted()
  const reason = await unlessAborted(signal, lockedGit(checkout, plumbing.fetch))
  if (reason) throw new Error(`Couldn’t fetch the newest code of ${checkout.display}: ${reason}`)
}

export const newestCommit = (checkout: Checkout, project: Project): Promise<string> =>
  newestOfBase(checkout, project)

export const hasCommit = (checkout: Checkout, commit: string): Promise<boolean> =>
  lockedGit(checkout, async handle => (await plumbing.sha(handle, commit)) !== null)
