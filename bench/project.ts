// For the measurements of the stages: a person who is signed in to services of their own, and a project with its repository.

import { execFileSync } from 'node:child_process'
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { loadConfig, setConfig } from '../main/core/config'
import { fakeShell } from '../main/core/for-tests/fake-shell'
import { setShell } from '../main/core/shell'
import { registerReposHandlers } from '../main/git'
import { approveStage, call, createProject, patchRun, startRun } from '../main/session'
import { must } from '../main/session/for-tests'
import { setIdTokenSource } from '../main/session/id-token'
import { firstPerson, type ServerProcess } from '../services/for-tests/process'
import { programDoubles } from '../test/doubles/programs'

/**
 * Makes a remote repository on this computer, and answers its address. It holds the given files, by their names, and
 * `sourceCount` others. From now on, an agent that needs no model works in place of Claude Code.
 */
export function fillRepository(
  folder: string,
  sourceCount: number,
  files: Record<string, string> = {},
): string {
  Object.assign(process.env, programDoubles(folder, ['claude']).env, { GIT_CONFIG_GLOBAL: '/dev/null' })
  const remote = join(folder, 'shop.git')
  const seed = join(folder, 'seed')
  const git = (...args: string[]) => execFileSync('git', args, { stdio: 'pipe' })
  git('init', '--quiet', '--bare', '--initial-branch=main', remote)
  git('clone', '--quiet', remote, seed)
  for (const [name, text] of Object.entries(files)) writeFileSync(join(seed, name), text)
  for (let number = 0; number < sourceCount; number++) {
    const sources = join(seed, `src/${Math.floor(number / 100)}`)
    if (number % 100 === 0) mkdirSync(sources, { recursive: true })
    writeFileSync(join(sources, `${number}.js`), `export const x${number} = ${number}\n`)
  }

  git('-C', seed, 'add', '--all')
  git('-C', seed, '-c', 'user.name=Ines', '-c', 'user.email=ines@example.com', 'commit', '-qm', 'Begin')
  git('-C', seed, 'push', '--quiet', 'origin', 'HEAD:main')
  return pathToFileURL(remote).href
}

/**
 * Signs the first person in, and creates a project whose stages before `stage` are approved. Answers the project, and the
 * shell that stands in for the application's window.
 */
export async function startProject(
  folder: string,
  { addresses }: ServerProcess,
  { repositoryUrl, stage = 1 }: { repositoryUrl: string; stage?: number },
) {
  const data = join(folder, 'data')
  mkdirSync(data)
  const { authorization = '' } = await firstPerson(addresses)
  const shell = fakeShell(data)
  setShell(shell)
  setConfig(loadConfig({ ...addresses, PLOVIN_SHELL_ENV: 'inherit' }))
  setIdTokenSource(async () => authorization.replace('Bearer ', ''))
  const doNothing = async () => {}
  registerReposHandlers({ catchUp: doNothing, mirrorConnected: doNothing, mirrorDisconnected: doNothing })

  const connection = { connectionType: 'cli', status: 'connected', config: {} }
  must(await call('PUT', '/integrations/claude_code', connection))
  const source = { mode: 'create', repositoryName: 'acme/shop', repositoryUrl } as const
  const project = must(await createProject({ name: 'Shop', premise: 'Sell tickets', source }))
  for (let number = 1; number < stage; number++) await approve(project.id, number)
  return { shell, ...project }
}

/** Runs a stage without any work in it, and approves it. */
export async function approve(projectId: string, number: number): Promise<void> {
  const run = must(await startRun(projectId, number, { trigger: 'user' }))
  must(await patchRun(run.id, { status: 'needs_review' }))
  must(await approveStage(projectId, number, {}))
}
