// Two people's clones and their remote, and what a test has to know of them: which changes are approved, and whose they are.

import { execFile } from 'node:child_process'
import { cp, readFile, rename, rm, symlink } from 'node:fs/promises'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { Application } from './application'
import type { Change } from './change'
import type { Dice } from './dice'

const execute = promisify(execFile)

/** What the application does against the rules. */
export class Fault extends Error {}

export interface Person {
  name: string
  /** Their clone. */
  path: string
  application: Application
  isOnline: boolean
  /** Changes that lie in the folder uncommitted, and are theirs alone. */
  loose: Change[]
  /** The folder of a work tree that they have made themselves. */
  workTree: string | null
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
  /** Lines that somebody has approved: they may be on the remote's base branch. */
  readonly approved = new Set<string>()
  /** Lines that have to be there in the end: their approval has come through, and nobody has taken them off since. */
  readonly due = new Set<string>()
  /** Lines that somebody has taken off again after their approval, or off their own branch: nobody waits for them. */
  readonly takenOff = new Set<string>()
  /** Lines that somebody has put on the remote's base branch themselves. */
  readonly published = new Set<string>()
  /** Lines that a person has committed themselves, and no agent. */
  readonly byHand = new Set<string>()

  private now = BEGINNING
  private changeCount = 0
  /** The lines of all files in a commit, which never change. */
  private readonly lines = new Map<string, Promise<Set<string>>>()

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
      const person = { name, path, application, isOnline: false, workTree: null }
      this.people.push({ ...person, loose: [], committed: new Set() })
      await this.git(path, 'config', 'user.name', name)
      await this.git(path, 'config', 'user.email', `${name.toLowerCase()}@example.com`)
      // By way of a link of their own, which stands for their network.
      await this.git(path, 'remote', 'set-url', 'origin', `../network of ${name}`)
    }
    for (const person of this.people) await this.connect(person, true)
    for (const line of await this.publishedNow()) this.published.add(line)
  }

  async connect(person: Person, isOnline: boolean): Promise<void> {
    if (person.isOnline === isOnline) return
    person.isOnline = isOnline
    const link = join(this.folder, `network of ${person.name}`)
    await (isOnline ? symlink(this.remote, link) : rm(link))
  }

  /** An approval has come through. What somebody had taken off again after an earlier one stays away. */
  expect(lines: Iterable<string>): void {
    for (const line of lines) {
      if (!this.takenOff.has(line)) this.due.add(line)
    }
  }

  /** Somebody takes lines off the base branch. Before their approval that is a trial's end, and they arrive all the same. */
  takeOff(lines: Iterable<string>): void {
    for (const line of lines) {
      if (this.due.delete(line)) this.takenOff.add(line)
    }
  }

  /** Somebody takes lines off the branch that they are worked on, so nobody waits for them. */
  giveUp(lines: Iterable<string>): void {
    for (const line of lines) {
      this.due.delete(line)
      this.takenOff.add(line)
    }
  }

  /** Somebody publishes what is on their base branch: they want it there, and nothing that is gone. */
  async publishByHand(push: () => Promise<void>): Promise<void> {
    const before = await this.publishedNow()
    await push()
    const after = await this.publishedNow()
    for (const line of after) this.published.add(line)
    this.takeOff([...before].filter(line => !after.has(line)))
  }

  newChange(folder: string, dice: Dice): Change {
    const number = ++this.changeCount
    return { line: `change ${number}`, file: `${folder}${dice.chance(0.4) ? 'list' : number}.txt` }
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
    const env = { ...process.env, ...this.later() }
    return (await execute('git', ['-C', path, ...args], { env })).stdout.trimEnd()
  }

  /** The commits that branches end with, by their whole names. */
  async tips(path: string): Promise<Map<string, string>> {
    const list = await this.git(path, 'for-each-ref', '--format=%(refname) %(objectname)')
    return new Map(list.split('\n').map(line => line.split(' ') as [string, string]))
  }

  /** All lines that the commit has, in whichever file. */
  linesAt(path: string, commit: string): Promise<Set<string>> {
    const known = this.lines.get(commit)
    if (known) return known
    const lines = this.git(path, 'grep', '-h', '-e', '', commit).then(text => new Set(text.split('\n')))
    this.lines.set(commit, lines)
    return lines
  }

  /** What the remote's base branch has. */
  async publishedNow(): Promise<Set<string>> {
    return this.linesAt(this.remote, await this.git(this.remote, 'rev-parse', 'main'))
  }

  /** Throws a `Fault` when somebody's work is gone, or something is published that nobody has approved. */
  async check(): Promise<void> {
    for (const line of await this.publishedNow()) {
      if (!this.approved.has(line) && !this.published.has(line)) {
        throw new Fault(`${line} is on the remote’s main, and nobody has approved it.`)
      }
    }
    await Promise.all(this.people.map(person => this.checkOwnWork(person)))
  }

  /** Throws a `Fault` when something still waits, though nothing is in its way. */
  async checkArrival(): Promise<void> {
    await this.check()
    const published = await this.publishedNow()
    const missing = [...this.due].filter(line => !published.has(line))
    if (missing.length) throw new Fault(`${missing.join(', ')} was approved, and isn’t on the remote’s main.`)
    for (const person of this.people) {
      const waiting = await this.waitingOnMainOf(person)
      if (!waiting.length) continue
      throw new Fault(`${waiting.join(', ')} waits on ${person.name}’s main, and no approval takes it along.`)
    }
  }

  /** What a person has on their own base branch, and the remote's still lacks. */
  async waitingOnMainOf({ path }: Person): Promise<string[]> {
    const published = await this.publishedNow()
    const lines = await this.linesAt(path, await this.git(path, 'rev-parse', 'main'))
    return [...lines].filter(line => !published.has(line) && !this.takenOff.has(line))
  }

  private async checkOwnWork({ name, path, loose, committed, workTree }: Person): Promise<void> {
    if (workTree && (await this.git(workTree, 'status', '--porcelain'))) {
      throw new Fault(`The branch in ${name}’s own work tree was moved, and the files there weren’t.`)
    }
    for (const { line, file } of loose) {
      const text = await readFile(join(path, file), 'utf8').catch(() => null)
      if (text !== `${line}\n`) throw new Fault(`${name}’s ${file} lay in the folder, and isn’t as it was.`)
    }

    const isFindable = await this.findableIn(path)
    for (const line of committed) {
      // What was published and taken off again is in the history of the base branch.
      if (isFindable(line) || this.takenOff.has(line)) continue
      throw new Fault(`${name}’s ${line} was committed, and is on no branch anymore.`)
    }
  }

  /** What people lose by their own git commands, as by a rebase, is no fault of the application. */
  async forgetLost({ path, committed }: Person): Promise<void> {
    const isFindable = await this.findableIn(path)
    for (const line of committed) {
      if (!isFindable(line)) committed.delete(line)
    }
  }

  /** Tells whether a person finds a line when they look at the branches in their clone. */
  private async findableIn(path: string): Promise<(line: string) => boolean> {
    const tips = [...(await this.tips(path))].flatMap(([ref, commit]) =>
      /^refs\/(heads|remotes)/.test(ref) ? commit : [],
    )
    const found = await Promise.all([...new Set(tips)].map(commit => this.linesAt(path, commit)))
    return line => found.some(lines => lines.has(line))
  }
}
