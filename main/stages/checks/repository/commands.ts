// Finds the tools that a product has installed itself, and prepares how they are run.

import { existsSync } from 'node:fs'
import { readFile, realpath } from 'node:fs/promises'
import { join } from 'node:path'
import { type Env, OS } from '../../../core/platform'
import { executableNames, isExecutable, joinPath, pathDirs, withPath } from '../../../core/process'
import type { CheckContext } from '../definition'
import type { RepoFacts } from './records'

const VERSION_MS = 30_000

type Place = Pick<RepoFacts, 'root'> & Partial<Pick<RepoFacts, 'dir'>>

/**
 * Where a package's dependencies may be installed: in its own folder, and in each one above it up to the checkout's root, since the packages
 * of a workspace share theirs.
 */
export const packageFolders = ({ root, dir = '' }: Place): string[] =>
  ['', ...dir.split('/').filter(Boolean)].map((_, levelsUp) =>
    join(root, '../'.repeat(levelsUp), 'node_modules'),
  )

const binFolders = (place: Place) => packageFolders(place).map(folder => join(folder, '.bin'))

/** The environment for the product's own tools: they come first on the search path, and print no colours. */
export const repoEnv = (place: Place, env: Env): Env => ({
  ...withPath(env, joinPath([...binFolders(place), ...pathDirs(env, OS.family)], OS.family), OS.family),
  CI: '1',
  FORCE_COLOR: '0',
  NO_COLOR: '1',
  // Since version 2, Yarn would put packages into archives, where the checks don't find the tools. Where the user has installed them so
  // already, that stays.
  ...(!existsSync(join(place.root, '.pnp.cjs')) && { YARN_NODE_LINKER: 'node-modules' }),
})

/** The full path of a tool that the product has installed itself. Null: it hasn't, even if this computer has the tool. */
export async function localBin(place: Place, tool: string): Promise<string | null> {
  const names = executableNames(tool, OS.family, {})
  const candidates = binFolders(place).flatMap(folder => names.map(name => join(folder, name)))
  for (const path of candidates) {
    if (await isExecutable(path)) return path
  }
  return null
}

/** ["npm", ["run", "lint"]] */
export const scriptCommand = ({ node }: Pick<RepoFacts, 'node'>, script: string): [string, string[]] => [
  node?.pm ?? 'npm',
  ['run', script],
]

/** A command for people, without the program's folder: "eslint . --format json" */
export function commandLine(file: string, args: readonly string[]): string {
  const program = file.split(/[/\\]/).at(-1)!
  const quoted = args.map(arg => (/[\s"']/.test(arg) ? JSON.stringify(arg) : arg))
  return [program, ...quoted].join(' ')
}

/** The version of the npm package that a program belongs to. Reading it is faster than starting the program. */
async function packageVersion(file: string): Promise<string | undefined> {
  const path = await realpath(file).catch(() => file)
  const folder = /^.*[\\/]node_modules[\\/](?:@[^\\/]+[\\/])?[^\\/.][^\\/]*(?=[\\/])/.exec(path)?.[0]
  const text = folder ? await readFile(join(folder, 'package.json'), 'utf8').catch(() => '') : ''
  return /"version"\s*:\s*"(\d+\.\d+(?:\.\d+)?)/.exec(text)?.[1]
}

/** The version of a program: "10.17.0". Null: it doesn't say. */
export async function versionOf({ exec }: Pick<CheckContext, 'exec'>, file: string): Promise<string | null> {
  const version = await packageVersion(file)
  if (version) return version
  const { stdout, stderr } = await exec(file, ['--version'], { echo: false, timeoutMs: VERSION_MS })
  return /\d+\.\d+(?:\.\d+)?/.exec(`${stdout}\n${stderr}`)?.[0] ?? null
}
