// Reads git's status and log of a checkout.

import type { SupportArgs, SupportCall, TextBlock } from '../tool'
import { givenArgs } from '../tools/arguments'
import { jsonBlocks } from '../tools/results'
import { gitPathOf, literal } from './confine'
import { blockedReason } from './never-shared'
import { commitOf, entriesOf, gitFailure, gitRo, verifyRef } from './read-git'
import { rootOf } from './root'

/**
 * Counts files, not the branch line: with 1001 entries, 1000 are listed and truncated is true.
 */
const MAX_STATUS_ENTRIES = 1000
const BRANCH_LINE = '## '

export async function gitStatus(args: SupportArgs, call: SupportCall): Promise<TextBlock[]> {
  const { root, display } = await rootOf(args, call)
  const git = await gitRo(root, call.signal)
  const head = await commitOf(git, 'HEAD')

  // With -z, paths come unquoted and end in a NUL. Without --no-renames, a rename would add its
  // old path as an item of its own, which would then be cut up as if it began with a code. Listing
  // all untracked files, rather than just their new folder, lets blockedReason judge each name.
  const options = ['--porcelain=v1', '-z', '-b', '--untracked-files=all', '--no-renames']
  const result = await git('status', ...options, '--ignore-submodules=all')
  if (result.code !== 0) throw gitFailure('status', result)

  // The first line is the branch's. Each other one has a code of two letters and a path: " M src/pay.ts"
  const lines = entriesOf(result.stdout)
  const branch = lines.find(line => line.startsWith(BRANCH_LINE))
  const entries = lines
    .filter(line => line && line !== branch)
    .map(line => ({ code: line.slice(0, 2), path: line.slice(3) }))
  // A file that is never shared keeps its code and path here and is only marked as blocked, since
  // status shows no contents.
  return jsonBlocks({
    checkout: display,
    branch: branch?.slice(BRANCH_LINE.length) ?? null,
    head,
    entries: entries
      .slice(0, MAX_STATUS_ENTRIES)
      .map(entry => (blockedReason(entry.path) ? { ...entry, blocked: true } : entry)),
    truncated: result.truncated || entries.length > MAX_STATUS_ENTRIES,
  })
}

/**
 * parseLog takes the fields apart by this order and this count, so a change here needs the same
 * change there.
 */
const LOG_FIELDS = ['%H', '%h', '%an', '%ae', '%aI', '%P', '%s']

export async function gitLog(args: SupportArgs, call: SupportCall): Promise<TextBlock[]> {
  const { root, display } = await rootOf(args, call)
  const query = givenArgs<{ ref?: string; path?: string; limit?: number; skip?: number }>(args)
  const { ref, limit = 30, skip = 0 } = query
  const path = gitPathOf(query.path)

  const git = await gitRo(root, call.signal)
  const logScope = { checkout: display, ref: ref ?? 'HEAD', path: path ?? null }
  const start = ref ? await verifyRef(git, ref) : await commitOf(git, 'HEAD')
  // A repository without commits has no log.
  if (!start) return jsonBlocks({ ...logScope, entries: [], truncated: false })

  // The NULs between fields and the one that -z puts between commits look alike, so the output is
  // one flat row. Here truncated tells only that git's output was cut, not that older commits
  // remain beyond the limit.
  const result = await git(
    'log',
    '--no-ext-diff',
    '--no-textconv',
    '--no-show-signature',
    '--no-color',
    '--encoding=UTF-8',
    `--max-count=${limit}`,
    `--skip=${skip}`,
    '-z',
    `--format=${LOG_FIELDS.join('%x00')}`,
    '--end-of-options',
    start,
    '--',
    ...(path ? [literal(path)] : []),
  )
  if (result.code !== 0) throw gitFailure('log', result)
  const entries = parseLog(result.stdout)
  return jsonBlocks({ ...logScope, entries, truncated: result.truncated }, 'use a smaller limit')
}

/** All fields of all commits come in one row, with a NUL behind each. No text in a commit can have a NUL itself. */
function parseLog(output: string) {
  const fields = entriesOf(output)
  const count = LOG_FIELDS.length
  // Rounding down drops a commit whose fields are incomplete because the output was cut: 16 fields
  // give two commits, and the last two fields are left out.
  const commits = Array.from({ length: Math.floor(fields.length / count) }, (_, index) =>
    fields.slice(index * count, (index + 1) * count),
  )
  // A first commit has no parents, so its empty text becomes an empty list. A merge has several
  // hashes with blanks between them.
  return commits.map(([sha, short, author, email, at, parents = '', subject]) => ({
    sha,
    short,
    author,
    email,
    at,
    parents: parents.split(' ').filter(Boolean),
    subject,
  }))
}
