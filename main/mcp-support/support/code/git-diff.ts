// The differences in a checkout or between its commits. A file that is or was a private key is named and not shown: a patch
// can be a piece from the middle of the key, which nobody would recognise.

import { lstat } from 'node:fs/promises'
import { join } from 'node:path'
import type { SupportArgs, SupportCall, TextBlock } from '../tool'
import { argBool, argString, bad, checkAborted } from '../tools/arguments'
import { textBlocks } from '../tools/results'
import { confine, gitPathOf, literal, pathspecs } from './confine'
import { blockedReason, EXCLUDE_PATHSPECS } from './never-shared'
import { fileHasPrivateKey, hasPrivateKey, PRIVATE_KEY_PATTERN } from './private-key'
import { checkRef, commitOf, entriesOf, failed, gitRo, type ReadGit, verifyRef } from './read-git'
import { rootOf } from './root'

const MAX_DIFF_FILES = 300
/** Of the paths in one command: Windows takes 32,767 characters in all. */
const PATHS_LENGTH = 16_000

interface ChangedFile {
  status: string
  path: string
}

interface Comparison {
  label: string
  /** For git. */
  revisions: string[]
  /** Where the compared files are, as git's search takes it. */
  stored: string[][]
  withFolder: boolean
}

export async function gitDiff(args: SupportArgs, call: SupportCall): Promise<TextBlock[]> {
  const { root } = await rootOf(args, call)
  const base = argString(args, 'base', { max: 200 })
  const head = argString(args, 'head', { max: 200 })
  const staged = argBool(args, 'staged') ?? false
  const asked = argString(args, 'path', { max: 1000 })
  const stat = argBool(args, 'stat') ?? false
  if (head && !base) throw bad('head needs base (diff base..head).')
  if (staged && head) throw bad('staged compares the index with a commit: pass base only, or no head.')
  const path = gitPathOf(asked)
  for (const ref of [base, head]) if (ref) checkRef(ref)

  const git = await gitRo(root, call.signal)
  const comparison = await compare(git, { base, head, staged })
  const diff = async (...options: string[]) => {
    const result = await git('diff', ...QUIET, ...options)
    if (result.code !== 0) throw failed('diff', result)
    return result
  }
  const { revisions, label } = comparison
  const list = await diff('--name-status', '-z', ...revisions, '--', ...pathspecs(path))
  // A file that was renamed to or from one that is never shared has the same content under both names.
  const renames = await diff('--name-status', '-z', '--find-renames', '--diff-filter=R', ...revisions)
  const { changed, withheld } = sorted(parseNameStatus(list.stdout), secretNames(renames.stdout))
  const shown = changed.slice(0, MAX_DIFF_FILES)
  let isCut = false

  const paths = shown.map(file => file.path)
  const sections = new Map<string, string>()
  let text = ''
  for (const some of batches(paths)) {
    const only = ['--', ...some.map(literal), ...EXCLUDE_PATHSPECS]
    const result = await diff(...(stat ? ['--stat=200,160'] : ['--patch', '-U3']), ...revisions, ...only)
    isCut ||= result.truncated
    if (stat) {
      text += result.stdout
      continue
    }
    const found = splitPatch(result.stdout, some)
    // Names with special characters stand in quotes there. Alone, there is no doubt whose patch it is.
    for (const each of found.hasOthers ? some.filter(name => !found.sections.has(name)) : []) {
      const own = await git(
        ...['diff', ...QUIET, '--patch', '-U3', ...revisions],
        ...['--', literal(each), ...EXCLUDE_PATHSPECS],
      )
      isCut ||= own.truncated
      if (own.code === 0 && own.stdout) found.sections.set(each, own.stdout)
    }
    for (const [name, section] of found.sections) sections.set(name, section)
  }

  let named = changed
  const isWhole = !isCut && !list.truncated && changed.length === shown.length
  if (!stat) {
    // Only the time of such a file has changed, unless the output ended before its patch.
    named = changed.filter(
      ({ status, path }, at) => sections.has(path) || isCut || at >= MAX_DIFF_FILES || status === 'U',
    )
    const keys = await filesWithKeys({ git, root, signal: call.signal }, comparison, [...sections.keys()])
    for (const name of paths) {
      const section = sections.get(name) ?? ''
      const isKey = section && (keys.has(name) || hasPrivateKey(section))
      text += isKey ? `diff --git — ${name}: withheld (it holds a private key)\n` : section
      if (isKey) withheld.push({ path: name, reason: 'holds a private key' })
    }
  }
  return textBlocks(
    [
      `${label} · ${named.length} ${named.length === 1 ? 'file' : 'files'} changed${isWhole ? '' : ' (cut: narrow with path or use stat)'}`,
      ...named.map(file => `${file.status}\t${file.path}`),
      ...(withheld.length ? ['', 'Withheld:'] : []),
      ...withheld.map(file => `  ${file.path} (${file.reason})`),
      '',
      text || '(no textual changes)',
    ].join('\n'),
    'narrow with path, or use stat: true',
  )
}

/** The repository's settings would change what the output looks like, or run programs to make it. */
const QUIET = [
  ...['--no-ext-diff', '--no-textconv', '--no-color', '--ignore-submodules=all', '--no-renames'],
  ...['--src-prefix=a/', '--dst-prefix=b/', '--no-relative'],
]

async function compare(
  git: ReadGit,
  { base, head, staged }: { base?: string; head?: string; staged: boolean },
): Promise<Comparison> {
  const from = base && (await verifyRef(git, base))
  const to = head && (await verifyRef(git, head))
  if (from && to)
    return { label: `${base}..${head}`, revisions: [from, to], stored: [[from], [to]], withFolder: false }
  const last = from || (await commitOf(git, 'HEAD'))
  const stored = [['--cached'], ...(last ? [[last]] : [])]
  const side = staged ? 'index' : 'worktree'
  // Of a file in conflict git would show all sides at once, in a form of its own.
  const plain = staged ? ['--cached'] : from ? [] : ['--ours']
  return {
    label: `${side} vs ${base ?? (staged ? 'HEAD' : 'index')}`,
    revisions: [...plain, ...(from ? [from] : [])],
    stored,
    withFolder: !staged,
  }
}

/** Pairs of status and path. A file in conflict comes twice. */
export function parseNameStatus(output: string): ChangedFile[] {
  const items = entriesOf(output)
  const files = new Map<string, ChangedFile>()
  for (let at = 0; at + 1 < items.length; at += 2) {
    const [status = '', path = ''] = items.slice(at, at + 2)
    if (!status) break
    if (!files.has(path)) files.set(path, { status, path })
  }
  return [...files.values()]
}

/** Triples of status, old path and new path. */
function secretNames(output: string): Set<string> {
  const items = entriesOf(output)
  const pairs = items.flatMap((_, at) => (at % 3 === 0 ? [items.slice(at + 1, at + 3)] : []))
  return new Set(pairs.filter(pair => pair.some(blockedReason)).flat())
}

/** Git's own exclusions know fewer spellings of a name. */
function sorted(files: ChangedFile[], secret: Set<string>) {
  const reasonOf = ({ path }: ChangedFile) =>
    blockedReason(path) ?? (secret.has(path) ? 'renamed from or to a file that is never shared' : null)
  const withheld = files.flatMap(file => {
    const reason = reasonOf(file)
    return reason ? [{ path: file.path, reason }] : []
  })
  return { changed: files.filter(file => !reasonOf(file)), withheld }
}

function batches(paths: string[]): string[][] {
  const all: string[][] = []
  let length = PATHS_LENGTH
  for (const path of paths) {
    length += path.length + 20
    if (length > PATHS_LENGTH) {
      all.push([])
      length = path.length + 20
    }
    all.at(-1)?.push(path)
  }
  return all
}

/** By file. No line of a patch's content begins like its head. */
export function splitPatch(patch: string, paths: string[]) {
  const byHead = new Map(paths.map(path => [`diff --git a/${path} b/${path}`, path]))
  const sections = new Map<string, string>()
  let hasOthers = false
  for (const part of `\n${patch}`.split('\ndiff --git ').slice(1)) {
    const section = `diff --git ${part}`.replace(/\n(?:\* Unmerged path [^\n]*(?:\n|$))+$/, '\n')
    const path = byHead.get(section.slice(0, section.indexOf('\n')))
    // A file that became a link has two.
    if (path !== undefined) sections.set(path, (sections.get(path) ?? '') + endedLine(section))
    else hasOthers = true
  }
  return { sections, hasOthers }
}

const endedLine = (text: string) => (text.endsWith('\n') ? text : `${text}\n`)

interface Place {
  git: ReadGit
  root: string
  signal: AbortSignal
}

/** On either side of the comparison. */
async function filesWithKeys(
  { git, root, signal }: Place,
  { stored, withFolder }: Comparison,
  paths: string[],
): Promise<Set<string>> {
  const found = new Set<string>()
  for (const side of stored)
    for (const some of batches(paths)) {
      const options = [
        '-l',
        '-z',
        '-a',
        '--full-name',
        '--no-textconv',
        '--no-recurse-submodules',
        '--no-color',
      ]
      const pattern = ['-E', '-e', PRIVATE_KEY_PATTERN]
      const result = await git('grep', ...options, ...pattern, ...side, '--', ...some.map(literal))
      if (result.code > 1) throw failed('grep', result)
      const start = side[0] === '--cached' ? 0 : `${side[0]}:`.length
      for (const entry of entriesOf(result.stdout)) found.add(entry.slice(start))
    }
  if (!withFolder) return found
  for (const path of paths) {
    checkAborted(signal)
    if (!found.has(path) && (await isKeyNow(root, path))) found.add(path)
  }
  return found
}

/** Git shows no content of what is gone, is a link, or lies behind one that leads away. */
async function isKeyNow(root: string, path: string): Promise<boolean> {
  const place = await confine(root, path).catch(() => null)
  const entry = place && (await lstat(join(root, path)).catch(() => null))
  return !!place && !!entry?.isFile() && fileHasPrivateKey(place.abs)
}
