// A repository of the GitHub double: a real bare repository on disk, and beside it what GitHub keeps, such as pull
// requests. Tests change its fields to say how the repository is set up, and what becomes of checks and workflows.

import { execFile, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync } from 'node:fs'
import { text } from 'node:stream/consumers'
import { promisify } from 'node:util'
import { GIT_SETTINGS } from '../git-settings'
import type { MergeMethod, PullRequest, SquashMessage } from './pull-requests'
import type { Deployment, PlannedCheck, PlannedRun, WorkflowRun } from './workflow-runs'

let lastId = 1000
export const nextId = (): number => ++lastId

/** For git on GitHub's side: neither the user's own settings nor the test's environment have a say there. */
export const GIT_ENV = {
  PATH: process.env.PATH,
  GIT_CONFIG_GLOBAL: GIT_SETTINGS,
  GIT_CONFIG_NOSYSTEM: '1',
  GIT_AUTHOR_NAME: 'Ana Souza',
  GIT_AUTHOR_EMAIL: 'ana@example.com',
  GIT_COMMITTER_NAME: 'GitHub',
  GIT_COMMITTER_EMAIL: 'noreply@github.com',
}

export interface CommitStatus {
  context: string
  state: 'success' | 'pending' | 'failure' | 'error'
  description?: string
  target_url?: string
  /** The commit that it is about. Without one it is about every commit. */
  sha?: string
}

export class Repository {
  readonly id = nextId()
  readonly defaultBranch = 'main'
  description: string | null = null
  private = true
  createdAt = new Date().toISOString()
  pushedAt = this.createdAt
  /** A branch must hold all of its base before it can be merged. */
  strict = false
  /** Those that are allowed for its pull requests. */
  mergeMethods: MergeMethod[] = ['merge', 'squash', 'rebase']
  /** What the commit of a squash says when nobody has written anything else. */
  squashMessage: SquashMessage = 'COMMIT_MESSAGES'
  /** These branches change by pull requests alone. */
  readonly protectedBranches = new Set<string>()
  /** In bytes: a push with a larger one is refused. */
  largestFile = 100 * 2 ** 20
  readonly pullRequests: PullRequest[] = []
  readonly runs: WorkflowRun[] = []
  /** By commit: whether it has got checks. A promise, since others may ask while they are being started. */
  readonly checkStarts = new Map<string, Promise<boolean>>()
  readonly deployments: Deployment[] = []
  /** The planned checks, one list for each commit that is looked at. The last list is for all commits that follow. */
  readonly checks: PlannedCheck[][] = []
  /** What services outside of GitHub say of every commit, or of the one that is named. */
  readonly statuses: CommitStatus[] = []
  /** What becomes of the next workflow runs that somebody starts by hand. Without a plan they succeed. */
  readonly dispatches: PlannedRun[] = []
  /** How often a run is still queued or in progress when somebody looks at it. */
  looksUntilDone = 2

  constructor(
    public owner: string,
    public name: string,
    /** Where the bare repository is. */
    readonly path: string,
  ) {}

  get fullName(): string {
    return `${this.owner}/${this.name}`
  }

  async create(files?: Files): Promise<this> {
    mkdirSync(this.path, { recursive: true })
    await this.git('init', '--quiet', '--bare', `--initial-branch=${this.defaultBranch}`)
    if (files) await this.commit(files, { message: 'Initial commit' })
    return this
  }

  /** What git prints when it runs in the repository. Rejects when it fails. */
  async output(...args: string[]): Promise<string> {
    const options = { env: GIT_ENV, maxBuffer: 2 ** 26 }
    return (await promisify(execFile)('git', ['-C', this.path, ...args], options)).stdout
  }

  /** What git prints, without the last line end. */
  async git(...args: string[]): Promise<string> {
    return (await this.output(...args)).replace(/\n$/, '')
  }

  /** The commit that a branch, tag or other name stands for; null when there is none. */
  sha(ref: string): Promise<string | null> {
    return this.git('rev-parse', '--verify', '--quiet', '--end-of-options', `${ref}^{commit}`).catch(
      () => null,
    )
  }

  /** A commit as someone else pushes it; a new branch begins at the default branch. Answers its id. */
  async commit(
    files: Files,
    { branch = this.defaultBranch, message = 'Change files' }: { branch?: string; message?: string } = {},
  ): Promise<string> {
    const parent =
      (await this.sha(`refs/heads/${branch}`)) ?? (await this.sha(`refs/heads/${this.defaultBranch}`))

    // The format of `git fast-import`.
    const data = (content: string) => `data ${Buffer.byteLength(content)}\n${content}\n`
    const changes = Object.entries(files).map(([path, content]) =>
      content === null ? `D ${path}\n` : `M 100644 inline ${path}\n${data(content)}`,
    )
    const commit = [
      `commit refs/heads/${branch}\n`,
      'committer Ana Souza <ana@example.com> now\n',
      data(message),
      parent ? `from ${parent}\n` : '',
      ...changes,
    ]
    const git = spawn('git', ['-C', this.path, 'fast-import', '--quiet', '--date-format=now'], {
      env: GIT_ENV,
      stdio: ['pipe', 'ignore', 'pipe'],
    })
    git.stdin.end(commit.join(''))
    const [[code], problems] = await Promise.all([once(git, 'close'), text(git.stderr)])
    if (code) throw new Error(problems)
    this.pushedAt = new Date().toISOString()
    return this.git('rev-parse', `refs/heads/${branch}`)
  }
}

/** The content of files by their paths; null deletes one. */
export type Files = Record<string, string | null>
