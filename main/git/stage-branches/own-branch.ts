import { resolveBase } from '../checkout/base-branch'
import { type BranchTips, branchTips, tipsOf } from '../commands/branch-tips'
import { commitInFile } from '../commands/commit-in-file'
import { type CheckoutHandle, must } from '../commands/git'
import type { GitProject } from './records'

const KEY = 'Plovin-Project'
const SUFFIX_LENGTH = 8

/**
 * A branch belongs to one project: on a repository that another one has worked on, this one would begin with its draft.
 * While the other's work is open on the branch, this project's has the end of its id behind the name, and keeps it.
 */
export async function ownBranch(
  handle: CheckoutHandle,
  { id, facts }: Pick<GitProject, 'id' | 'facts'>,
  name: string,
): Promise<string> {
  const own = `${name}-${id.replace(/[^a-z\d]/gi, '').slice(-SUFFIX_LENGTH)}`
  const [itself, others, base] = (await branchTips(handle, [name, own, facts.branch])).map(tipsIn)
  if (others?.length) return own
  const tip = itself?.[0]
  if (!tip || base?.includes(tip)) return name
  if ((await commitInFile(handle, tip))?.includes(`${KEY}: ${id}`)) return name
  const merged = base?.length ? base : await tipsOfBase(handle, facts.branch)
  const last = ['log', '-1', `--grep=^${KEY}: `, `--format=%(trailers:key=${KEY},valueonly)`]
  const newest = (await must(handle, [...last, tip, '--not', ...merged])).trim().split('\n').at(-1)
  return newest && newest !== id ? own : name
}

const tipsIn = ({ local, remote }: BranchTips) => [local, remote].filter(commit => commit !== null)

const tipsOfBase = async (handle: CheckoutHandle, wanted: string): Promise<string[]> =>
  tipsIn(await tipsOf(handle, await resolveBase(handle, wanted)))
