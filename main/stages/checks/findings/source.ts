// Where in the checkout a finding stands, and the line of code there. Snippets are uploaded, so nothing outside the repository is ever
// read for one.

import { realpath } from 'node:fs/promises'
import { isAbsolute, relative, resolve, sep } from 'node:path'
import { isSecret, readInside } from '../../../git'
import type { Found } from '../../common/records'
import type { NewFinding } from '../records'
import { publicExcerpt } from './finding'
import { LONGEST_SNIPPET } from './words'

/** In characters. Longer files are generated, and have no lines worth showing. */
const LONGEST_FILE = 2_000_000
/** Systems limit how many files a program may have open. */
const FILES_AT_ONCE = 50

/**
 * Answers a function that turns the path of a tool's report into the path in the repository: "src/pay.ts". Tools resolve symbolic links,
 * so the root's real path counts as well as its name. `containerRoot` is where a tool in a container sees the repository.
 */
export async function pathMapperFor(
  root: string,
  containerRoot?: string,
): Promise<(path: string | null | undefined) => string | null> {
  const realRoot = await realpath(root).catch(() => root)
  return reported => {
    let path = reported?.replace(/^file:\/\//, '')
    if (!path) return null
    if (containerRoot && path.startsWith(`${containerRoot}/`)) path = path.slice(containerRoot.length + 1)
    if (isAbsolute(path)) {
      const fromRoot = relative(root, path)
      const fromRealRoot = relative(realRoot, path)
      path = !isInside(fromRoot) && isInside(fromRealRoot) ? fromRealRoot : fromRoot
    }
    return path.split(sep).join('/').replace(/^\.\//, '') || null
  }
}

/**
 * Answers a function that removes the checkout's own place from a text. Where it lies is nobody else's business, and on another computer
 * the text would differ, so that the same finding wouldn't be recognised.
 */
export async function rootRemoverFor(root: string): Promise<(text: string) => string> {
  const realRoot = await realpath(root).catch(() => root)
  return text => text.replaceAll(root + sep, '').replaceAll(realRoot + sep, '')
}

/** Whether a relative path stays below the folder that it starts from. */
const isInside = (path: string) => path !== '' && !path.startsWith('..') && !isAbsolute(path)

/**
 * Completes findings so that they can be uploaded. Those that name a line and have no snippet get that line of code. Nothing out of files
 * with passwords is shown.
 */
export async function withSnippets(root: string, findings: readonly Found[]): Promise<NewFinding[]> {
  const withoutSecrets = findings.map(finding =>
    finding.file && isSecret(finding.file) ? { ...finding, snippet: null } : finding,
  )
  const filesToRead = withoutSecrets.flatMap(({ snippet, file, line }) =>
    snippet === undefined && file && line ? [file] : [],
  )
  const linesByFile = await readFiles(root, filesToRead)
  const withoutRoot = await rootRemoverFor(root)
  return withoutSecrets.map(finding => {
    const { title, snippet, fixHint, file, line } = finding
    const codeLine = file && line ? linesByFile.get(file)?.[line - 1] : null
    return {
      ...finding,
      title: withoutRoot(title),
      snippet:
        snippet === undefined
          ? publicExcerpt(codeLine?.trimEnd(), LONGEST_SNIPPET)
          : snippet && withoutRoot(snippet),
      fixHint: fixHint && withoutRoot(fixHint),
    }
  })
}

/** The lines of each file; null for those that can't be read. */
async function readFiles(root: string, files: readonly string[]): Promise<Map<string, string[] | null>> {
  const linesByFile = new Map<string, string[] | null>()
  const waiting = [...new Set(files)]
  while (waiting.length) {
    const batch = waiting.splice(-FILES_AT_ONCE)
    const contents = await Promise.all(batch.map(path => readLines(root, path)))
    for (const [index, path] of batch.entries()) linesByFile.set(path, contents[index]!)
  }
  return linesByFile
}

async function readLines(root: string, file: string): Promise<string[] | null> {
  if (!isInside(relative(root, resolve(root, file)))) return null
  const text = await readInside(root, file).catch(() => null)
  return text === null || text.length >= LONGEST_FILE ? null : text.split('\n')
}
