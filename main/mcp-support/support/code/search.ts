// Searches the text files of a checkout with git. A hit only counts when its file may be shown, and when the text is still found
// there once secrets are hidden. Otherwise, a search could find out a secret by guessing.

import { setImmediate } from 'node:timers/promises'
import { PRIVATE_KEY_PATTERN } from '../../../../common/private-keys'
import { searchableTexts } from '../scrub'
import type { SupportArgs, SupportCall, TextBlock } from '../tool'
import { bad, checkAborted, givenArgs } from '../tools/arguments'
import { cut, textBlocks } from '../tools/results'
import { confine, pathspecs } from './confine'
import { blockedReason } from './never-shared'
import { fileHasPrivateKey } from './private-key'
import { readText } from './read-file'
import { entriesOf, type GitResult, gitFailure, gitRo, type ReadGit, whyFailed } from './read-git'
import { rootOf } from './root'
import { isSettingsFile } from './settings-files'

/** How many characters of a line are shown. */
const HIT_CHARS = 400
/** How many hits are looked at before other work of this process gets its turn. */
const BATCH_SIZE = 300

interface Hit {
  path: string
  /** The number of the line. The first one is 1. */
  line: number
  text: string
}

interface SearchArgs {
  query: string
  regex?: boolean
  ignoreCase?: boolean
  path?: string
  maxResults?: number
}

export async function searchCode(args: SupportArgs, call: SupportCall): Promise<TextBlock[]> {
  const { root } = await rootOf(args, call)
  const { query, regex, ignoreCase, path, maxResults = 100 } = givenArgs<SearchArgs>(args)
  if (/[\0\r\n]/.test(query)) throw bad('query is one line of text.')
  const scope = path ? (await confine(root, path)).rel : ''

  const git = await gitRo(root, call.signal)
  const keyFiles = await filesWithKeys(git, scope)
  const queryOptions = [...(ignoreCase ? ['-i'] : []), regex ? '-E' : '-F', '-e', query]
  const result = await git('grep', '-n', ...OPTIONS, ...queryOptions, '--', ...pathspecs(scope))
  if (result.code > 1) throw searchFailed(result)

  /** `shown` is what remains of the line once its secrets are hidden. */
  const isFoundIn = (line: string, shown: string) => {
    if (shown === line) return true
    // Whether a regular expression has matched the secret can't be told, so such a line is left out.
    if (regex) return false
    return ignoreCase ? shown.toLowerCase().includes(query.toLowerCase()) : shown.includes(query)
  }
  const isVisible = visibilityCheck(root, keyFiles)
  const { hits, hasMore } = await hitsToShow(parseGrep(result.stdout), {
    root,
    isVisible,
    isFoundIn,
    maxResults,
    signal: call.signal,
  })

  const isCut = result.truncated || hasMore
  const head = [
    `${hits.length} ${hits.length === 1 ? 'hit' : 'hits'} for ${regex ? 'regex' : 'text'} “${query}”`,
    scope && ` in ${scope}`,
    isCut && ' (more not shown: narrow the query or path)',
    keyFiles.size > 0 && ` · ${keyFiles.size} file(s) withheld (blocked or holding a private key)`,
  ]
  const lines = hits.map(
    ({ path: file, line, text }) => `${file}:${line}: ${cut(text, HIT_CHARS, () => '…')}`,
  )
  return textBlocks([head.filter(Boolean).join(''), ...lines].join('\n'), 'narrow the query or the path')
}

interface HitFilter {
  root: string
  isVisible(path: string): Promise<boolean>
  isFoundIn(line: string, shown: string): boolean
  maxResults: number
  signal: AbortSignal
}

async function hitsToShow(
  allHits: readonly Hit[],
  { root, isVisible, isFoundIn, maxResults, signal }: HitFilter,
): Promise<{ hits: Hit[]; hasMore: boolean }> {
  const hits: Hit[] = []
  const readShownText = settingsLineReader(root)
  for (let start = 0; start < allHits.length; start += BATCH_SIZE) {
    await setImmediate()
    const batch = allHits.slice(start, start + BATCH_SIZE)
    const texts = await Promise.all(batch.map(readShownText))
    const textsWithoutSecrets = searchableTexts(texts)

    for (const [index, hit] of batch.entries()) {
      checkAborted(signal)
      if (!(await isVisible(hit.path)) || !isFoundIn(hit.text, textsWithoutSecrets[index] ?? '')) continue
      if (hits.length === maxResults) return { hits, hasMore: true }
      hits.push({ ...hit, text: texts[index] ?? '' })
    }
  }
  return { hits, hasMore: false }
}

/** Answers whether the hits of a file may be shown, and remembers it, since a file can have many hits. */
function visibilityCheck(root: string, keyFiles: ReadonlySet<string>): HitFilter['isVisible'] {
  const visibleFiles = new Map<string, boolean>()
  return async path => {
    const isVisible = visibleFiles.get(path) ?? (!keyFiles.has(path) && (await isShared(root, path)))
    visibleFiles.set(path, isVisible)
    return isVisible
  }
}

/** There is no limit to the hits of each file. Hits that aren't shown would use it up, and so tell that they exist. */
const OPTIONS = [
  '-I',
  '-z',
  '--no-color',
  '--no-textconv',
  '--untracked',
  '--full-name',
  '--no-column',
  '--no-recurse-submodules',
]

/** All files with private keys, not only those that the query finds: their number is shown, and must not tell what stands in them. */
async function filesWithKeys(git: ReadGit, scope: string): Promise<Set<string>> {
  const pattern = ['-E', '-e', PRIVATE_KEY_PATTERN]
  const result = await git('grep', '-l', ...OPTIONS, ...pattern, '--', ...pathspecs(scope))
  if (result.code > 1) throw gitFailure('grep', result)
  return new Set(entriesOf(result.stdout))
}

const ABOUT_PATTERN = /-e option|regex|regular expression|unmatched|not balanced|invalid/i

function searchFailed(result: GitResult) {
  const reason = whyFailed(result)
  return ABOUT_PATTERN.test(reason) ? bad(`The pattern isn’t valid: ${reason}`) : gitFailure('grep', result)
}

/** Each hit is the path, NUL, the line's number, NUL, and the line to its end. A last one that was cut off is left out. */
function parseGrep(output: string): Hit[] {
  const hits: Hit[] = []
  let start = 0
  while (start < output.length) {
    const pathEnd = output.indexOf('\0', start)
    const numberEnd = pathEnd < 0 ? -1 : output.indexOf('\0', pathEnd + 1)
    const end = numberEnd < 0 ? -1 : output.indexOf('\n', numberEnd + 1)
    if (end < 0) break

    const line = Number(output.slice(pathEnd + 1, numberEnd))
    if (Number.isInteger(line) && line > 0) {
      hits.push({ path: output.slice(start, pathEnd), line, text: output.slice(numberEnd + 1, end) })
    }
    start = end + 1
  }
  return hits
}

/** Reads the text to show for a hit. In a settings file, only the whole file tells which values in the line are secrets. */
function settingsLineReader(root: string): (hit: Hit) => Promise<string> {
  const files = new Map<string, Promise<string[]>>()
  const read = async (path: string) => (await readText(await confine(root, path))).text.split('\n')
  return async ({ path, line, text }) => {
    if (!isSettingsFile(path)) return text
    const lines = files.get(path) ?? read(path).catch(() => [])
    files.set(path, lines)
    return (await lines)[line - 1] ?? '[redacted]'
  }
}

async function isShared(root: string, path: string): Promise<boolean> {
  if (blockedReason(path)) return false
  const place = await confine(root, path).catch(() => null)
  return place !== null && !(await fileHasPrivateKey(place.abs))
}
