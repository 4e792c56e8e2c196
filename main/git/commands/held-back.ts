// What was pushed once can't be called back, so every push looks first at what the remote doesn't have yet: an agent may have
// committed a secret's value, and the application may have ended before it could look.

import { askGit, type CheckoutHandle, gitOrThrow, WORK_TREE_TIMEOUT_MS } from './git'
import { isAncestor } from './is-ancestor'
import { literalPaths } from './pathspec'
import { sha } from './sha'

interface Secret {
  name: string
  value: string
}

let loadSecrets: () => Promise<readonly Secret[]> = async () => []

/** Who knows the values that may be in no commit. Set once, at start-up. */
export function onPushing(secrets: typeof loadSecrets): void {
  loadSecrets = secrets
}

interface SecretInCommit {
  /** "pay.js has the value of STRIPE_KEY" */
  what: string
  /** The branch's last commit that doesn't have it. */
  lastClean: string | null
}

/** The first of a branch's own commits that brings such a value. Null: there is none. What `beside` has isn't its own. */
export async function secretToHoldBack(
  handle: CheckoutHandle,
  revision: string,
  beside?: string,
): Promise<SecretInCommit | null> {
  const secrets = await loadSecrets()
  if (!secrets.length || !(await sha(handle, revision))) return null
  const other = beside && (await sha(handle, beside))
  const own = [revision, '--not', '--remotes=origin', ...(other ? [other] : []), '--']
  const found: (Secret & { commit: string; path: string })[] = []
  let commit = ''
  let path = ''
  let isHead = false
  let isGone = false
  const readText = (line: string) => {
    // What follows a mere carriage return comes as a line without a mark, and belongs to the one before.
    if (/^[-+ ]/.test(line)) isGone = line.startsWith('-')
    if (isGone) return
    for (const secret of secrets) {
      if (line.includes(secret.value)) found.push({ ...secret, commit, path })
    }
  }
  const read = (line: string) => {
    if (COMMIT.test(line)) [commit, path, isHead] = [line, '', false]
    else if (/^(?:diff |@@)/.test(line)) isHead = line.startsWith('diff ')
    // A line of a file may begin like this, too. Git ends a name that has blanks with a tab.
    else if (isHead && line.startsWith('+++ ')) path = line.replace(/^\+{3} (?:b\/)?|\t$/g, '')
    else if (!isHead) readText(line)
  }
  // The text of a commit is indented, so that it is no mark of anything. Bundles are often said to have no differences worth showing.
  const all = ['--reverse', '--format=%H%n%w(0,1,1)%B', '--patch', '--cc', '--unified=0', '--text']
  const plain = ['--no-color', '--no-ext-diff', '--no-textconv', '--no-renames']
  // Names with accents, too, are what is looked for on other branches.
  const log = ['-c', 'core.quotePath=false', 'log']
  await gitOrThrow(handle, [...log, ...all, ...plain, ...own], {
    onLine: read,
    timeoutMs: WORK_TREE_TIMEOUT_MS,
  })
  if (!found.length) return null
  const edge = await gitOrThrow(handle, ['rev-list', '--boundary', ...own])
  const theirs = edge.split('\n').flatMap(line => (line.startsWith('-') ? line.slice(1) : []))
  const newest = ['--sort=-committerdate', `--count=${MOST_BRANCHES}`, '--format=%(objectname)']
  const tips = await gitOrThrow(handle, ['for-each-ref', ...newest, 'refs/remotes/origin'])
  const branches = tips.split('\n').filter(Boolean)
  for (const { name, value, commit: first, path: place } of found) {
    // Moved, or written once more: everybody can read it already.
    if (theirs.length && (await hasAnyLine(handle, theirs, [value]))) continue
    // The same on another branch: its merge was taken back with what stood below it.
    if (place && branches.length && (await hasAnyLine(handle, branches, [value], [place]))) continue
    const what = `${place || `The message of commit ${first.slice(0, 7)}`} has the value of ${name}`
    return { what, lastClean: await lastWithout(handle, own, first) }
  }
  return null
}

/** What a merge has brought was made elsewhere: the branch goes back to before that merge, and never to there. */
async function lastWithout(
  handle: CheckoutHandle,
  own: readonly string[],
  commit: string,
): Promise<string | null> {
  const line = await gitOrThrow(handle, ['rev-list', '--first-parent', '--reverse', ...own])
  for (const each of line.split('\n').filter(Boolean)) {
    if (await isAncestor(handle, commit, each)) return sha(handle, `${each}^`)
  }
  return null
}

const COMMIT = /^[\da-f]{40,64}$/
const MOST_BRANCHES = 100

/** Whether one of these lines stands in any file of the commits, or in one of those at `paths`. */
export async function hasAnyLine(
  handle: CheckoutHandle,
  commits: readonly string[],
  lines: readonly string[],
  paths: readonly string[] = [],
): Promise<boolean> {
  // Not among the arguments, which all users of the computer can read.
  const wanted = ['grep', '--quiet', '--text', '--fixed-strings', '-f', '-', ...commits]
  const args = paths.length ? [...wanted, ...literalPaths(paths)] : [...wanted, '--']
  return (await askGit(handle, args, undefined, { input: lines.join('\n') })) !== null
}
