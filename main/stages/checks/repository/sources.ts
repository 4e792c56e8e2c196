// Which files of a repository are the product's own code. A tool that has only looked at configuration has looked at nothing.

import { posix } from 'node:path'
import type { CheckContext } from '../definition'
import { isInFolder } from './install'
import type { RepoFacts } from './records'

/** "vite.config.ts", ".prettierrc.cjs", "package.json" */
const CONFIG_FILE = /(?:^|\/)(?:\.[^/]+|[^/]+\.(?:config|conf|workspace)\.[cm]?[jt]s|[^/]+\.jsonc?)$/

export const isConfigFile = (path: string): boolean => CONFIG_FILE.test(path)

/** Components of Vue and Svelte count: their scripts may be in it. */
export const isTypeScript = (path: string): boolean => /\.(?:[cm]?tsx?|vue|svelte|astro)$/.test(path)

/** Tests of a product may be in another language than the product. */
const TEST_FILE = /\.(?:spec|test)\.[cm]?tsx?$/

/** The folder of the nearest package above a file. */
export const packageOf = (path: string, packages: readonly RepoFacts[]): string =>
  packages.findLast(each => isInFolder(path, each))?.dir ?? ''

const DOCUMENT = /^\.vask\/|(?:^|\/)licen[cs]e[^/]*$|\.(?:md|mdx|txt|rst|adoc)$/i

/** In the package's folder. Null: git doesn't say. */
export async function listFiles(
  { exec, shellEnv }: Pick<CheckContext, 'exec' | 'shellEnv'>,
  ...args: readonly string[]
): Promise<string[] | null> {
  const list = ['-c', 'core.fsmonitor=false', 'ls-files', '-z', '--exclude-standard', ...args]
  const { code, stdout } = await exec('git', list, { echo: false, env: shellEnv })
  return code === 0 ? stdout.split('\0').filter(Boolean) : null
}

/** All that git knows or would take for the product's. */
export const TRACKED_AND_NEW = ['--cached', '--others']

/** Whether there is anything but documents and configuration. */
export async function hasCode(context: Pick<CheckContext, 'exec' | 'shellEnv'>): Promise<boolean> {
  const files = await listFiles(context, ...TRACKED_AND_NEW)
  return !files || files.some(path => !DOCUMENT.test(path) && !isConfigFile(path))
}

/** Whether a file was made here, and is no part of the product: a build, packages, reports. */
export async function matchGenerated(context: CheckContext): Promise<(path: string) => boolean> {
  const { repo, writtenByChecks: written } = context
  const others = (await written()).map(path => posix.relative(repo.dir, path))
  const ignored = await listFiles(context, '--others', '--ignored', '--directory')
  const made = [...(ignored ?? []), ...others].filter(Boolean).map(each => each.replace(/\/$/, ''))
  return path => made.some(each => path === each || path.startsWith(`${each}/`))
}

/** Without those that only declare, configure or test. */
export async function typeScriptFiles(context: CheckContext): Promise<string[]> {
  const files = await listFiles(context, '*.ts', '*.tsx', '*.mts', '*.cts')
  return (files ?? []).filter(
    path => !/\.d\.[cm]?ts$/.test(path) && !TEST_FILE.test(path) && !isConfigFile(path),
  )
}
