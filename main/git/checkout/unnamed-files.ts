// Looks at files that have changed while a command of an agent ran, and that the agent's own reports don't name. The command may
// have written them, as "npm install" does, or the user, who goes on working in the same folder.

import { closeSync, lstatSync, openSync, readSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { hasPrivateKey } from '../../../common/private-keys'
import { LOCK_FILE } from '../commands/lock-files'

/**
 * Who may have written a file that has changed while an agent worked:
 * - "agent": the agent, or a program that it has started.
 * - "unnamed": probably such a program. The product may need the file, so it is committed, and the approval names it.
 * - "unsure": perhaps the user. It may be private, and nothing is built of it: it stays out of commits until they have said.
 * - "user": the user, for certain.
 */
export type Suspect = 'agent' | 'unnamed' | 'unsure' | 'user'

/** Called when the work is over, with all files that have changed. Gives a function that tells it of each of them. */
export type Suspects = (changed: readonly string[]) => (path: string) => Suspect

/** Lists of packages, which package managers add to. */
const PACKAGES =
  /(?:^|\/)(?:package\.json|composer\.json|Cargo\.toml|pyproject\.toml|Pipfile|Gemfile|pubspec\.yaml|go\.mod|Package\.resolved)$/

/** What a product is built of. Everything else may be somebody's papers, tables and keys. */
const CODE =
  /(?:^|\/)(?:(?:Docker|Make|Proc|Rake|Pod|Vagrant|Jenkins)file|CMakeLists\.txt|requirements[\w-]*\.txt|robots\.txt|\.[\w-]+(?:rc|ignore|config|attributes|version))$|\.(?:[cm]?[jt]sx?|json[c5]?|ya?ml|toml|xml|html?|css|s[ac]ss|less|svg|vue|svelte|astro|sql|prisma|graphql|gql|proto|py|pyi|ipynb|rb|erb|rake|php|twig|java|kts?|groovy|gradle|properties|scala|clj|swift|dart|go|rs|zig|c|cc|cpp|cxx|h|hh|hpp|m|mm|cs|csproj|sln|fs|fsproj|vb|razor|exs?|eex|heex|erl|hs|elm|lua|jl|r|sh|bash|zsh|ps1|bat|cmd|tf|hcl|ini|cfg|conf|snap|po|pot|webmanifest)$/i

/** What people see and hear of a product. Its code names such a file where that is shown. */
const MEDIA =
  /\.(?:png|jpe?g|gif|webp|avif|ico|icns|bmp|woff2?|ttf|otf|eot|mp[34]|m4a|ogg|wav|webm|mov|glb|pdf)$/i

/** A program writes many files at once, and people save one after another. In milliseconds. */
const AT_ONCE_MS = 250
const FEWEST_AT_ONCE = 3

/** Keys are small, and begin with their mark. In a JSON file, some lines stand before it. */
const KEY_BYTES = 16 * 1024
/** Written by hand or by an agent, code is shorter. */
const CODE_BYTES = 256 * 1024

/** Gives a function that looks at one file after the other. `changed` are all that have changed in the checkout meanwhile. */
export function lookerAtUnnamed(checkout: string, changed: readonly string[]): (path: string) => Suspect {
  const statsOf = (path: string) => lstatSync(join(checkout, path), { throwIfNoEntry: false })
  const files = changed.map(path => ({ path, time: statsOf(path)?.mtimeMs ?? Number.NaN }))
  const atOnce = writtenAtOnce(files)
  const atOnceInFolder = new Set<string>()
  const folders = new Map<string, WrittenFile[]>()
  for (const file of files) {
    const folder = dirname(file.path)
    folders.set(folder, [...(folders.get(folder) ?? []), file])
  }
  for (const filesInFolder of folders.values()) {
    for (const path of writtenAtOnce(filesInFolder)) atOnceInFolder.add(path)
  }

  let changedCode: string | null = null
  const isNamedInCode = (path: string) => {
    changedCode ??= changed
      .filter(other => CODE.test(other) && !LOCK_FILE.test(other))
      .map(other => beginningOf(join(checkout, other), CODE_BYTES))
      .join('\n')
    return isNamedIn(changedCode, path)
  }

  return path => {
    // The stages' own documents are looked after elsewhere.
    if (path.startsWith('.vask/')) return 'agent'
    const stats = statsOf(path)
    if (!stats) return 'agent'
    if (stats.isFile() && hasPrivateKey(beginningOf(join(checkout, path), KEY_BYTES))) return 'unsure'
    if (LOCK_FILE.test(path) || PACKAGES.test(path) || atOnceInFolder.has(path)) return 'agent'
    if (MEDIA.test(path) && isNamedInCode(path)) return 'unnamed'
    if (!CODE.test(path)) return 'unsure'
    return atOnce.has(path) ? 'agent' : 'unnamed'
  }
}

interface WrittenFile {
  path: string
  /** In milliseconds. NaN: the file was deleted. */
  time: number
}

/** The files that were written together with others. */
function writtenAtOnce(files: readonly WrittenFile[]): Set<string> {
  const inTurn = files.filter(({ time }) => time >= 0).toSorted((one, other) => one.time - other.time)
  const atOnce = new Set<string>()
  for (let first = 0; first + FEWEST_AT_ONCE <= inTurn.length; first++) {
    const together = inTurn.slice(first, first + FEWEST_AT_ONCE)
    if (together.at(-1)!.time - together[0]!.time > AT_ONCE_MS) continue
    for (const { path } of together) atOnce.add(path)
  }
  return atOnce
}

/** Whether a text, as a command, has the file's name as a word of its own: "notes.md" isn't in "old-notes.md". */
export function isNamedIn(text: string, path: string): boolean {
  const name = basename(path)
  const isPartOfName = (character: string | undefined) => /[\w-]/.test(character ?? '')
  for (let at = text.indexOf(name); at >= 0; at = text.indexOf(name, at + 1)) {
    if (!isPartOfName(text[at - 1]) && !isPartOfName(text[at + name.length])) return true
  }
  return false
}

function beginningOf(file: string, length: number): string {
  try {
    const handle = openSync(file, 'r')
    try {
      const bytes = Buffer.alloc(length)
      return bytes.toString('latin1', 0, readSync(handle, bytes))
    } finally {
      closeSync(handle)
    }
  } catch {
    return ''
  }
}
