// Two people's clones and their remote, and what a test has to know of them: which files are approved, and whose they are.
// Every change is a new file, so that it is found again whatever rebases, squashes and amended commits have made of it.

import { execFile } from 'node:child_process'
import { cp, readFile, rename, rm, symlink } from 'node:fs/promises'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { Application } from './application'

const execute = promisify(execFile)

/** What the application does against the rules. */
export class Fault extends Error {}

export interface Person {
  name: string
  /** Their clone. */
  path: string
  application: Application
  isOnline: boolean
  /** Files that lie in the folder uncommitted, and are theirs alone. */
  loose: Set<string>
  /** All that they or their agents have committed in this clone. */
  committed: Set<string>
}

/** Time passes between two steps, and none of it is the computer's own: a round is the same on each day. */
const BEGINNING = Date.parse('2026-03-01T08:00:00Z')

export class World {
  readonly story: string[] = []
  readonly people: Person[] = []
  readonly remote: string
  /** The clone in which pull requests are merged. */
  readonly website: string
  /** Files that somebody has approved: they may be on the remote's base branch. */
  readonly approved = new Set<string>()
  /** Files that have to be there in the end: their approval has come through, and nobody has taken them off since. */
  readonly due = new Set<string>()
  private readonly takenOff = new Set<string>()
  /** Files that somebody has put on the remote's base branch themselves. */
  readonly published = new Set(['README.md', 'src/index.txt'])
  /** Files that a person has committed themselves, and no agent. */
  readonly byHand = new Set<string>()

  private now = BEGINNING
  /** The files of commits, which never change. */
  private readonly trees = new Map<string, Promise<Set<string>>>()

  constructor(
    readonly folder: string,
    private readonly program: string,
  ) {
    this.remote = join(folder, 'remote.git')
    this.website = join(folder, 'website')
  }

  /** `template` has a remote, and a clone of it called "checkout". */
  async begin(template: string): Promise<void> {
    await cp(template, this.folder, { recursive: true })
    await rename(join(this.folder, 'checkout'), this.website)
    await this.git(this.website, 'config', 'user.name', 'Website')
    for (const name of ['Ines', 'Jonas']) {
      const path = join(this.folder, name)
      await cp(this.website, path, { recursive: true })
      const application = new Application(this.program)
      const person = { name, path, application, isOnline: false, loose: new Set<string>() }
      this.people.push({ ...person, committed: new Set() })
      await this.git(path, 'config', 'user.name', name)
      await this.git(path, 'config', 'user.email', `${name.toLowerCase()}@example.com`)
      // By way of a link of their own, which stands for their network.
      await this.git(path, 'remote', 'set-url', 'origin', `../network of ${name}`)
    }
    for (const person of this.people) await this.connect(person, true)
  }

  async connect(person: Person, isOnline: boolean): Promise<void> {
    if (person.isOnline === isOnline) return
    person.isOnline = isOnline
    const link = join(this.folder, `network of ${person.name}`)
    await (isOnline ? symlink(this.remote, link) : rm(link))
  }

  /** An approval has come through. What somebody had taken off again after an earlier one stays away. */
  expect(files: Iterable<string>): void {
    for (const file of files) {
      if (!this.takenOff.has(file)) this.due.add(file)
    }
  }

  /** Somebody takes files off the base branch. Before their approval that is a trial's end, and they arrive all the same. */
  takeOff(files: Iterable<string>): void {
    for (const file of files) {
      if (this.due.delete(file)) this.takenOff.add(file)
    }
  }

  tell(line: string): void {
    this.story.push(line)
  }

  /** The environment for git, in which it is a little later each time. */
  later(minutes = 0): Record<string, string> {
    this.now += 1000 + minutes * 60_000
    const date = new Date(this.now).toISOString()
    return { GIT_AUTHOR_DATE: date, GIT_COMMITTER_DATE: date }
  }

  clock = (): string => new Date(this.now).toISOString()

  /** Throws when git refuses. */
  async git(path: string, ...args: string[]): Promise<string> {
    return this.gitWith({}, path, ...args)
  }

  async gitWith(env: Record<string, string>, path: string, ...args: string[]): Promise<string> {
    const { stdout } = await execute('git', ['-C', path, ...args], {
      env: { ...process.env, ...this.later(), ...env },
    })
    return stdout.trimEnd()
  }

  /** The commits that branches and the stash end with, by their whole names. */
  async tips(path: string): Promise<Map<string, string>> {
    const list = await this.git(path, 'for-each-ref', '--format=%(refname) %(objectname)')
    return new Map(list.split('\n').map(line => line.split(' ') as [string, string]))
  }

  filesAt(path: string, commit: string): Promise<Set<string>> {
    const known = this.trees.get(commit)
    if (known) return known
    const files = this.git(path, '-c', 'core.quotePath=false', 'ls-tree', '-r', '--name-only', commit).then(
      list => new Set(list.split('\n').filter(Boolean)),
    )
    this.trees.set(commit, files)
    return files
  }

  /** The files on the remote's base branch. */
  async publishedNow(): Promise<Set<string>> {
    return this.filesAt(this.remote, await this.git(this.remote, 'rev-parse', 'main'))
  }

  /** Throws a `Fault` when somebody's work is gone, or something is published that nobody has approved. */
  async check(): Promise<void> {
    for (const file of await this.publishedNow()) {
      if (!this.approved.has(file) && !this.published.has(file)) {
        throw new Fault(`${file} is on the remote’s main, and nobody has approved it.`)
      }
    }
    await Promise.all(this.people.map(person => this.checkOwnWork(person)))
  }

  private async checkOwnWork({ name, path, loose, committed }: Person): Promise<void> {
    const tips = [...(await this.tips(path))]
    const findable = tips
      .filter(([ref]) => /^refs\/(heads|remotes|stash)/.test(ref))
      .map(([, commit]) => commit)
    const files = await Promise.all([...new Set(findable)].map(commit => this.filesAt(path, commit)))
    const isFindable = (file: string) => files.some(tree => tree.has(file))

    for (const file of loose) {
      const content = await readFile(join(path, file), 'utf8').catch(() => null)
      if (content === `${file}\n`) continue
      // Phases commit all that lies in the folder.
      if (!isFindable(file)) throw new Fault(`${name}’s ${file} lay in the folder, and is gone.`)
      loose.delete(file)
      committed.add(file)
    }
    for (const file of committed) {
      if (!isFindable(file)) throw new Fault(`${name}’s ${file} was committed, and is on no branch anymore.`)
    }
  }
}
