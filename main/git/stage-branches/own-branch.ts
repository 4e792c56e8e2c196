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
  const refs = [name, own, facts.branch].flatMap(branch => [localRef(branch), remoteRef(branch)])
  const format = `%(refname) %(objectname) %(contents:trailers:key=${KEY},valueonly,separator=%2C)`
  const list = await must(handle, ['for-each-ref', `--format=${format}`, ...refs])
  const found = new Map(list.split('\n').map(line => [line.split(' ', 1)[0], line.split(' ')] as const))
  const tipsIn = (branch: string) =>
    [localRef(branch), remoteRef(branch)].flatMap(ref => found.get(ref)?.[1] ?? [])
  if (tipsIn(own).length) return own
  const [, tip, owner] = found.get(localRef(name)) ?? found.get(remoteRef(name)) ?? []
  const base = tipsIn(facts.branch)
  if (!tip || owner === id || base.includes(tip)) return name
  const merged = base.length ? base : await tipsOfBase(handle, facts.branch)
  const last = ['log', '-1', `--grep=^${KEY}: `, `--format=%(trailers:key=${KEY},valueonly)`]
  const newest = (await must(handle, [...last, tip, '--not', ...merged])).trim().split('\n').at(-1)
  return newest && newest !== id ? own : name
}

async function tipsOfBase(handle: CheckoutHandle, wanted: string): Promise<string[]> {
  const { local, remote } = await tipsOf(handle, await resolveBase(handle, wanted))
  return [local, remote].filter(commit => commit !== null)
}
