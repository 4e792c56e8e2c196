// For the tests of everything that works on repositories: a project with a real checkout, a real remote beside it, and
// other people who push to that remote.

import { execFileSync } from 'node:child_process'
import { cpSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterAll, beforeAll, onTestFinished, vi } from 'vitest'
import { STAGE_KINDS } from '../../common/stage-kinds'
import { loadConfig, setConfig } from '../core/config'
import { type Repositories, type RepositoryDefaults, setRepositories } from './checkout-types'
import type { GitStage, StageTarget } from './stage-branches/records'

/** One clone of the remote: the project's own, or somebody else's. */
export function workTree(path: string) {
  const git = (...args: string[]) =>
    execFileSync('git', ['-C', path, ...args], { encoding: 'utf8', stdio: 'pipe' }).trimEnd()
  const write = (file: string, content: string) => {
    mkdirSync(dirname(join(path, file)), { recursive: true })
    writeFileSync(join(path, file), content)
  }
  return {
    path,
    git,
    write,
    read: (file: string) => readFileSync(join(path, file), 'utf8'),
    /** Commits a file with everything else that has changed. */
    commit(file: string, content: string) {
      write(file, content)
      git('add', '--all')
      git('commit', '--quiet', '--message', `Change ${file}`)
    },
    branch: () => git('branch', '--show-current'),
    /** What a file holds on a branch, whatever is checked out. */
    at: (revision: string, file: string) => git('show', `${revision}:${file}`),
    subjects: (revision: string) => git('log', '--format=%s', revision).split('\n'),
    status: () => git('status', '--porcelain'),
  }
}

/** A remote with one commit on "main", and a clone of it. Made once and then copied. */
let template = ''

beforeAll(() => {
  vi.stubEnv('GIT_CONFIG_GLOBAL', '/dev/null')
  vi.stubEnv('GIT_CONFIG_NOSYSTEM', '1')
  setConfig(loadConfig({ PLOVIN_SHELL_ENV: 'inherit' }))
  template = mkdtempSync(join(tmpdir(), 'git-'))
  execFileSync('git', ['init', '--quiet', '--bare', '--initial-branch=main', join(template, 'remote.git')])
  execFileSync('git', ['init', '--quiet', '--initial-branch=main', join(template, 'checkout')])
  const own = workTree(join(template, 'checkout'))
  own.git('config', 'user.name', 'Ines')
  own.git('config', 'user.email', 'ines@example.com')
  own.git('remote', 'add', 'origin', '../remote.git')
  own.commit('README.md', 'A shop\n')
  own.git('push', '--quiet', '--set-upstream', 'origin', 'main')
  own.git('remote', 'set-head', 'origin', 'main')
})

afterAll(() => {
  vi.unstubAllEnvs()
  rmSync(template, { recursive: true, force: true })
})

/** Everything is gone when the test ends. */
export function gitProject(defaults: Partial<RepositoryDefaults> = {}, disk = tmpdir()) {
  const folder = mkdtempSync(join(disk, 'git été '))
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
  cpSync(template, folder, { recursive: true })
  const own = workTree(join(folder, 'checkout'))

  const checkout = { path: own.path, display: '~/Plovin/shop' }
  const repositories: Repositories = {
    getDefaults: async () => ({
      provider: null,
      owner: null,
      cloneProtocol: 'https',
      branchPattern: 'plovin/stage-{stage}-{slug}',
      draftPullRequests: true,
      requireGreenChecks: true,
      deleteBranchAfterMerge: false,
      ...defaults,
    }),
    findCheckout: async () => checkout,
    ensureCheckout: async () => ({ ok: true, checkout, how: 'existing' }),
    gitToken: async () => null,
    githubRepo: () => null,
    remoteEnv: async (_, env) => env,
    remoteSettings: async () => ({}),
  }
  setRepositories(repositories)

  const stages: GitStage[] = STAGE_KINDS.map((kind, at) => ({
    number: at + 1,
    name: kind.replaceAll('_', ' '),
    kind,
    status: 'not_started',
    artifactName: '',
    gate: { approvedAt: null },
  }))
  const project: StageTarget['project'] = { id: 'p1', facts: { branch: 'main' }, stages }
  return {
    ...own,
    folder,
    remote: workTree(join(folder, 'remote.git')),
    /** Somebody else's clone, as the remote is now. */
    colleague() {
      const path = join(folder, 'colleague')
      cpSync(join(template, 'checkout'), path, { recursive: true })
      const theirs = workTree(path)
      theirs.git('pull', '--quiet')
      return theirs
    },
    checkout,
    repositories,
    project,
    stage(number: number): StageTarget {
      const stage = stages[number - 1]
      if (!stage) throw new Error(`There is no stage ${number}.`)
      return { project, stage, checkout }
    },
    approve(number: number) {
      const approvedAt = '2026-03-04T10:00:00.000Z'
      Object.assign(stages[number - 1] ?? {}, { status: 'done', gate: { approvedAt } })
    },
  }
}

export type GitProject = ReturnType<typeof gitProject>
