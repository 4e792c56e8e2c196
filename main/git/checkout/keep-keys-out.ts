// An agent that commits by itself takes files with keys along, and what was pushed once can't be called back.

import { isSecret } from '../commands/add'
import { type CheckoutHandle, must } from '../commands/git'
import { identity } from '../commands/identity'
import { only } from '../commands/pathspec'
import { sha } from '../commands/sha'

/** The commits since then become one without these files, which stay in the folder. */
export async function keepKeysOut(handle: CheckoutHandle, since: string): Promise<void> {
  if (!since || (await sha(handle, 'HEAD')) === since) return
  const log = (...args: string[]) => must(handle, ['log', '--first-parent', ...args, `${since}..HEAD`, '--'])
  const added = await log('-m', '--no-renames', '--diff-filter=A', '--name-only', '--format=', '-z')
  const keys = [...new Set(added.split('\0'))].filter(isSecret)
  if (!keys.length) return
  const merged = (await log('--merges', '--format=%P'))
    .split('\n')
    .flatMap(parents => parents.split(' ').slice(1))
  // Others have published theirs already.
  const known = await Promise.all(
    merged.map(commit => must(handle, ['ls-tree', '-r', '-z', '--name-only', commit])),
  )
  const own = keys.filter(path => !known.some(files => files.split('\0').includes(path)))
  if (!own.length) return

  const words = await log('--reverse', '--format=%B')
  await must(handle, ['reset', '--quiet'])
  await must(handle, ['rm', '--cached', '--quiet', '--ignore-unmatch', ...only(own)])
  const tree = (await must(handle, ['write-tree'])).trim()
  const parents = [since, ...merged].flatMap(commit => ['-p', commit])
  const args = [...(await identity(handle)), 'commit-tree', tree, ...parents, '-F', '-']
  const commit = (await must(handle, args, { input: words })).trim()
  await must(handle, ['reset', '--soft', commit])
}
