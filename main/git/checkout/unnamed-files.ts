// Looks at files that have changed while a command of an agent ran, and that the agent's own reports don't name. The command may
// have written them, as "npm install" does, or the user, who goes on working in the same folder.

import { closeSync, lstatSync, openSync, readdirSync, readSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { hasPrivateKey } from '../../../common/private-keys'

/**
 * Who may have written a file that has changed while an agent worked:
 * - "agent": the agent, or a program that it has started.
 * - "unnamed": probably such a program. The product may need the file, so it is committed, and the approval names it.
 * - "unsure": perhaps the user. It may be private, and nothing is built of it: it stays out of commits until they have said.
 * - "user": the user, for certain.
 */
export type Suspect = 'agent' | 'unnamed' | 'unsure' | 'user'

/** Called when the work is over. Gives a function that tells the same of each file that has changed. */
export type Suspects = () => (path: string) => Suspect

/** Lists of packages: package managers write them. */
const PACKAGES =
  /(?:^|\/)(?:package\.json|npm-shrinkwrap\.json|composer\.json|Cargo\.toml|pyproject\.toml|Pipfile|Gemfile|pubspec\.yaml|go\.(?:mod|sum)|Package\.resolved|[\w.-]*[.-]lock(?:\.json|\.ya?ml|b|file)?)$/

/** What a product is built of. Everything else may be somebody's papers, tables and keys. */
const CODE =
  /(?:^|\/)(?:(?:Docker|Make|Proc|Rake|Pod|Vagrant|Jenkins)file|CMakeLists\.txt|requirements[\w-]*\.txt|robots\.txt|\.[\w-]+(?:rc|ignore|config|attributes|version))$|\.(?:[cm]?[jt]sx?|json[c5]?|ya?ml|toml|xml|html?|css|s[ac]ss|less|svg|vue|svelte|astro|sql|prisma|graphql|gql|proto|py|pyi|ipynb|rb|erb|rake|php|twig|java|kts?|groovy|gradle|properties|scala|clj|swift|dart|go|rs|zig|c|cc|cpp|cxx|h|hh|hpp|m|mm|cs|csproj|sln|fs|fsproj|vb|razor|exs?|eex|heex|erl|hs|elm|lua|jl|r|sh|bash|zsh|ps1|bat|cmd|tf|hcl|ini|cfg|conf|snap|po|pot|webmanifest)$/i

/** A program writes many files at once, and people save one after another. */
const AT_ONCE_MS = 250
const FEWEST_AT_ONCE = 3

/** Keys are small, and begin with their mark. In a JSON file, some lines stand before it. */
const LOOKED_AT_BYTES = 16 * 1024

/** Gives a function that looks at one file of the checkout after the other. To be made anew when files may have changed. */
export function lookerAtUnnamed(checkout: string): (path: string) => Suspect {
  const timesByFolder = new Map<string, Map<string, number>>()

  /** When the files of a folder were written, by their names. */
  function timesIn(folder: string): Map<string, number> {
    const known = timesByFolder.get(folder)
    if (known) return known
    const files = readdirSync(folder, { withFileTypes: true }).filter(entry => entry.isFile())
    const times = new Map(
      files.map(({ name }) => [
        name,
        lstatSync(join(folder, name), { throwIfNoEntry: false })?.mtimeMs ?? Number.NaN,
      ]),
    )
    timesByFolder.set(folder, times)
    return times
  }

  /** Whether other files in its folder were written at the same time. Editors keep copies beside a file, which don't count. */
  function isOneOfMany(file: string, writtenAt: number): boolean {
    const others = [...timesIn(dirname(file))].filter(
      ([name, time]) => Math.abs(time - writtenAt) <= AT_ONCE_MS && !name.includes(basename(file)),
    )
    return others.length + 1 >= FEWEST_AT_ONCE
  }

  return path => {
    // The stages' own documents are looked after elsewhere.
    if (path.startsWith('.vask/')) return 'agent'
    const file = join(checkout, path)
    const stats = lstatSync(file, { throwIfNoEntry: false })
    if (!stats) return 'agent'
    if (stats.isFile() && hasPrivateKey(beginningOf(file))) return 'unsure'
    if (PACKAGES.test(path) || isOneOfMany(file, stats.mtimeMs)) return 'agent'
    return CODE.test(path) ? 'unnamed' : 'unsure'
  }
}

function beginningOf(file: string): string {
  try {
    const handle = openSync(file, 'r')
    try {
      const bytes = Buffer.alloc(LOOKED_AT_BYTES)
      return bytes.toString('latin1', 0, readSync(handle, bytes))
    } finally {
      closeSync(handle)
    }
  } catch {
    return ''
  }
}
