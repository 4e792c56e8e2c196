// Installs the product's packages before a check. When that fails, the checks that need them report it as a finding, which an agent can
// fix. Checks that need no packages run all the same.

import { createHash } from 'node:crypto'
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { ERROR_RULE } from '../../../../common/finding-rules'
import { type ChildRunResult, redact, which } from '../../../core/process'
import { checkCode, type Tree } from '../../../git'
import type { Drive } from '../../common/drive'
import { targetOf } from '../../common/record'
import type { Found } from '../../common/records'
import { finding, setupFinding, timeoutFinding } from '../findings/finding'
import { tail } from '../findings/words'
import type { Stage07Memory } from '../memory'
import { repoEnv } from '../repository/commands'
import {
  ignorePackagesInGit,
  installCommand,
  installEnv,
  installFailure,
  isInFolder,
  isUnreachable,
  markInstalled,
  staleInstalls,
} from '../repository/install'
import type { RepoFacts } from '../repository/records'
import { log } from '../store'
import { stepMs } from './context'
import { execIn } from './exec'
import { showTerminal } from './terminal'

/**
 * Installs packages wherever they are missing or outdated. Answers whether it has tried any. An install that has failed isn't tried again
 * before its files change, or a new pass over the checks begins.
 */
export async function installPackages(record: Stage07Memory, drive: Drive, tree: Tree): Promise<boolean> {
  const { failedInstalls } = record
  const stale = await staleInstalls(record.repo!)
  for (const dir of failedInstalls.keys()) {
    if (!stale.some(repo => repo.dir === dir)) failedInstalls.delete(dir)
  }

  let hasTried = false
  for (const repo of stale) {
    const digest = await digestOfFiles(repo)
    if (failedInstalls.get(repo.dir)?.of === digest) continue
    failedInstalls.delete(repo.dir)
    const problem = await install(record, drive, tree, repo)
    if (problem) failedInstalls.set(repo.dir, { of: digest, found: problem })
    hasTried = true
  }
  return hasTried
}

/** A digest of the files that an install goes by. */
async function digestOfFiles({ root, node }: RepoFacts): Promise<string> {
  const hash = createHash('sha256')
  for (const name of ['package.json', node?.lockfile ?? '', '.npmrc']) {
    hash.update(await readFile(join(root, name)).catch(() => '-'))
  }
  return hash.digest('hex')
}

/** The facts of the repository, where each package says why its own packages couldn't be installed. */
export function withInstallProblems(
  repo: RepoFacts,
  failedInstalls: Stage07Memory['failedInstalls'],
): RepoFacts {
  const withProblem = (part: RepoFacts): RepoFacts => {
    // A workspace's packages are installed with the one above. The nearest failed install counts.
    const failedFolders = [...failedInstalls.keys()].filter(
      dir => dir === part.dir || (part.node?.isMember && isInFolder(part.dir, { dir })),
    )
    const nearest = failedFolders.sort().at(-1)
    const problem = nearest === undefined ? null : failedInstalls.get(nearest)?.found
    return { ...part, installProblem: problem ?? null }
  }
  return { ...withProblem(repo), packages: repo.packages.map(withProblem) }
}

/** Answers why the packages couldn't be installed. Null: they are there. */
async function install(
  record: Stage07Memory,
  drive: Drive,
  tree: Tree,
  repo: RepoFacts,
): Promise<Found | null> {
  const command = installCommand(repo)
  if (!command) return null
  const [program, args] = command
  const name = [program, args[0], repo.dir && `in ${repo.dir}`].filter(Boolean).join(' ')
  const env = installEnv(repoEnv(repo, drive.env))
  const timeoutMs = stepMs(record)
  const add = showTerminal(record, { key: 'setup', title: 'setup · live', lines: [] })
  drive.say(`Installing dependencies (${name})…`)
  // Nobody has to be told of the time limit: the result below says whether it was reached.
  const exec = execIn({ env, repo, timeoutMs, signal: drive.signal, add, onLimit() {} })
  const file = (await which(program, env)) ?? program
  await ignorePackagesInGit(repo, drive.env)

  // What an install writes beside the packages is no part of the product, just like what a check writes.
  const work = () => tree.guard('install', () => exec(file, args, { timeoutMs }))
  const { result } = (await checkCode(targetOf(record), work, { env: drive.env })).result
  drive.signal.throwIfAborted()
  log(record, drive.run, {
    type: 'prepare',
    installed: result.code === 0,
    command: [program, ...args].join(' '),
  })
  if (result.code !== 0) return installProblemOf(result, name, repo, timeoutMs)
  await markInstalled(repo)
  return null
}

function installProblemOf(result: ChildRunResult, name: string, { root }: RepoFacts, limitMs: number): Found {
  const output = redact(`${result.stdout}\n${result.stderr}`).replaceAll(`${root}/`, '')
  if (result.timedOut) {
    return timeoutFinding('install', `Installing dependencies (${name})`, limitMs, tail(output))
  }
  const reason = installFailure(result).replaceAll(`${root}/`, '')
  const title = `Installing dependencies failed (${name}): ${reason}`
  if (result.spawnError) return setupFinding('install', title, 'Install it, then run the check again.')
  if (isUnreachable(output)) {
    return setupFinding(
      'install',
      title,
      'Check the network and the registry’s sign-in, then run the check again.',
    )
  }
  return finding({
    severity: 'high',
    title,
    rule: `${ERROR_RULE}.install`,
    snippet: tail(output),
    file: 'package.json',
    fixHint:
      'Nothing that needs the packages could run. Where package.json and the lockfile are out of step, the package manager’s own install writes the lockfile anew.',
  })
}
