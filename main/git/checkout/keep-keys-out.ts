// An agent that commits by itself takes files with keys along, and what was pushed once can't be called back.

import { redact } from '../../core/process'
import { isUnwanted } from '../commands/add'
import { type CheckoutHandle, gitOrThrow } from '../commands/git'
import { hasAnyLine } from '../commands/held-back'
import { identity } from '../commands/identity'
import { sha } from '../commands/sha'
import { removeFromIndex } from '../commands/unstage'
import { hasAgentsCommits, MARKS_AGENT, ownCommits } from '../commands/whose-commits'

/**
 * The commits since then become one without these files, which stay in the folder. The same when one of them has a secret's
 * value that was taken out again: in what came before, everybody could still read it.
 */
export async function keepKeysOut(
  handle: CheckoutHandle,
  since: string,
  secrets: readonly string[] = [],
): Promise<void> {
  if (!since || (await sha(handle, 'HEAD')) === since) return
  const log = (...args: string[]) =>
    gitOrThrow(handle, ['log', '--first-parent', ...args, `${since}..HEAD`, '--'])
  const added = await log('-m', '--no-renames', '--diff-filter=A', '--name-only', '--format=', '-z')
  const keys = [...new Set(added.split('\0'))].filter(isUnwanted)
  const lines = secrets
    .flatMap(value => value.split(/\r?\n/))
    .filter(line => line.trim().length >= SHORTEST_SECRET)
  const range = `${since}..HEAD`
  const newLines = (await isAnyLineIn(handle, range, lines)) ? await linesMissingIn(handle, since, lines) : []
  const hasSecretLine = await isAnyLineIn(handle, range, newLines)
  if (!keys.length && !hasSecretLine) return
  const merged: string[] = []
  for (const parents of (await log('--merges', '--format=%P')).split('\n')) {
    for (const commit of parents.split(' ').slice(1)) {
      if (!hasSecretLine || !(await isAnyLineIn(handle, `${since}..${commit}`, newLines))) merged.push(commit)
    }
  }
  // Others have published theirs already.
  const known = await Promise.all(
    merged.map(commit => gitOrThrow(handle, ['ls-tree', '-r', '-z', '--name-only', commit])),
  )
  const own = keys.filter(path => !known.some(files => files.split('\0').includes(path)))
  if (!own.length && !hasSecretLine) return

  const words = redact(await log('--reverse', '--format=%B'))
  await gitOrThrow(handle, ['reset', '--quiet'])
  await removeFromIndex(handle, own)
  const tree = (await gitOrThrow(handle, ['write-tree'])).trim()
  const parents = [since, ...merged].flatMap(commit => ['-p', commit])
  const args = [...(await identity(handle)), 'commit-tree', tree, ...parents, '-F', '-']
  // With somebody's own work in it, it isn't the agent's: an approval has to name it, and nobody may take it back for them.
  const isAgents = (await hasAgentsCommits(handle, since)) && !(await ownCommits(handle, [range])).length
  const env = isAgents ? MARKS_AGENT : {}
  const commit = (await gitOrThrow(handle, args, { input: words, env })).trim()
  await gitOrThrow(handle, ['reset', '--soft', commit])
}

const SHORTEST_SECRET = 8

/**
 * Those of these lines that the commit doesn't have. What stands in the code anyway ("production") is no reason to write commits
 * anew: they may be the user's, made while a check was running.
 */
async function linesMissingIn(
  handle: CheckoutHandle,
  commit: string,
  lines: readonly string[],
): Promise<string[]> {
  const unknown: string[] = []
  for (const line of new Set(lines)) {
    if (!(await hasAnyLine(handle, [commit], [line]))) unknown.push(line)
  }
  return unknown
}

async function isAnyLineIn(
  handle: CheckoutHandle,
  range: string,
  lines: readonly string[],
): Promise<boolean> {
  if (!lines.length) return false
  const log = await gitOrThrow(handle, ['log', '--format=%H%x00%B%x00', range, '--not', '--remotes', '--'])
  if (lines.some(line => log.includes(line))) return true
  const commits = log.split('\0').flatMap((text, at) => (at % 2 ? [] : text.trim() || []))
  return commits.length > 0 && hasAnyLine(handle, commits, lines)
}
