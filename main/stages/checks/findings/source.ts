// Where in the checkout a finding stands. Snippets are uploaded, so nothing outside the repository is ever read for one.

import { realpath } from 'node:fs/promises'
import { isAbsolute, relative, resolve, sep } from 'node:path'
import { isSecret, readInside } from '../../../git'
import type { Found } from '../../common/records'
import type { NewFinding } from '../records'
import { LONGEST_SNIPPET, shown } from './finding'

const LONGEST_FILE = 2_000_000
/** A system lets a program open only so many. */
const FILES_AT_ONCE = 50

/** From a tool's path to the repository's. Tools resolve links, so the root's real place counts as well as its name. */
export async function pathsIn(
  root: string,
  containerRoot?: string,
): Promise<(path: string | null | undefined) => string | null> {
  const real = await realpath(root).catch(() => root)
  return path => {
    let place = path?.replace(/^file:\/\//, '')
    if (!place) return null
    if (containerRoot && place.startsWith(`${containerRoot}/`)) place = place.slice(containerRoot.length + 1)
    if (isAbsolute(place)) {
      const below = [root, real].map(folder => relative(folder, place!))
      place = below.find(isBelow) ?? below[0]!
    }
    return place.split(sep).join('/').replace(/^\.\//, '') || null
  }
}

/** Where the checkout lies is nobody else's business, and another machine has it elsewhere. */
export async function withoutRoot(root: string): Promise<(text: string) => string> {
  const real = await realpath(root).catch(() => root)
  return text => text.replaceAll(root + sep, '').replaceAll(real + sep, '')
}

const isBelow = (path: string) => path !== '' && !path.startsWith('..') && !isAbsolute(path)

/**
 * As others may read them. Those that name a line and bring no text of their own get that line. What a file with passwords says
 * stays there.
 */
export async function withSnippets(root: string, findings: readonly Found[]): Promise<NewFinding[]> {
  const all = findings.map(found =>
    found.file && isSecret(found.file) ? { ...found, snippet: null } : found,
  )
  const wanted = all.flatMap(({ snippet, file, line }) =>
    snippet === undefined && file && line ? [file] : [],
  )
  const files = new Map<string, string[] | null>()
  const paths = [...new Set(wanted)]
  while (paths.length) {
    const some = paths.splice(-FILES_AT_ONCE)
    const read = await Promise.all(some.map(path => readLines(root, path)))
    some.forEach((path, at) => void files.set(path, read[at]!))
  }
  const short = await withoutRoot(root)
  return all.map(found => {
    const { title, snippet, fixHint, file, line } = found
    const text = file && line ? files.get(file)?.[line - 1] : null
    return {
      ...found,
      title: short(title),
      snippet: snippet === undefined ? shown(text?.trimEnd(), LONGEST_SNIPPET) : snippet && short(snippet),
      fixHint: fixHint && short(fixHint),
    }
  })
}

async function readLines(root: string, file: string): Promise<string[] | null> {
  if (!isBelow(relative(root, resolve(root, file)))) return null
  const text = await readInside(root, file).catch(() => null)
  return text === null || text.length >= LONGEST_FILE ? null : text.split('\n')
}
