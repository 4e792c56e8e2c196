// The differences in a checkout or between its commits. What is never shared is named, and not shown.

import type { SupportArgs, SupportCall, TextBlock } from '../tool'
import { givenArgs, invalidArgs } from '../tools/arguments'
import { textBlocks } from '../tools/results'
import { gitPathOf, isInside, pathspecs } from './confine'
import { keyFilesInFolder, storedKeyFiles } from './diff-keys'
import { batches, onlyPaths, patchesOf } from './diff-patches'
import { blockedReason } from './never-shared'
import { hasPrivateKey } from './private-key'
import { checkRef, commitOf, entriesOf, gitFailure, gitRo, type ReadGit, verifyRef } from './read-git'
import { rootOf } from './root'
import { isSettingsFile } from './settings-files'
import { ALL_LINES, CONTEXT_LINES, hideSettingsPatch } from './settings-patches'

const MAX_DIFF_FILES = 300

interface ChangedFile {
  status: string
  path: string
}

interface WithheldFile {
  path: string
  reason: string
}

interface Comparison {
  label: string
  /** For git. */
  revisions: string[]
  /** Where the compared files are, besides the folder. */
  storedIn: (string | 'index')[]
  withFolder: boolean
}

interface DiffArgs {
  base?: string
  head?: string
  staged?: boolean
  path?: string
  stat?: boolean
}

export async function gitDiff(args: SupportArgs, call: SupportCall): Promise<TextBlock[]> {
  const { root } = await rootOf(args, call)
  const { base, head, staged = false, path: askedPath, stat = false } = givenArgs<DiffArgs>(args)
  if (head && !base) throw invalidArgs('head needs base (diff base..head).')
  if (staged && head) {
    throw invalidArgs('staged compares the index with a commit: pass base only, or no head.')
  }
  const path = gitPathOf(askedPath)
  for (const ref of [base, head]) {
    if (ref) checkRef(ref)
  }

  const git = await gitRo(root, call.signal)
  const comparison = await compare(git, { base, head, staged })
  const diff = async (...options: string[]) => {
    const at = options.indexOf('--')
    const result = await git(
      'diff',
      ...SAFE_OPTIONS,
      ...options.slice(0, at),
      ...comparison.revisions,
      ...options.slice(at),
    )
    if (result.code !== 0) throw gitFailure('diff', result)
    return result
  }

  const list = await diff('--name-status', '-z', '--', ...pathspecs(path))
  // A file that was renamed to or from one that is never shared has the same content under both names.
  const renames = await diff('--name-status', '-z', '--find-renames', '-l300', '--diff-filter=R', '--')
  const { changed, withheld } = separateWithheld(parseNameStatus(list.stdout), secretNames(renames.stdout))
  const shownPaths = changed.slice(0, MAX_DIFF_FILES).map(file => file.path)
  const isWhole = !list.truncated && changed.length === shownPaths.length
  const answer = { label: comparison.label, changed, withheld, isWhole, text: '' }

  if (stat) {
    for (const some of batches(shownPaths)) {
      answer.text += (await diff('--stat=200,160', ...onlyPaths(some))).stdout
    }
    return textOf(answer)
  }

  const plainPatches = await patchesOf(
    shownPaths.filter(path => !isSettingsFile(path)),
    diff,
    CONTEXT_LINES,
  )
  const settingsPatches = await patchesOf(shownPaths.filter(isSettingsFile), diff, ALL_LINES)
  const sections = new Map([...plainPatches.sections, ...settingsPatches.sections])
  const isCut = plainPatches.isCut || settingsPatches.isCut
  answer.isWhole &&= !isCut
  // Only the time of such a file has changed, unless the output ended before its patch.
  answer.changed = changed.filter(
    (file, at) => sections.has(file.path) || isCut || at >= MAX_DIFF_FILES || file.status === 'U',
  )
  const paths = [...sections.keys()]
  const keys = new Set(comparison.withFolder ? await keyFilesInFolder(root, paths, call.signal) : [])
  for (const place of comparison.storedIn) {
    for (const key of await storedKeyFiles(git, place, paths)) keys.add(key)
  }
  for (const name of shownPaths) {
    const section = sections.get(name) ?? ''
    const isKey = section && (keys.has(name) || hasPrivateKey(section))
    answer.text += isKey
      ? `diff --git — ${name}: withheld (it holds a private key)\n`
      : settingsPatches.sections.has(name)
        ? hideSettingsPatch(name, section)
        : section
    if (isKey) withheld.push({ path: name, reason: 'holds a private key' })
  }
  return textOf(answer)
}

interface Answer {
  label: string
  changed: ChangedFile[]
  withheld: WithheldFile[]
  isWhole: boolean
  text: string
}

function textOf({ label, changed, withheld, isWhole, text }: Answer): TextBlock[] {
  const count = `${changed.length} ${changed.length === 1 ? 'file' : 'files'} changed`
  const lines = [
    `${label} · ${count}${isWhole ? '' : ' (cut: narrow with path or use stat)'}`,
    ...changed.map(file => `${file.status}\t${file.path}`),
    ...(withheld.length ? ['', 'Withheld:'] : []),
    ...withheld.map(file => `  ${file.path} (${file.reason})`),
    '',
    text || '(no textual changes)',
  ]
  return textBlocks(lines.join('\n'), 'narrow with path, or use stat: true')
}

/** The repository's settings would change what the output looks like, or run programs to make it. */
const SAFE_OPTIONS = [
  '--no-ext-diff',
  '--no-textconv',
  '--no-color',
  '--ignore-submodules=all',
  '--no-renames',
  '--src-prefix=a/',
  '--dst-prefix=b/',
  '--no-relative',
]

async function compare(
  git: ReadGit,
  { base, head, staged }: { base?: string; head?: string; staged: boolean },
): Promise<Comparison> {
  const from = base && (await verifyRef(git, base))
  const to = head && (await verifyRef(git, head))
  if (from && to) {
    return { label: `${base}..${head}`, revisions: [from, to], storedIn: [from, to], withFolder: false }
  }
  const last = from || (await commitOf(git, 'HEAD'))
  const stored = ['index', ...(last ? [last] : [])]
  const revisions = from ? [from] : []
  if (staged) {
    return {
      label: `index vs ${base ?? 'HEAD'}`,
      revisions: ['--cached', ...revisions],
      storedIn: stored,
      withFolder: false,
    }
  }
  return {
    label: `worktree vs ${base ?? 'index'}`,
    // Git would show all sides of a file in conflict at once, in a form of its own.
    revisions: from ? revisions : ['--ours'],
    storedIn: stored,
    withFolder: true,
  }
}

/** Pairs of status and path. A file in conflict comes twice. */
function parseNameStatus(output: string): ChangedFile[] {
  const items = entriesOf(output)
  const files = new Map<string, ChangedFile>()
  for (let at = 0; at + 1 < items.length; at += 2) {
    const [status = '', path = ''] = items.slice(at, at + 2)
    if (!files.has(path)) files.set(path, { status, path })
  }
  return [...files.values()]
}

/** Triples of status, old path and new path. */
function secretNames(output: string): Set<string> {
  const items = entriesOf(output)
  const pairs = items.flatMap((_, at) => (at % 3 === 0 ? [items.slice(at + 1, at + 3)] : []))
  return new Set(pairs.filter(pair => pair.some(path => blockedReason(path))).flat())
}

/** Git's own exclusions know fewer spellings of a name. */
function separateWithheld(files: ChangedFile[], secret: Set<string>) {
  const reasonOf = (path: string) => {
    if (!isInside(path)) return 'not a path in the checkout'
    return blockedReason(path) ?? (secret.has(path) ? 'renamed from or to a file that is never shared' : null)
  }
  const changed: ChangedFile[] = []
  const withheld: WithheldFile[] = []
  for (const file of files) {
    const reason = reasonOf(file.path)
    if (reason) withheld.push({ path: file.path, reason })
    else changed.push(file)
  }
  return { changed, withheld }
}
