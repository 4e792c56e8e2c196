// Gets the folder ready for a check or a fix: what is in it, and the product's own packages.

import { which } from '../../../core/process'
import { checkCode, type Tree } from '../../../git'
import type { Run } from '../../../session/records'
import type { Drive } from '../../common/drive'
import { targetOf } from '../../common/record'
import { minutesText } from '../findings/words'
import type { Stage07Memory } from '../memory'
import { repoEnv } from '../repository/commands'
import { detect } from '../repository/detect'
import {
  installCommand,
  installEnv,
  installFailure,
  installStale,
  keepPackagesOut,
  noteInstalled,
} from '../repository/install'
import type { RepoFacts } from '../repository/records'
import { ensureReportsDir } from '../repository/reports'
import { log } from '../store'
import { type Place, stepMs } from './context'
import { execIn } from './exec'
import { show } from './terminal'

export async function prepare(r: Stage07Memory, drive: Drive, tree: Tree): Promise<Place> {
  await noteCommit(r, drive.run, tree)
  const reports = await ensureReportsDir(tree.path, r.checkout?.display ?? tree.path)
  if (!reports.ok) throw new Error(reports.error.message)
  r.repo = await detect(tree.path)
  if (await installStale(r.repo)) {
    await install(r, drive, tree, r.repo)
    r.repo = await detect(tree.path)
  }
  return { tree, reports: reports.data }
}

export async function noteCommit(r: Stage07Memory, run: Run, { branch, head }: Tree): Promise<void> {
  const sha = await head()
  if (sha && (sha !== r.commit?.sha || branch !== r.commit.branch))
    log(r, run, { type: 'commit', sha, branch })
}

async function install(r: Stage07Memory, drive: Drive, tree: Tree, repo: RepoFacts): Promise<void> {
  const command = installCommand(repo)
  if (!command) return
  const [program, args] = command
  const name = `${program} ${args[0]}`
  const env = installEnv(repoEnv(repo, drive.env))
  const timeoutMs = stepMs(r)
  const add = show(r, { key: 'setup', title: 'setup · live', lines: [] })
  drive.say(`Installing dependencies (${name})…`)
  const exec = execIn({ env, repo, timeoutMs, signal: drive.signal, add, onLimit() {} })
  const file = (await which(program, env)) ?? program
  await keepPackagesOut(repo, drive.env)
  // What it writes beside the packages is no more the product's than what a check writes.
  const install = () => tree.guard('install', () => exec(file, args, { timeoutMs }))
  const { result } = (await checkCode(targetOf(r), install, { env: drive.env })).result
  drive.signal.throwIfAborted()
  log(r, drive.run, {
    ...{ type: 'prepare', installed: result.code === 0, command: [program, ...args].join(' ') },
  })
  if (result.code === 0) return noteInstalled(repo)
  throw new Error(
    result.timedOut
      ? `Installing dependencies (${name}) didn’t finish in ${minutesText(timeoutMs)}, the testing time limit: raise it in Test settings and run the checks again.`
      : `Installing dependencies failed (${name}): ${installFailure(result).replaceAll(`${tree.path}/`, '')}`,
  )
}
