// Which files of a repository are the product's own code. A tool that has only looked at configuration has looked at nothing.

import { posix } from 'node:path'
import type { CheckContext } from '../definition'
import { isBelow } from './install'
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
  packages.findLast(each => isBelow(path, each))?.dir ?? ''

const DOCUMENT = /^\.vask\/|(?:^|\/)licen[cs]e[^/]*$|\.(?:md|mdx|txt|rst|adoc)$/i

/** Whether there is anything but documents and configuration. */
export async function hasCode({ exec, shellEnv }: Pick<CheckContext, 'exec' | 'shellEnv'>): Promise<boolean> {
  const list = ['ls-files', '-z', '--cached', '--others', '--exclude-standard']
  const options = { echo: false, env: shellEnv }
  const { code, stdout } = await exec('git', ['-c', 'core.fsmonitor=false', ...list], options)
  return code !== 0 || stdout.split('\0').some(path => path && !DOCUMENT.test(path) && !isConfigFile(path))
}

/** Whether a file was made here, and is no part of the product: a build, packages, reports. */
export async function madeHere({
  exec,
  shellEnv,
  repo,
  written,
}: CheckContext): Promise<(path: string) => boolean> {
  const list = ['ls-files', '-z', '--others', '--ignored', '--exclude-standard', '--directory']
  const options = { echo: false, env: shellEnv, cwd: repo.root }
  const others = (await written()).map(path => posix.relative(repo.dir, path))
  const { stdout } = await exec('git', ['-c', 'core.fsmonitor=false', ...list], options)
  const made = [...stdout.split('\0'), ...others].filter(Boolean).map(each => each.replace(/\/$/, ''))
  return path => made.some(each => path === each || path.startsWith(`${each}/`))
}

/** Without those that only declare, configure or test. */
export async function typeScriptFiles({ exec, shellEnv }: CheckContext): Promise<string[]> {
  const args = ['-c', 'core.fsmonitor=false', 'ls-files', '-z', '*.ts', '*.tsx', '*.mts', '*.cts']
  const { stdout } = await exec('git', args, { echo: false, env: shellEnv })
  return stdout
    .split('\0')
    .filter(path => path && !/\.d\.[cm]?ts$/.test(path) && !TEST_FILE.test(path) && !isConfigFile(path))
}
