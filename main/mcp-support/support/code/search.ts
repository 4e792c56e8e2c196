// Searches the text files of a checkout. What git finds counts only once the file may be shown.

import { setImmediate } from 'node:timers/promises'
import { searchableTexts } from '../scrub'
import type { SupportArgs, SupportCall, TextBlock } from '../tool'
import { checkAborted, givenArgs, invalidArgs } from '../tools/arguments'
import { cut, textBlocks } from '../tools/results'
import { confine, pathspecs } from './confine'
import { blockedReason } from './never-shared'
import { fileHasPrivateKey, PRIVATE_KEY_PATTERN } from './private-key'
import { readText } from './read-file'
import { entriesOf, type GitResult, gitFailure, gitRo, type ReadGit, whyFailed } from './read-git'
import { rootOf } from './root'
import { isSettingsFile } from './settings-files'

const HIT_CHARS = 400
const BATCH_SIZE = 300

interface Hit {
  path: string
  /** From 1. */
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
  if (/[\0\r\n]/.test(query)) throw invalidArgs('query is one line of text.')
  const scope = path ? (await confine(root, path)).rel : ''

  const git = await gitRo(root, call.signal)
  const keyFiles = await filesWithKeys(git, scope)
  const queryOptions = [...(ignoreCase ? ['-i'] : []), regex ? '-E' : '-F', '-e', query]
  const result = await git('grep', '-n', ...OPTIONS, ...queryOptions, '--', ...pathspecs(scope))
  if (result.code > 1) throw searchFailed(result)
  const mayReport = (line: string, shown = '') => {
    if (shown === line) return true
    // What an expression has found there, nobody can tell without looking at the secret.
    if (regex) return false
    return ignoreCase ? shown.toLowerCase().includes(query.toLowerCase()) : shown.includes(query)
  }

  const visibleFiles = new Map<string, boolean>()
  const hits: Hit[] = []
  let isCut = result.truncated
  const allHits = parseGrep(result.stdout)
  const readShownText = settingsLineReader(root)
  let texts: string[] = []
  let comparableTexts: string[] = []
  for (const [at, hit] of allHits.entries()) {
    if (at % BATCH_SIZE === 0) {
      // There may be very many, and others have work to do as well.
      await setImmediate()
      texts = await Promise.all(allHits.slice(at, at + BATCH_SIZE).map(readShownText))
      comparableTexts = searchableTexts(texts)
    }
    checkAborted(call.signal)
    const isVisible =
      visibleFiles.get(hit.path) ?? (!keyFiles.has(hit.path) && (await isShared(root, hit.path)))
    visibleFiles.set(hit.path, isVisible)
    if (!isVisible || !mayReport(hit.text, comparableTexts[at % BATCH_SIZE])) continue
    if (hits.length === maxResults) {
      isCut = true
      break
    }
    hits.push({ ...hit, text: texts[at % BATCH_SIZE] ?? '' })
  }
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

/** Without a limit for each file: hits that aren't shown would take the place of others, and so tell of themselves. */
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

/** All there are, whatever is searched for: a number that goes by the query would tell what stands in them. */
async function filesWithKeys(git: ReadGit, scope: string): Promise<Set<string>> {
  const pattern = ['-E', '-e', PRIVATE_KEY_PATTERN]
  const result = await git('grep', '-l', ...OPTIONS, ...pattern, '--', ...pathspecs(scope))
  if (result.code > 1) throw gitFailure('grep', result)
  return new Set(entriesOf(result.stdout))
}

const ABOUT_PATTERN = /-e option|regex|regular expression|unmatched|not balanced|invalid/i

function searchFailed(result: GitResult) {
  const reason = whyFailed(result)
  return ABOUT_PATTERN.test(reason)
    ? invalidArgs(`The pattern isn’t valid: ${reason}`)
    : gitFailure('grep', result)
}

/** Path, NUL, number, NUL, and the line to its end. A last one that was cut is left out. */
function parseGrep(output: string): Hit[] {
  const hits: Hit[] = []
  for (let at = 0; at < output.length; ) {
    const pathEnd = output.indexOf('\0', at)
    const lineEnd = pathEnd < 0 ? -1 : output.indexOf('\0', pathEnd + 1)
    const end = lineEnd < 0 ? -1 : output.indexOf('\n', lineEnd + 1)
    if (end < 0) break
    const line = Number(output.slice(pathEnd + 1, lineEnd))
    if (Number.isInteger(line) && line > 0) {
      hits.push({ path: output.slice(at, pathEnd), line, text: output.slice(lineEnd + 1, end) })
    }
    at = end + 1
  }
  return hits
}

/** A line of a settings file is what its whole file makes of it. */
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
