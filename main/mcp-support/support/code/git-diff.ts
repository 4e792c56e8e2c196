// Shows what has changed in a checkout, or between two of its commits. Files that are never shared are named, but their contents
// aren't shown.

import { hasPrivateKey } from '../../../../common/private-keys'
import type { SupportArgs, SupportCall, TextBlock } from '../tool'
import { bad, givenArgs } from '../tools/arguments'
import { textBlocks } from '../tools/results'
import { gitPathOf, isInside, pathspecs } from './confine'
import { keyFilesInFolder, storedKeyFiles } from './diff-keys'
import { batches, onlyPaths, patchesOf } from './diff-patches'
import { blockedReason } from './never-shared'
import {
  checkRef,
  commitOf,
  entriesOf,
  type GitResult,
  gitFailure,
  gitRo,
  type ReadGit,
  verifyRef,
} from './read-git'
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

/** What is compared with what. */
interface Comparison {
  /** "worktree vs index" */
  label: string
  /** The arguments of `git diff` that name the compared versions. */
  revisions: string[]
  /** The commits in which the compared files are, and whether they are in the index. */
  storedIn: (string | 'index')[]
  /** Whether the files in the folder itself are compared. */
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
  if (head && !base) throw bad('head needs base (diff base..head).')
  if (staged && head) {
    throw bad('staged compares the index with a commit: pass base only, or no head.')
  }
  const path = gitPathOf(askedPath)
  for (const ref of [base, head]) {
    if (ref) checkRef(ref)
  }

  const git = await gitRo(root, call.signal)
  const comparison = await compare(git, { base, head, staged })
  const diff = async (...options: string[]) => {
    const pathsStart = options.indexOf('--')
    const result = await git(
      'diff',
      ...SAFE_OPTIONS,
      ...options.slice(0, pathsStart),
      ...comparison.revisions,
      ...options.slice(pathsStart),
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
    for (const batch of batches(shownPaths)) {
      answer.text += (await diff('--stat=200,160', ...onlyPaths(batch))).stdout
    }
  } else {
    const findKeyFiles = (paths: string[]) =>
      keyFilesIn(paths, comparison, { root, git, signal: call.signal })
    await addPatches(answer, shownPaths, { diff, findKeyFiles })
  }
  return textOf(answer)
}

interface PatchSource {
  diff(...options: string[]): Promise<GitResult>
  findKeyFiles(paths: string[]): Promise<ReadonlySet<string>>
}

/** Adds the patches of the files to the answer's text, without secrets and without files that hold a private key. */
async function addPatches(
  answer: Answer,
  shownPaths: readonly string[],
  { diff, findKeyFiles }: PatchSource,
): Promise<void> {
  const plainPatches = await patchesOf(
    shownPaths.filter(path => !isSettingsFile(path)),
    diff,
    CONTEXT_LINES,
  )
  const settingsPatches = await patchesOf(shownPaths.filter(isSettingsFile), diff, ALL_LINES)
  const sections = new Map([...plainPatches.sections, ...settingsPatches.sections])
  const isCut = plainPatches.isCut || settingsPatches.isCut
  answer.isWhole &&= !isCut
  // A file without a patch has only got a new time, so it isn't listed, unless the output has ended before its patch.
  answer.changed = answer.changed.filter(
    (file, index) => sections.has(file.path) || isCut || index >= MAX_DIFF_FILES || file.status === 'U',
  )

  const keyFiles = await findKeyFiles([...sections.keys()])
  for (const path of shownPaths) {
    const section = sections.get(path) ?? ''
    if (section && (keyFiles.has(path) || hasPrivateKey(section))) {
      answer.text += `diff --git — ${path}: withheld (it holds a private key)\n`
      answer.withheld.push({ path, reason: 'holds a private key' })
    } else {
      answer.text += settingsPatches.sections.has(path) ? hideSettingsPatch(path, section) : section
    }
  }
}

/** Which of the files are or were a private key, in any of the compared versions. */
async function keyFilesIn(
  paths: string[],
  { withFolder, storedIn }: Comparison,
  { root, git, signal }: { root: string; git: ReadGit; signal: AbortSignal },
): Promise<Set<string>> {
  const keyFiles = new Set(withFolder ? await keyFilesInFolder(root, paths, signal) : [])
  for (const place of storedIn) {
    for (const path of await storedKeyFiles(git, place, paths)) keyFiles.add(path)
  }
  return keyFiles
}

interface Answer {
  label: string
  changed: ChangedFile[]
  withheld: WithheldFile[]
  isWhole: boolean
  text: string
}

function textOf({ label, changed, withheld, isWhole, text }: Answer): TextBlock[] {
  const count = changed.length === 1 ? '1 file changed' : `${changed.length} files changed`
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

/** Without these options, the repository's settings could change the form of the output, or start programs that make it. */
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

  const commit = from || (await commitOf(git, 'HEAD'))
  const storedIn = ['index', ...(commit ? [commit] : [])]
  const revisions = from ? [from] : []
  if (staged) {
    return {
      label: `index vs ${base ?? 'HEAD'}`,
      revisions: ['--cached', ...revisions],
      storedIn,
      withFolder: false,
    }
  }
  return {
    label: `worktree vs ${base ?? 'index'}`,
    // For a file in conflict, git would otherwise show all versions at once, in another form.
    revisions: from ? revisions : ['--ours'],
    storedIn,
    withFolder: true,
  }
}

/** The output has pairs of status and path. A file in conflict comes twice, and its first status counts. */
function parseNameStatus(output: string): ChangedFile[] {
  const items = entriesOf(output)
  const files = new Map<string, ChangedFile>()
  for (let index = 0; index + 1 < items.length; index += 2) {
    const [status = '', path = ''] = items.slice(index, index + 2)
    if (!files.has(path)) files.set(path, { status, path })
  }
  return [...files.values()]
}

/** Both names of files that were renamed from or to one that is never shared. The output has triples of status, old and new path. */
function secretNames(output: string): Set<string> {
  const items = entriesOf(output)
  const pairs = items.flatMap((_, index) => (index % 3 === 0 ? [items.slice(index + 1, index + 3)] : []))
  return new Set(pairs.filter(pair => pair.some(path => blockedReason(path))).flat())
}

/** Git has left out most files that are never shared. This finds the rest, since it knows more spellings of their names. */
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
