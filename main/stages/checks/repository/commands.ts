// The project's own tools: where they are, what they are run with, and how their commands look to people.

import { existsSync } from 'node:fs'
import { readFile, realpath } from 'node:fs/promises'
import { join } from 'node:path'
import { type Env, OS } from '../../../core/platform'
import { executableNames, isExecutable, joinPath, pathDirs, withPath } from '../../../core/process'
import type { CheckContext } from '../definition'
import type { RepoFacts } from './records'

const VERSION_MS = 30_000

type Place = Pick<RepoFacts, 'root'> & Partial<Pick<RepoFacts, 'dir'>>

/** The package's own folder first. What a workspace shares stands with the package above. */
export const packageFolders = ({ root, dir = '' }: Place): string[] =>
  ['', ...dir.split('/').filter(Boolean)].map((_, up) => join(root, '../'.repeat(up), 'node_modules'))

const binFolders = (place: Place) => packageFolders(place).map(folder => join(folder, '.bin'))

export const repoEnv = (place: Place, env: Env): Env => ({
  ...withPath(env, joinPath([...binFolders(place), ...pathDirs(env, OS.family)], OS.family), OS.family),
  CI: '1',
  FORCE_COLOR: '0',
  NO_COLOR: '1',
  // Later Yarns would put the packages, and the tools that the checks run, into archives. Those that are there are the user's.
  ...(!existsSync(join(place.root, '.pnp.cjs')) && { YARN_NODE_LINKER: 'node-modules' }),
})

/** The project's own copy of a tool, and no other. */
export async function localBin(place: Place, tool: string): Promise<string | null> {
  const names = executableNames(tool, OS.family, {})
  for (const path of binFolders(place).flatMap(folder => names.map(name => join(folder, name)))) {
    if (await isExecutable(path)) return path
  }
  return null
}

export const scriptCommand = ({ node }: Pick<RepoFacts, 'node'>, script: string): [string, string[]] => [
  node?.pm ?? 'npm',
  ['run', script],
]

/** "eslint . --format json" */
export const commandLine = (file: string, args: readonly string[]): string =>
  [file.split(/[/\\]/).at(-1)!, ...args.map(arg => (/[\s"']/.test(arg) ? JSON.stringify(arg) : arg))].join(
    ' ',
  )

/** A package on disk says so at once; a program may take a second to start. */
async function packageVersion(file: string): Promise<string | undefined> {
  const place = await realpath(file).catch(() => file)
  const folder = /^.*[\\/]node_modules[\\/](?:@[^\\/]+[\\/])?[^\\/.][^\\/]*(?=[\\/])/.exec(place)?.[0]
  const read = folder ? await readFile(join(folder, 'package.json'), 'utf8').catch(() => '') : ''
  return /"version"\s*:\s*"(\d+\.\d+(?:\.\d+)?)/.exec(read)?.[1]
}

/** "10.17.0" */
export async function versionOf({ exec }: Pick<CheckContext, 'exec'>, file: string): Promise<string | null> {
  const known = await packageVersion(file)
  if (known) return known
  const { stdout, stderr } = await exec(file, ['--version'], { echo: false, timeoutMs: VERSION_MS })
  return /\d+\.\d+(?:\.\d+)?/.exec(`${stdout}\n${stderr}`)?.[0] ?? null
}
