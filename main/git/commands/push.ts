import { type CheckoutHandle, git } from './git'
import { hasRemote } from './has-remote'
import { secretToHoldBack } from './held-back'
import { localRef } from './refs'
import { isProtected } from './refusals'
import { why } from './why'

export const PUSH_TIMEOUT_MS = 180_000

export interface RefusedPush {
  reason: string
  /** The branch takes changes only through pull requests. */
  isProtected: boolean
}

/**
 * Pushes a branch, never by force: the remote refuses when it has commits that this side lacks. Null on success, and where
 * there is no remote.
 */
export async function tryPush(
  handle: CheckoutHandle,
  branch: string,
  {
    name,
    tip = localRef(branch),
  }: {
    /** The branch's name on the remote, when that is another one. */
    name?: string
    /** The last commit to push. */
    tip?: string
  } = {},
): Promise<RefusedPush | null> {
  if (!(await hasRemote(handle))) return null
  const secret = await secretToHoldBack(handle, tip)
  if (secret) {
    return {
      reason: `${secret.what}. Take it out of the commits, or push them yourself if everybody may read it.`,
      isProtected: false,
    }
  }
  const args = ['push', ...(name ? [] : ['--set-upstream'])]
  const refs = `${tip}:${localRef(name ?? branch)}`
  const result = await git(handle, [...args, 'origin', refs], { timeoutMs: PUSH_TIMEOUT_MS })
  if (result.code !== 0) return { reason: why(result), isProtected: isProtected(result.stderr) }
  const reason = takenElsewhere(result.stderr, name ?? branch)
  return reason === null ? null : { reason, isProtected: false }
}

/**
 * A review server may put a push on another branch than the one that was asked for, and git calls that a success. Gives the
 * sentence for the user then, else null. `output` is that of a push without "--quiet".
 */
export function takenElsewhere(output: string, branch: string): string | null {
  // The user's own settings may have git push tags and submodules too, each to its own name.
  const places = [...output.matchAll(/^ [ *+] .*?(\S+) -> (\S+)$/gm)]
  const [, , place] = places.find(([, from, to]) => to !== from && to !== branch) ?? []
  return place ? `the remote has put it on ${place}. Merge it into ${branch} there, then retry.` : null
}

/** Pushes a branch. Answers why that was refused, or null when it went well. */
export const push = async (handle: CheckoutHandle, branch: string): Promise<string | null> =>
  (await tryPush(handle, branch))?.reason ?? null

/** The remote has commits that this side lacks. */
export const remoteMoved = (reason: string): boolean =>
  /rejected|non-fast-forward|fetch first|stale info|but expected/i.test(reason)
