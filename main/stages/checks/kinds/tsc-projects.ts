// Runs the compiler on each of the product's TypeScript projects. Those that use others see only what it has built of them: where
// that is missing, or older than the code, it has to be built first.

import { readInside } from '../../../git'
import { pathsIn } from '../findings/source'
import type { CheckContext } from '../records'
import { commandLine, localBin } from '../repository/commands'
import { isConfigFile, typeScriptFiles } from '../repository/sources'
import { endedByItself, outputOf } from './script'

export interface CompilerRun {
  command: string
  output: string
  /** By its exit code, or because it was ended. */
  failed: boolean
  ended: boolean
  /** How many files it has read, when some are the product's. Only the compiler itself is asked; null: it hasn't said. */
  files?: number | null
}

const BUILD = ['--build', '--force']

export async function checkProjects(context: CheckContext, tsc: string): Promise<CompilerRun[]> {
  await writeRouteTypes(context)
  const runs: CompilerRun[] = []
  for (const project of context.repo.tsconfigs) {
    if (context.signal.aborted) break
    const run = (await usesOldParts(context, tsc, project))
      ? await check(context, tsc, [...BUILD, project])
      : await check(context, tsc, ['--noEmit', '-p', project])
    const isLacking = run.output.includes(NOT_BUILT) && !context.signal.aborted
    runs.push(isLacking ? await check(context, tsc, [...BUILD, project]) : run)
  }
  if (runs.some(({ failed }) => failed) || !(await leaveOutAll(context, tsc))) return runs
  return runs.map(run => ({ ...run, files: 0 }))
}

/** Each part of a repository may have a project of its own, and the one at the root nothing but settings. */
async function leaveOutAll(context: CheckContext, tsc: string): Promise<boolean> {
  const { repo, exec, timeoutMs } = context
  if (!(await typeScriptFiles(context)).length) return false
  const pathIn = await pathsIn(repo.root)
  const isProducts = (path: string) =>
    path !== '' && !isConfigFile(path) && !/^\.\.\/|(?:^|\/)node_modules\/|\.d\.[cm]?ts$/.test(path)
  for (const project of repo.tsconfigs) {
    const args = ['--listFilesOnly', '-p', project]
    const { code, stdout } = await exec(tsc, args, { echo: false, timeoutMs })
    if (code !== 0 || stdout.split('\n').some(path => isProducts(pathIn(path) ?? ''))) return false
  }
  return true
}

const GENERATE_MS = 60_000

/** Next.js writes the types of a product's routes. A fresh checkout has none yet, and another one those of routes that are gone. */
async function writeRouteTypes({ exec, repo }: CheckContext): Promise<void> {
  const next = await localBin(repo, 'next')
  if (next) await exec(next, ['typegen'], { echo: false, timeoutMs: GENERATE_MS })
}

const NOT_BUILT = 'error TS6305: '
/** "Check time:   0.100s" */
const STATISTICS = /^[A-Z][\w ]+: +[\d.]+[Ks]?\n?/gm

async function check(
  { exec, timeoutMs }: CheckContext,
  tsc: string,
  what: readonly string[],
): Promise<CompilerRun> {
  const args = [...what, '--pretty', 'false', '--diagnostics']
  const result = await exec(tsc, args, { timeoutMs })
  const output = outputOf(result)
  const files = [...output.matchAll(/^Files: +(\d+)$/gm)].map(([, count]) => Number(count))
  return {
    ...{ command: commandLine(tsc, args), output: output.replace(STATISTICS, '') },
    ...{ files: files.length ? Math.max(...files) : null },
    ...{ failed: result.code !== 0, ended: endedByItself(result) },
  }
}

const REFERENCES = /"references"\s*:\s*\[[^\]]*\{/

async function usesOldParts(
  { exec, repo, timeoutMs }: CheckContext,
  tsc: string,
  project: string,
): Promise<boolean> {
  const settings = await readInside(repo.root, project).catch(() => null)
  if (!settings || !REFERENCES.test(settings)) return false
  const args = ['--build', project, '--dry', '--verbose', '--pretty', 'false']
  const { stdout } = await exec(tsc, args, { echo: false, timeoutMs })
  const old = stdout.match(/Project '.*' is out of date because .*/g) ?? []
  return old.some(part => !part.startsWith(`Project '${project}'`) && !part.endsWith('does not exist'))
}
