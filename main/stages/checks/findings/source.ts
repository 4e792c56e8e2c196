// Where in the checkout a finding stands. Snippets are uploaded, so nothing outside the repository is ever read for one.

import { realpath } from 'node:fs/promises'
import { isAbsolute, relative, resolve, sep } from 'node:path'
import { readInside } from '../../../git'
import type { NewFinding } from '../records'
import { type Found, LONGEST_SNIPPET, shown } from './finding'

const LONGEST_FILE = 2_000_000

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

const isBelow = (path: string) => path !== '' && !path.startsWith('..') && !isAbsolute(path)

/** Those that name a line and bring no text of their own get that line. */
export async function withSnippets(root: string, findings: readonly Found[]): Promise<NewFinding[]> {
  const files = new Map<string, Promise<string[] | null>>()
  const linesOf = (file: string) => {
    const known = files.get(file) ?? readLines(root, file)
    files.set(file, known)
    return known
  }
  return Promise.all(
    findings.map(async found => {
      if (found.snippet !== undefined) return { ...found, snippet: found.snippet }
      const { file, line } = found
      const text = file && line ? (await linesOf(file))?.[line - 1]?.trimEnd() : null
      return { ...found, snippet: shown(text, LONGEST_SNIPPET) }
    }),
  )
}

async function readLines(root: string, file: string): Promise<string[] | null> {
  if (!isBelow(relative(root, resolve(root, file)))) return null
  const text = await readInside(root, file).catch(() => null)
  return text === null || text.length >= LONGEST_FILE ? null : text.split('\n')
}
