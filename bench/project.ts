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

/** A remote on this computer, with so many source files beside the named ones, and an agent that works without a model. */
export function fillRepository(folder: string, sources: number, files: Record<string, string> = {}): string {
  Object.assign(process.env, programDoubles(folder, ['claude']).env, { GIT_CONFIG_GLOBAL: '/dev/null' })
  const remote = join(folder, 'shop.git')
  const seed = join(folder, 'seed')
  const git = (...args: string[]) => execFileSync('git', args, { stdio: 'pipe' })
  git('init', '--quiet', '--bare', '--initial-branch=main', remote)
  git('clone', '--quiet', remote, seed)
  for (const [name, text] of Object.entries(files)) writeFileSync(join(seed, name), text)
  for (let at = 0; at < sources; at++) {
    if (at % 100 === 0) mkdirSync(join(seed, `src/${at / 100}`), { recursive: true })
    writeFileSync(join(seed, `src/${Math.floor(at / 100)}/${at}.js`), `export const x${at} = ${at}\n`)
  }
  git('-C', seed, 'add', '--all')
  git('-C', seed, '-c', 'user.name=Ines', '-c', 'user.email=ines@example.com', 'commit', '-qm', 'Begin')
  git('-C', seed, 'push', '--quiet', 'origin', 'HEAD:main')
  return pathToFileURL(remote).href
}

/** The stages before that number are approved. */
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
  const nobody = async () => {}
  registerReposHandlers({ catchUp: nobody, mirrorConnected: nobody, mirrorDisconnected: nobody })
  const connection = { connectionType: 'cli', status: 'connected', config: {} }
  must(await call('PUT', '/integrations/claude_code', connection))
  const source = { mode: 'create', repositoryName: 'acme/shop', repositoryUrl } as const
  const project = must(await createProject({ name: 'Shop', premise: 'Sell tickets', source }))
  for (let number = 1; number < stage; number++) await approve(project.id, number)
  return { shell, ...project }
}

export async function approve(projectId: string, number: number): Promise<void> {
  const run = must(await startRun(projectId, number, { trigger: 'user' }))
  must(await patchRun(run.id, { status: 'needs_review' }))
  must(await approveStage(projectId, number, {}))
}
