// Runs the compiler on each of the product's TypeScript projects. A project that refers to others only sees what was built of them. Where
// that is missing or older than the code, the others are built first.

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
  /** Whether it ended with an error, or was ended. */
  hasFailed: boolean
  /** Whether it came to its end by itself. */
  hasEnded: boolean
  /** How many files the compiler has read. Null: it hasn't said. Missing: a script has run it, and nobody has asked. */
  fileCount?: number | null
  /** Paths in the checkout of the product's own files that it has read. */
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
    const checksAnyway = NO_CHECK.test(settings) ? ['--noCheck', 'false'] : []
    const buildArgs = [...BUILD, project, ...checksAnyway]
    const run = (await usesOutdatedBuilds(context, tsc, project, settings))
      ? await compile(context, tsc, buildArgs)
      : await compile(context, tsc, ['--noEmit', '-p', project, ...checksAnyway])
    const lacksBuilds = run.output.includes(NOT_BUILT) && !context.signal.aborted
    runs.push(lacksBuilds ? await compile(context, tsc, buildArgs) : run)
  }
  return runs
}

/** The product's own files that belong to its projects, for when a script has checked those, and nothing says which files it has read. */
export async function filesOfProjects(context: CheckContext, tsc: string): Promise<string[]> {
  const { repo, exec, timeoutMs } = context
  const files: string[] = []
  for (const project of repo.tsconfigs) {
    const { stdout } = await exec(tsc, ['--listFilesOnly', '-p', project], { echo: false, timeoutMs })
    files.push(...(await productFiles(context, stdout)))
  }
  return files
}

/** A line that names a file which the compiler has read: "/home/ana/shop/src/pay.ts", and on Windows "C:/shop/src/pay.ts" */
const LISTED_FILE = /^(?:\/|[A-Za-z]:\/)(?!.*\(\d+,\d+\): ).+\.\w+$/

/** Files that aren't the product's own code: outside of the repository, installed, or with types alone. */
const NOT_PRODUCT = /^\.\.\/|(?:^|\/)node_modules\/|\.d\.[cm]?ts$/

async function productFiles({ repo }: CheckContext, output: string): Promise<string[]> {
  const pathIn = await pathMapperFor(repo.root)
  return output.split('\n').flatMap(line => {
    const path = LISTED_FILE.test(line.trim()) ? pathIn(line.trim()) : null
    if (!path || isConfigFile(path) || NOT_PRODUCT.test(path)) return []
    return posix.join(repo.dir, path)
  })
}

const GENERATE_MS = 60_000

/** Next.js generates types for a product's routes. In a fresh checkout they are missing, and in others they may be outdated. */
async function writeRouteTypes({ exec, repo }: CheckContext): Promise<void> {
  const next = await localBin(repo, 'next')
  if (next) await exec(next, ['typegen'], { echo: false, timeoutMs: GENERATE_MS })
}

/** The compiler's error when the build of another project is missing. */
const NOT_BUILT = 'error TS6305: '
/** "Check time:   0.100s" */
const STATISTICS = /^[A-Z][\w ]+: +[\d.]+[Ks]?$/

async function compile(
  context: CheckContext,
  tsc: string,
  projectArgs: readonly string[],
): Promise<CompilerRun> {
  const { exec, log, timeoutMs } = context
  const args = [...projectArgs, '--pretty', 'false', '--diagnostics', '--listFiles']
  const command = commandLine(tsc, args)
  log(`$ ${command}`, 'cmd')
  // Its output isn't shown as it comes, since it ends with a list of thousands of files.
  const result = await exec(tsc, args, { echo: false, timeoutMs })
  const printed = outputOf(result)
  const lines = printed.split('\n').filter(line => !LISTED_FILE.test(line.trim()) && !STATISTICS.test(line))
  for (const line of lines) {
    if (line.trim()) log(line, /\berror TS\d/.test(line) ? 'error' : 'info')
  }
  // A build prints a number for each of its projects.
  const fileCounts = [...printed.matchAll(/^Files: +(\d+)$/gm)].map(([, count]) => Number(count))
  return {
    command,
    output: lines.join('\n'),
    seenFiles: await productFiles(context, printed),
    fileCount: fileCounts.length ? Math.max(...fileCounts) : null,
    hasFailed: result.code !== 0,
    hasEnded: endedByItself(result),
  }
}

/** With this setting, the compiler would read the files without checking their types. */
const NO_CHECK = /"noCheck"\s*:\s*true/
const REFERENCES = /"references"\s*:\s*\[[^\]]*\{/

/**
 * Whether the project refers to others whose builds are older than their code. Missing builds don't count here: the compiler fails without
 * them, and says so (`NOT_BUILT`).
 */
async function usesOutdatedBuilds(
  { exec, timeoutMs }: CheckContext,
  tsc: string,
  project: string,
  settings: string,
): Promise<boolean> {
  if (!REFERENCES.test(settings)) return false
  const args = ['--build', project, '--dry', '--verbose', '--pretty', 'false']
  const { stdout } = await exec(tsc, args, { echo: false, timeoutMs })
  const outdated = stdout.match(/Project '.*' is out of date because .*/g) ?? []
  return outdated.some(
    message => !message.startsWith(`Project '${project}'`) && !message.endsWith('does not exist'),
  )
}
