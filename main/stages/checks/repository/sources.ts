// Tells which files of a repository are the product's own code. A tool that has only looked at configuration hasn't looked at the product.

import { posix } from 'node:path'
import type { CheckContext } from '../definition'
import { isInFolder } from './install'
import type { RepoFacts } from './records'

/** "vite.config.ts", ".prettierrc.cjs", "package.json" */
const CONFIG_FILE = /(?:^|\/)(?:\.[^/]+|[^/]+\.(?:config|conf|workspace)\.[cm]?[jt]s|[^/]+\.jsonc?)$/

export const isConfigFile = (path: string): boolean => CONFIG_FILE.test(path)

/** Components of Vue, Svelte and Astro count, since their scripts may be in TypeScript. */
export const isTypeScript = (path: string): boolean => /\.(?:[cm]?tsx?|vue|svelte|astro)$/.test(path)

const TEST_FILE = /\.(?:spec|test)\.[cm]?tsx?$/

/** The folder of the nearest package above a file: each of `packages` stands behind those above it. "" is the repository itself. */
export const packageOf = (path: string, packages: readonly RepoFacts[]): string =>
  packages.findLast(each => isInFolder(path, each))?.dir ?? ''

/** Documents of the stages, licences, and texts. */
const DOCUMENT = /^\.vask\/|(?:^|\/)licen[cs]e[^/]*$|\.(?:md|mdx|txt|rst|adoc)$/i

/** The files in the context's package, as `git ls-files` lists them with these arguments. Null: git has failed. */
export async function listFiles(
  { exec, shellEnv }: Pick<CheckContext, 'exec' | 'shellEnv'>,
  ...args: readonly string[]
): Promise<string[] | null> {
  const list = ['-c', 'core.fsmonitor=false', 'ls-files', '-z', '--exclude-standard', ...args]
  const { code, stdout } = await exec('git', list, { echo: false, env: shellEnv })
  return code === 0 ? stdout.split('\0').filter(Boolean) : null
}

/** Arguments for all files that are committed or could be: those that git ignores are left out. */
export const TRACKED_AND_NEW = ['--cached', '--others']

/** Whether the product has anything but documents and configuration. */
export async function hasCode(context: Pick<CheckContext, 'exec' | 'shellEnv'>): Promise<boolean> {
  const files = await listFiles(context, ...TRACKED_AND_NEW)
  return !files || files.some(path => !DOCUMENT.test(path) && !isConfigFile(path))
}

/**
 * Answers a function that tells whether a file is no part of the product: git ignores it, as builds and installed packages, or a check has
 * written it.
 */
export async function matchGenerated(context: CheckContext): Promise<(path: string) => boolean> {
  const { repo, writtenByChecks } = context
  const written = (await writtenByChecks()).map(path => posix.relative(repo.dir, path))
  const ignored = (await listFiles(context, '--others', '--ignored', '--directory')) ?? []
  const generated = [...ignored, ...written].filter(Boolean).map(path => path.replace(/\/$/, ''))
  return path => generated.some(each => path === each || path.startsWith(`${each}/`))
}

/** The package's TypeScript files, without declarations, configuration and tests. Tests may be in another language than the product. */
export async function typeScriptFiles(context: CheckContext): Promise<string[]> {
  const files = await listFiles(context, '*.ts', '*.tsx', '*.mts', '*.cts')
  return (files ?? []).filter(
    path => !/\.d\.[cm]?ts$/.test(path) && !TEST_FILE.test(path) && !isConfigFile(path),
  )
}
