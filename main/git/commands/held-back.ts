// Searches commits for the values of secrets before they are pushed, since nobody can call back what was pushed once.
// An agent may have committed such a value, and the application may have ended before it could look.

import { askGit, type CheckoutHandle, must, WORK_TREE_TIMEOUT_MS } from './git'
import { isAncestor } from './is-ancestor'
import { literalPaths } from './pathspec'
import { sha } from './sha'

interface Secret {
  name: string
  value: string
}

let loadSecrets: () => Promise<readonly Secret[]> = async () => []

/** Sets, once at start-up, what gives the secrets whose values may be in no commit. */
export function setSecretsLoader(loader: typeof loadSecrets): void {
  loadSecrets = loader
}

interface SecretInCommit {
  /** "pay.js has the value of STRIPE_KEY" */
  what: string
  /** The branch's last commit without the value. Null: its first commit has it already. */
  lastClean: string | null
}

/**
 * Finds the first commit that would make a secret's value public when `revision` is pushed. Null: there is none.
 * Commits that `beside`, another branch, has as well aren't looked at.
 */
export async function secretToHoldBack(
  handle: CheckoutHandle,
  revision: string,
  beside?: string,
): Promise<SecretInCommit | null> {
  const secrets = await loadSecrets()
  if (!secrets.length || !(await sha(handle, revision))) return null

  const besideTip = beside && (await sha(handle, beside))
  const range = [revision, '--not', '--remotes=origin', ...(besideTip ? [besideTip] : []), '--']
  const occurrences = await findSecrets(handle, secrets, range)
  if (!occurrences.length) return null

  // The commits that the range follows on: the remote has them, or the branch `beside`. Git lists them with a "-" in front.
  const edge = await must(handle, ['rev-list', '--boundary', ...range])
  const commitsBefore = edge.split('\n').flatMap(line => (line.startsWith('-') ? line.slice(1) : []))

  const newestFirst = ['--sort=-committerdate', `--count=${MOST_BRANCHES}`, '--format=%(objectname)']
  const tips = await must(handle, ['for-each-ref', ...newestFirst, 'refs/remotes/origin'])
  const remoteBranches = tips.split('\n').filter(Boolean)

  for (const { name, value, commit, path } of occurrences) {
    // The value was only moved, or written once more: the commits before have it already.
    if (commitsBefore.length && (await hasAnyLine(handle, commitsBefore, [value]))) continue
    // Another branch on the remote has the value in the same file.
    if (path && remoteBranches.length && (await hasAnyLine(handle, remoteBranches, [value], [path]))) continue
    const place = path || `The message of commit ${commit.slice(0, 7)}`
    return { what: `${place} has the value of ${name}`, lastClean: await lastWithout(handle, range, commit) }
  }
  return null
}

interface Occurrence extends Secret {
  commit: string
  /** The file with the value. Empty: it is in the commit's message. */
  path: string
}

/** Searches the messages and the added lines of these commits, the oldest first. */
async function findSecrets(
  handle: CheckoutHandle,
  secrets: readonly Secret[],
  range: readonly string[],
): Promise<Occurrence[]> {
  const occurrences: Occurrence[] = []
  let commit = ''
  let path = ''
  /** Whether the lines are those before a file's changes, which name the file. */
  let isFileHeader = false
  let isRemovedLine = false

  const searchText = (line: string) => {
    // What follows a mere carriage return comes as a line without a mark, and belongs to the one before.
    if (/^[-+ ]/.test(line)) isRemovedLine = line.startsWith('-')
    if (isRemovedLine) return
    for (const secret of secrets) {
      if (line.includes(secret.value)) occurrences.push({ ...secret, commit, path })
    }
  }
  const readLine = (line: string) => {
    if (COMMIT.test(line)) {
      commit = line
      path = ''
      isFileHeader = false
    } else if (/^(?:diff |@@)/.test(line)) {
      isFileHeader = line.startsWith('diff ')
    } else if (isFileHeader && line.startsWith('+++ ')) {
      // Git ends a name that has blanks with a tab.
      path = line.replace(/^\+{3} (?:b\/)?|\t$/g, '')
    } else if (!isFileHeader) {
      searchText(line)
    }
  }

  // The messages are indented (%w), so that none of their lines looks like the begin of a commit or a file. Bundled
  // files are often marked as binary, so `--text` shows their changes, too.
  const all = ['--reverse', '--format=%H%n%w(0,1,1)%B', '--patch', '--cc', '--unified=0', '--text']
  const plain = ['--no-color', '--no-ext-diff', '--no-textconv', '--no-renames']
  // Paths with accents come as they are: they are looked up on other branches.
  const log = ['-c', 'core.quotePath=false', 'log']
  await must(handle, [...log, ...all, ...plain, ...range], {
    onLine: readLine,
    timeoutMs: WORK_TREE_TIMEOUT_MS,
  })
  return occurrences
}

/**
 * The branch's last commit before the one that brings `commit`. When a merge has brought it, that is the commit before the
 * merge, and never one of the merged branch.
 */
async function lastWithout(
  handle: CheckoutHandle,
  range: readonly string[],
  commit: string,
): Promise<string | null> {
  const ownLine = await must(handle, ['rev-list', '--first-parent', '--reverse', ...range])
  for (const candidate of ownLine.split('\n').filter(Boolean)) {
    if (await isAncestor(handle, commit, candidate)) return sha(handle, `${candidate}^`)
  }
  return null
}

const COMMIT = /^[\da-f]{40,64}$/
/** So many branches of the remote are searched for a value, those with the newest commits. */
const MOST_BRANCHES = 100

/** Whether any file of these commits has one of the lines. With `paths`, only these files count. */
export async function hasAnyLine(
  handle: CheckoutHandle,
  commits: readonly string[],
  lines: readonly string[],
  paths: readonly string[] = [],
): Promise<boolean> {
  // The lines are the input, since all users of the computer can read a command's arguments.
  const search = ['grep', '--quiet', '--text', '--fixed-strings', '-f', '-', ...commits]
  const args = paths.length ? [...search, ...literalPaths(paths)] : [...search, '--']
  return (await askGit(handle, args, undefined, { input: lines.join('\n') })) !== null
}
