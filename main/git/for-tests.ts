// For the tests of everything that works on repositories: a project with a real checkout, a real remote beside it, and
// other people who push to that remote.

import { execFileSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import {
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { delimiter, dirname, join } from 'node:path'
import { afterAll, beforeAll, onTestFinished, vi } from 'vitest'
import { STAGE_KINDS } from '../../common/stage-kinds'
import { GIT_SETTINGS } from '../../test/doubles/git-settings'
import { loadConfig, setConfig } from '../core/config'
import { madeOnce } from '../core/for-tests/made-once'
import { open } from './checkout/open'
import { changedPaths, filesInFolder, filesOfTree } from './checkout/own-index'
import { noteDocument, noteWritten } from './checkout/written'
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
  const fromCommit = rememberingCommits(path, git)
  return {
    path,
    git,
    write,
    /** Writes a file as the application and its agents do: it isn't the user's. */
    make(file: string, content: string) {
      write(file, content)
      noteDocument(path, file, content)
    },
    read: (file: string) => readFileSync(join(path, file), 'utf8'),
    /** Commits a file with everything else that has changed. */
    commit(file: string, content: string) {
      write(file, content)
      git('add', '--all')
      git('commit', '--quiet', '--message', `Change ${file}`)
    },
    branch: () => git('branch', '--show-current'),
    /** What a file holds on a branch, whatever is checked out. */
    at: (revision: string, file: string) => fromCommit(revision, 'show', `${revision}:${file}`),
    subjects: (revision: string) => fromCommit(revision, 'log', '--format=%s', revision).split('\n'),
    status: () => git('status', '--porcelain'),
  }
}

export type WorkTree = ReturnType<typeof workTree>

/**
 * Tests ask the same of a branch again and again until it has what they wait for. As long as it stands at the same commit,
 * git needn't be started for that: its start holds up the application that is tested.
 */
function rememberingCommits(path: string, git: (...args: string[]) => string) {
  const answers = new Map<string, string | Error>()
  return (branch: string, ...args: string[]) => {
    const commit = commitOf(path, branch)
    const question = [commit, ...args].join('\n')
    let answer = commit ? answers.get(question) : undefined
    if (answer === undefined) {
      try {
        answer = git(...args)
      } catch (error) {
        answer = error as Error
      }
      answers.set(question, answer)
    }
    if (answer instanceof Error) throw answer
    return answer
  }
}

/** Null for what isn't a branch with a file of its own. */
function commitOf(path: string, branch: string): string | null {
  for (const folder of [path, join(path, '.git')]) {
    const file = join(folder, 'refs/heads', branch)
    if (existsSync(file)) return readFileSync(file, 'utf8')
  }
  return null
}

/** A remote with one commit on "main", and a clone of it. Made once and then copied. */
let template = ''

beforeAll(async () => {
  vi.stubEnv('GIT_CONFIG_GLOBAL', GIT_SETTINGS)
  vi.stubEnv('GIT_CONFIG_NOSYSTEM', '1')
  setConfig(loadConfig({ PLOVIN_SHELL_ENV: 'inherit' }))
  template = await madeOnce('repository', makeRepository)
})

afterAll(() => {
  vi.unstubAllEnvs()
})

function makeRepository(folder: string): void {
  const remote = join(folder, 'remote.git')
  const checkout = join(folder, 'checkout')
  execFileSync('git', ['init', '--quiet', '--bare', '--initial-branch=main', remote])
  execFileSync('git', ['init', '--quiet', '--initial-branch=main', checkout])
  const own = workTree(checkout)
  own.git('config', 'user.name', 'Ines')
  own.git('config', 'user.email', 'ines@example.com')
  own.git('remote', 'add', 'origin', '../remote.git')
  own.commit('README.md', 'A shop\n')
  own.git('push', '--quiet', '--set-upstream', 'origin', 'main')
  own.git('remote', 'set-head', 'origin', 'main')
  // Nobody needs the samples, and each copy would have them.
  for (const hooks of [join(remote, 'hooks'), join(checkout, '.git/hooks')]) {
    for (const name of readdirSync(hooks)) rmSync(join(hooks, name))
  }
}

/** Files by their paths. */
export type Files = Record<string, string>

/** Answers a folder like the template, with more files on "main", for whoever needs them in several tests. */
export async function repositoryWith(files: Files): Promise<string> {
  const mark = createHash('sha1').update(JSON.stringify(files)).digest('hex')
  return madeOnce(`repository-${mark}`, folder => {
    cpSync(template, folder, { recursive: true })
    const { write, git } = workTree(join(folder, 'checkout'))
    const paths = Object.keys(files)
    for (const path of paths) write(path, files[path]!)
    if (!paths.length) return
    git('add', '--all')
    git('commit', '--quiet', '--message', 'Approve the stages before')
    git('push', '--quiet')
  })
}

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
    cloneAnew: async () => {},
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
    /** Takes all that isn't committed for the work of an agent. */
    async handToAgent() {
      const handle = await open(checkout)
      const files = await filesInFolder(handle)
      noteWritten(handle, changedPaths(await filesOfTree(handle, 'HEAD'), files), files)
    },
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
    /** `commits`: as the approval has seen them. */
    approve(number: number, commits: string[] | null = null) {
      const approvedAt = new Date().toISOString()
      Object.assign(stages[number - 1] ?? {}, { status: 'done', gate: { approvedAt, commits } })
    },
  }
}

export type GitProject = ReturnType<typeof gitProject>

/** The environment in which a script stands in for git. With `exec git "$@"` it runs the real one. */
export function replaceGit(shop: GitProject, script: string): NodeJS.ProcessEnv {
  const bin = join(shop.folder, 'bin')
  mkdirSync(bin)
  writeFileSync(join(bin, 'git'), `#!/bin/sh\nPATH="\${PATH#*:}"\n${script}\n`, { mode: 0o755 })
  return { ...process.env, PATH: bin + delimiter + process.env.PATH }
}

/** What is imported from now on is the application after a start. */
export async function startAnew({ repositories }: GitProject): Promise<void> {
  vi.resetModules()
  const { setRepositories } = await import('./checkout-types')
  const { loadConfig, setConfig } = await import('../core/config')
  setConfig(loadConfig({ PLOVIN_SHELL_ENV: 'inherit' }))
  setRepositories(repositories)
}
