// Takes keys and secrets out of commits that an agent has made by itself, before anybody can push them.

import { redact } from '../../core/process'
import { isUnwanted } from '../commands/add'
import { type CheckoutHandle, must } from '../commands/git'
import { hasAnyLine } from '../commands/held-back'
import { identity } from '../commands/identity'
import { sha } from '../commands/sha'
import { removeFromIndex } from '../commands/unstage'
import { hasAgentsCommits, MARKS_AGENT, ownCommits } from '../commands/whose-commits'

/**
 * When the commits since `since` have new files with keys, or a secret's value, makes one commit of them. The key files
 * aren't in it, and stay in the folder. A value that a later commit has removed is gone with the earlier ones, in which
 * everybody could have read it. One that is still there stays: before the branch is merged, secrets are looked for again
 * (`secretToHoldBack`).
 */
export async function keepKeysOut(
  handle: CheckoutHandle,
  since: string,
  secrets: readonly string[] = [],
): Promise<void> {
  if (!since || (await sha(handle, 'HEAD')) === since) return
  const log = (...args: string[]) => must(handle, ['log', '--first-parent', ...args, `${since}..HEAD`, '--'])
  const added = await log('-m', '--no-renames', '--diff-filter=A', '--name-only', '--format=', '-z')
  const keyFiles = [...new Set(added.split('\0'))].filter(isUnwanted)

  const lines = secrets
    .flatMap(value => value.split(/\r?\n/))
    .filter(line => line.trim().length >= SHORTEST_SECRET)
  const range = `${since}..HEAD`
  const newLines = (await isAnyLineIn(handle, range, lines)) ? await linesMissingIn(handle, since, lines) : []
  const hasSecretLine = await isAnyLineIn(handle, range, newLines)
  if (!keyFiles.length && !hasSecretLine) return

  // Merged commits stay parents of the new one, unless they have the secret themselves.
  const merged: string[] = []
  for (const parents of (await log('--merges', '--format=%P')).split('\n')) {
    for (const commit of parents.split(' ').slice(1)) {
      if (!hasSecretLine || !(await isAnyLineIn(handle, `${since}..${commit}`, newLines))) merged.push(commit)
    }
  }
  // A key file that came with a merge stays: others have published it already.
  const mergedFiles = await Promise.all(
    merged.map(commit => must(handle, ['ls-tree', '-r', '-z', '--name-only', commit])),
  )
  const newKeyFiles = keyFiles.filter(path => !mergedFiles.some(files => files.split('\0').includes(path)))
  if (!newKeyFiles.length && !hasSecretLine) return

  // The last of the commits, without the key files and with the messages of all, takes the place of them.
  const messages = redact(await log('--reverse', '--format=%B'))
  await must(handle, ['reset', '--quiet'])
  await removeFromIndex(handle, newKeyFiles)
  const tree = (await must(handle, ['write-tree'])).trim()
  const parents = [since, ...merged].flatMap(commit => ['-p', commit])
  const args = [...(await identity(handle)), 'commit-tree', tree, ...parents, '-F', '-']
  // With commits of a person among them, the new one counts as that person's: an approval has to name it.
  const isAgents = (await hasAgentsCommits(handle, since)) && !(await ownCommits(handle, [range])).length
  const env = isAgents ? MARKS_AGENT : {}
  const commit = (await must(handle, args, { input: messages, env })).trim()
  await must(handle, ['reset', '--soft', commit])
}

/** In characters. Shorter lines of a secret stand in too many files by chance. */
const SHORTEST_SECRET = 8

/**
 * Of these lines, those that the commit doesn't have. A value that was in the code before, as "production", is no reason to
 * rewrite commits.
 */
async function linesMissingIn(
  handle: CheckoutHandle,
  commit: string,
  lines: readonly string[],
): Promise<string[]> {
  const missing: string[] = []
  for (const line of new Set(lines)) {
    if (!(await hasAnyLine(handle, [commit], [line]))) missing.push(line)
  }
  return missing
}

/** Whether a message or a file of these commits has one of the lines. Commits that the remote has don't count. */
async function isAnyLineIn(
  handle: CheckoutHandle,
  range: string,
  lines: readonly string[],
): Promise<boolean> {
  if (!lines.length) return false
  const log = await must(handle, ['log', '--format=%H%x00%B%x00', range, '--not', '--remotes', '--'])
  if (lines.some(line => log.includes(line))) return true
  // Commit ids and messages take turns.
  const commits = log.split('\0').flatMap((text, index) => (index % 2 ? [] : text.trim() || []))
  return commits.length > 0 && hasAnyLine(handle, commits, lines)
}
