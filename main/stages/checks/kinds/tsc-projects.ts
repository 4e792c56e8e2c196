// Runs the compiler on each of the product's TypeScript projects. Those that use others see only what it has built of them: where
// that is missing, or older than the code, it has to be built first.

import { posix } from 'node:path'
import { readInside } from '../../../git'
import type { CheckContext } from '../definition'
import { pathMapperFor } from '../findings/source'
import { commandLine, localBin } from '../repository/commands'
import { isConfigFile } from '../repository/sources'
import { endedByItself, outputOf } from './script'

export interface CompilerRun {
  command: string
  output: string
  /** By its exit code, or because it was ended. */
  hasFailed: boolean
  hasEnded: boolean
  /** How many files it has read. Only the compiler itself is asked; null: it hasn't said. */
  fileCount?: number | null
  /** Those of the product among them, in the checkout. */
  seenFiles: readonly string[]
}

const BUILD = ['--build', '--force']

export async function checkProjects(
  context: CheckContext,
  tsc: string,
  projects: readonly string[],
): Promise<CompilerRun[]> {
  if (projects.length) await writeRouteTypes(context)
  const runs: CompilerRun[] = []
  for (const project of projects) {
    if (context.signal.aborted) break
    const settings = (await readInside(context.repo.root, project).catch(() => null)) ?? ''
    const checks = NO_CHECK.test(settings) ? ['--noCheck', 'false'] : []
    const run = (await usesOldParts(context, tsc, project, settings))
      ? await check(context, tsc, [...BUILD, project, ...checks])
      : await check(context, tsc, ['--noEmit', '-p', project, ...checks])
    const isLacking = run.output.includes(NOT_BUILT) && !context.signal.aborted
    runs.push(isLacking ? await check(context, tsc, [...BUILD, project, ...checks]) : run)
  }
  return runs
}

/** What its projects speak of, where something else than the compiler itself has checked them. */
export async function filesOfProjects(context: CheckContext, tsc: string): Promise<string[]> {
  const { repo, exec, timeoutMs } = context
  const lists: string[] = []
  for (const project of repo.tsconfigs) {
    const { stdout } = await exec(tsc, ['--listFilesOnly', '-p', project], { echo: false, timeoutMs })
    lists.push(...(await productFiles(context, stdout)))
  }
  return lists
}

/** "/home/ana/shop/src/pay.ts", and on Windows "C:/shop/src/pay.ts" */
const LISTED = /^(?:\/|[A-Za-z]:\/)(?!.*\(\d+,\d+\): ).+\.\w+$/

async function productFiles({ repo }: CheckContext, output: string): Promise<string[]> {
  const pathIn = await pathMapperFor(repo.root)
  return output.split('\n').flatMap(line => {
    const path = LISTED.test(line.trim()) && pathIn(line.trim())
    const isProducts =
      path && !isConfigFile(path) && !/^\.\.\/|(?:^|\/)node_modules\/|\.d\.[cm]?ts$/.test(path)
    return isProducts ? posix.join(repo.dir, path) : []
  })
}

const GENERATE_MS = 60_000

/** Next.js writes the types of a product's routes. A fresh checkout has none yet, and another one those of routes that are gone. */
async function writeRouteTypes({ exec, repo }: CheckContext): Promise<void> {
  const next = await localBin(repo, 'next')
  if (next) await exec(next, ['typegen'], { echo: false, timeoutMs: GENERATE_MS })
}

const NOT_BUILT = 'error TS6305: '
/** "Check time:   0.100s" */
const STATISTICS = /^[A-Z][\w ]+: +[\d.]+[Ks]?$/

async function check(context: CheckContext, tsc: string, what: readonly string[]): Promise<CompilerRun> {
  const { exec, log, timeoutMs } = context
  const args = [...what, '--pretty', 'false', '--diagnostics', '--listFiles']
  const command = commandLine(tsc, args)
  log(`$ ${command}`, 'cmd')
  // The compiler lists thousands of files behind what it has to say.
  const result = await exec(tsc, args, { echo: false, timeoutMs })
  const printed = outputOf(result)
  const lines = printed.split('\n').filter(line => !LISTED.test(line.trim()) && !STATISTICS.test(line))
  for (const line of lines) {
    if (line.trim()) log(line, /\berror TS\d/.test(line) ? 'error' : 'info')
  }
  const files = [...printed.matchAll(/^Files: +(\d+)$/gm)].map(([, count]) => Number(count))
  return {
    command,
    output: lines.join('\n'),
    seenFiles: await productFiles(context, printed),
    fileCount: files.length ? Math.max(...files) : null,
    hasFailed: result.code !== 0,
    hasEnded: endedByItself(result),
  }
}

/** The compiler would read the files, and find nothing in them. */
const NO_CHECK = /"noCheck"\s*:\s*true/
const REFERENCES = /"references"\s*:\s*\[[^\]]*\{/

async function usesOldParts(
  { exec, timeoutMs }: CheckContext,
  tsc: string,
  project: string,
  settings: string,
): Promise<boolean> {
  if (!REFERENCES.test(settings)) return false
  const args = ['--build', project, '--dry', '--verbose', '--pretty', 'false']
  const { stdout } = await exec(tsc, args, { echo: false, timeoutMs })
  const old = stdout.match(/Project '.*' is out of date because .*/g) ?? []
  return old.some(part => !part.startsWith(`Project '${project}'`) && !part.endsWith('does not exist'))
}
