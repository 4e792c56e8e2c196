import { resolveBase } from '../checkout/base-branch'
import { tipsOf } from '../commands/branch-tips'
import { type CheckoutHandle, must } from '../commands/git'
import { localRef, remoteRef } from '../commands/refs'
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
  const refs = [name, own].flatMap(branch => [localRef(branch), remoteRef(branch)])
  const format = `%(refname) %(objectname) %(contents:trailers:key=${KEY},valueonly,separator=%2C)`
  const list = await must(handle, ['for-each-ref', `--format=${format}`, ...refs])
  const found = list
    .split('\n')
    .filter(Boolean)
    .map(line => line.split(' '))
  if (found.some(([ref]) => ref === localRef(own) || ref === remoteRef(own))) return own
  const [, tip, owner] = found[0] ?? []
  if (!tip || owner === id) return name
  const base = await tipsOf(handle, await resolveBase(handle, facts.branch))
  const merged = [base.local, base.remote].filter(commit => commit !== null)
  const last = ['log', '-1', `--grep=^${KEY}: `, `--format=%(trailers:key=${KEY},valueonly)`]
  const newest = (await must(handle, [...last, tip, '--not', ...merged])).trim()
  return newest && newest !== id ? own : name
}
