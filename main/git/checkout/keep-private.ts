// Takes out of commits that an agent has made by itself what may be in none, before anybody can push them: keys, secrets and
// what the user hasn't committed.

import { redact } from '../../core/process'
import { isUnwanted } from '../commands/add'
import { askGit, type CheckoutHandle, must } from '../commands/git'
import { hasAnyLine } from '../commands/held-back'
import { identity } from '../commands/identity'
import { sha } from '../commands/sha'
import { filesOfAgentsCommits, hasAgentsCommits, MARKS_AGENT, ownCommits } from '../commands/whose-commits'
import { filesOfTree, indexLine } from './own-index'

interface Private {
  /** Values of secrets that the agent could read. */
  secrets: readonly string[]
  /** Files that had changes of the user before the agent began. */
  usersFiles: readonly string[]
}

/**
 * When the commits since `since` have new files with keys, a secret's value or unfinished work of the user, makes one commit of
 * them, in which these files are as before. They stay in the folder as they are. A value that a later commit has removed is gone
 * with the earlier ones, in which everybody could have read it.
 */
export async function keepPrivate(
  handle: CheckoutHandle,
  since: string,
  { secrets, usersFiles }: Private,
): Promise<void> {
  if (!since || (await sha(handle, 'HEAD')) === since) return
  const log = (...args: string[]) => must(handle, ['log', '--first-parent', ...args, `${since}..HEAD`, '--'])
  const added = await log('-m', '--no-renames', '--diff-filter=A', '--name-only', '--format=', '-z')
  const keyFiles = [...new Set(added.split('\0'))].filter(isUnwanted)
  const agentsFiles = usersFiles.length ? await filesOfAgentsCommits(handle, since) : []
  const takenFiles = usersFiles.filter(path => agentsFiles.includes(path))

  const lines = secrets
    .flatMap(value => value.split(/\r?\n/))
    .filter(line => line.trim().length >= SHORTEST_SECRET)
  const range = `${since}..HEAD`
  const newLines = (await isAnyLineIn(handle, range, lines)) ? await linesMissingIn(handle, since, lines) : []
  const hasSecretLine = await isAnyLineIn(handle, range, newLines)
  if (!keyFiles.length && !takenFiles.length && !hasSecretLine) return

  // Merged commits stay parents of the new one, unless they have the secret themselves.
  const merged: string[] = []
  for (const parents of (await log('--merges', '--format=%P')).split('\n')) {
    for (const commit of parents.split(' ').slice(1)) {
      if (!hasSecretLine || !(await isAnyLineIn(handle, `${since}..${commit}`, newLines))) merged.push(commit)
    }
  }
  // What came with a merge stays: others have published it already.
  const mergedFiles = await Promise.all(merged.map(commit => filesOfTree(handle, commit)))
  const newKeyFiles = keyFiles.filter(path => !mergedFiles.some(files => files.has(path)))
  const committed = await filesOfTree(handle, 'HEAD')
  const newTakenFiles = takenFiles.filter(
    path => !mergedFiles.some(files => files.get(path) === committed.get(path)),
  )
  if (!newKeyFiles.length && !newTakenFiles.length && !hasSecretLine) return

  const privateFiles = [...newKeyFiles, ...newTakenFiles, ...(await filesWithLine(handle, newLines))]
  const messages = redact(await log('--reverse', '--format=%B'))
  await replaceCommits(handle, since, { privateFiles, merged, messages })
}

interface Replacement {
  /** The files that are in the new commit as they were before. */
  privateFiles: readonly string[]
  /** Merged commits that stay parents. */
  merged: readonly string[]
  messages: string
}

/** Puts one commit in the place of all since `since`. The files stay in the folder as they are. */
async function replaceCommits(
  handle: CheckoutHandle,
  since: string,
  { privateFiles, merged, messages }: Replacement,
): Promise<void> {
  const filesBefore = await filesOfTree(handle, since)
  await must(handle, ['reset', '--quiet'])
  const indexLines = privateFiles.map(path => indexLine(filesBefore, path, since.length))
  await must(handle, ['update-index', '-z', '--index-info'], {
    input: indexLines.map(line => `${line}\0`).join(''),
  })
  const tree = (await must(handle, ['write-tree'])).trim()

  const parents = [since, ...merged].flatMap(commit => ['-p', commit])
  const args = [...(await identity(handle)), 'commit-tree', tree, ...parents, '-F', '-']
  // With commits of a person among them, the new one counts as that person's: an approval has to name it.
  const hasOwnCommits = (await ownCommits(handle, [`${since}..HEAD`])).length > 0
  const isAgents = !hasOwnCommits && (await hasAgentsCommits(handle, since))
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

/** The files of the last commit that have one of these lines. */
async function filesWithLine(handle: CheckoutHandle, lines: readonly string[]): Promise<string[]> {
  if (!lines.length) return []
  // The lines are the input, since all users of the computer can read a command's arguments.
  const search = ['grep', '--files-with-matches', '-z', '--text', '--fixed-strings', '-f', '-', 'HEAD', '--']
  const found = (await askGit(handle, search, undefined, { input: lines.join('\n') })) ?? ''
  return found.split('\0').flatMap(entry => (entry ? entry.slice('HEAD:'.length) : []))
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
