// Installs the product's own packages before a check. Where that fails, it is a finding like any other: an agent can mend it, and
// what needs no packages is checked all the same.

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

/** True: something may have changed. What has failed isn't tried again before its files have changed, or a new pass begins. */
export async function installPackages(record: Stage07Memory, drive: Drive, tree: Tree): Promise<boolean> {
  const stale = await staleInstalls(record.repo!)
  for (const dir of record.failedInstalls.keys()) {
    if (!stale.some(each => each.dir === dir)) record.failedInstalls.delete(dir)
  }
  let isDone = false
  for (const repo of stale) {
    const of = await filesOf(repo)
    if (record.failedInstalls.get(repo.dir)?.of === of) continue
    record.failedInstalls.delete(repo.dir)
    const found = await install(record, drive, tree, repo)
    if (found) record.failedInstalls.set(repo.dir, { of, found })
    isDone = true
  }
  return isDone
}

async function filesOf({ root, node }: RepoFacts): Promise<string> {
  const hash = createHash('sha256')
  for (const name of ['package.json', node?.lockfile ?? '', '.npmrc']) {
    hash.update(await readFile(join(root, name)).catch(() => '-'))
  }
  return hash.digest('hex')
}

/** What each package lacks stands with it. */
export function withLacks(repo: RepoFacts, lacks: Stage07Memory['failedInstalls']): RepoFacts {
  const lackOf = (each: RepoFacts) => {
    const places = [...lacks.keys()].filter(
      dir => dir === each.dir || (each.node?.isMember && isInFolder(each.dir, { dir })),
    )
    return lacks.get(places.sort().at(-1) ?? '-')?.found ?? null
  }
  const told = (each: RepoFacts): RepoFacts => ({ ...each, installProblem: lackOf(each) })
  return { ...told(repo), packages: repo.packages.map(told) }
}

/** Null: everything is there. */
async function install(
  record: Stage07Memory,
  drive: Drive,
  tree: Tree,
  repo: RepoFacts,
): Promise<Found | null> {
  const command = installCommand(repo)
  if (!command) return null
  const [program, args] = command
  const name = `${program} ${args[0]}${repo.dir && ` in ${repo.dir}`}`
  const env = installEnv(repoEnv(repo, drive.env))
  const timeoutMs = stepMs(record)
  const add = showTerminal(record, { key: 'setup', title: 'setup · live', lines: [] })
  drive.say(`Installing dependencies (${name})…`)
  const exec = execIn({ env, repo, timeoutMs, signal: drive.signal, add, onLimit() {} })
  const file = (await which(program, env)) ?? program
  await ignorePackagesInGit(repo, drive.env)
  // What it writes beside the packages is no more the product's than what a check writes.
  const work = () => tree.guard('install', () => exec(file, args, { timeoutMs }))
  const { result } = (await checkCode(targetOf(record), work, { env: drive.env })).result
  drive.signal.throwIfAborted()
  log(record, drive.run, {
    type: 'prepare',
    installed: result.code === 0,
    command: [program, ...args].join(' '),
  })
  if (result.code !== 0) return whyNot(result, name, repo, timeoutMs)
  await markInstalled(repo)
  return null
}

function whyNot(result: ChildRunResult, name: string, { root }: RepoFacts, limitMs: number): Found {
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
