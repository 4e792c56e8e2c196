// One round of the random test: what two people and their applications do with one project, step by step.

import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { GitProject } from '../index'
import { killedAt } from '../killed-for-tests'
import type { PhaseTarget } from '../phase-branches/records'
import type { Answer } from './application'
import type { Orders, Place } from './application.fixture'
import { Fault, type Person, type World } from './world'

const STEPS = 16

/** Each stage's documents have a folder of their own. The implementation is built in phases. */
const STAGES = [
  { kind: 'visual_identity', name: 'Identity', folder: '.vask/identity/' },
  { kind: 'screen_flow', name: 'Screens', folder: '.vask/design/' },
  { kind: 'implementation', name: 'Build', folder: 'src/' },
  { kind: 'testing', name: 'Tests', folder: 'src/' },
] as const

const PHASES = ['Basics', 'Orders']

interface Phase {
  number: number
  name: string
  /** Its last commit, once it has begun. */
  tip: string | null
  merged: { commit: string; isPublished: boolean } | null
}

/** What is worked on now: a stage, or a phase of one. */
interface Unit {
  stage: number
  branch: string
  folder: string
  phase: Phase | null
}

/** Numbers from 0 to 1 that are the same for the same seed. */
function randomOf(seed: number): () => number {
  let state = seed
  return () => {
    state = (state + 0x6d2b79f5) | 0
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state)
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32
  }
}

export class Round {
  approvals = 0
  private files = 0
  private readonly random: () => number
  private readonly project: GitProject
  private phases: Phase[] = []

  constructor(
    seed: number,
    private readonly world: World,
  ) {
    this.random = randomOf(seed)
    this.project = { id: `p${seed}`, facts: { branch: 'main' }, stages: [] }
    this.beginIteration()
  }

  /** Gives what the application has done wrong, or null. */
  async play(): Promise<string | null> {
    try {
      for (let step = 0; step < STEPS; step++) {
        this.world.later(10)
        await this.step(this.pick(this.world.people))
        await this.world.check()
      }
      await this.end()
      return null
    } catch (error) {
      if (error instanceof Fault) return error.message
      throw error
    }
  }

  // ── What the services know ─────────────────────────────────────────────────────────────────────────────────────

  private beginIteration(): void {
    this.project.stages = STAGES.map(({ kind, name }, index) => ({
      number: index + 1,
      name,
      kind,
      status: 'not_started',
      artifactName: '',
      gate: { approvedAt: null },
    }))
    this.phases = PHASES.map((name, index) => ({ number: index + 1, name, tip: null, merged: null }))
  }

  private unit(): Unit {
    if (this.project.stages.every(({ status }) => status === 'done')) {
      this.world.tell('The next iteration begins.')
      this.beginIteration()
    }
    const stage = this.project.stages.find(({ status }) => status !== 'done')!
    const { folder, kind, name } = STAGES[stage.number - 1]!
    const phase = kind === 'implementation' ? this.phases.find(({ merged }) => !merged)! : null
    const slug = (phase ? `phase ${phase.number} ${phase.name}` : name).toLowerCase().replaceAll(' ', '-')
    return { stage: stage.number, branch: `plovin/stage-0${stage.number}-${slug}`, folder, phase }
  }

  /** From now on these files have to arrive. */
  private approve({ stage: number, phase }: Unit, files: Iterable<string>, commits: string[] | null): void {
    this.approvals++
    this.world.expect(files)
    if (phase && this.phases.some(({ merged }) => !merged)) return
    const stage = this.project.stages[number - 1]!
    stage.status = 'done'
    stage.gate = { approvedAt: this.world.clock(), commits }
  }

  // ── The steps ──────────────────────────────────────────────────────────────────────────────────────────────────

  private async step(person: Person): Promise<void> {
    const steps: [number, (person: Person) => Promise<void>][] = [
      [6, this.work],
      [8, this.approveUnit],
      [1, this.takeUp],
      [2, this.commitOnMain],
      [2, this.commitOnBranch],
      [1, this.pushMain],
      [1, this.pullMain],
      [1, this.rebaseBranch],
      [1, this.amend],
      [2, this.tryOut],
      [1, this.layFile],
      [1, this.changeNetwork],
    ]
    let choice = this.random() * steps.reduce((sum, [weight]) => sum + weight, 0)
    for (const [weight, step] of steps) {
      choice -= weight
      if (choice < 0) return step.call(this, person)
    }
  }

  private async work(person: Person): Promise<void> {
    const unit = this.unit()
    const file = this.newFile(unit.folder)
    const answer = await this.order(
      person,
      `${person.name}’s agent writes ${file} on ${unit.branch}`,
      'work',
      unit,
      [file],
    )
    if (!answer.value) return
    if (unit.phase && answer.value.commit) unit.phase.tip = answer.value.commit
    person.committed.add(file)
  }

  private async approveUnit(person: Person): Promise<void> {
    const unit = this.unit()
    const { local, remote } = await this.tipsOf(person, unit)
    // There is nothing to approve yet.
    if (!local && !remote) return this.work(person)
    if (unit.phase) return this.approvePhase(person, unit, unit.phase)

    const named = await this.order(person, `${person.name} approves ${unit.branch}`, 'name', unit)
    if (!named.value) return
    const files = await this.noteApproved(person, unit, named.value.shown)
    this.approve(unit, files, named.value.commits)
    await this.order(person, 'and it is merged', 'merge', unit)
  }

  private async approvePhase(person: Person, unit: Unit, phase: Phase): Promise<void> {
    const how = this.pick(['here', 'merge', 'squash', 'rebase'] as const)
    const head = await this.order(person, `${person.name} looks at ${unit.branch}`, 'seePhase', unit)
    if (!head.value) return
    if (how !== 'here') {
      const pushed = await this.order(person, 'has it pushed', 'pushPhase', unit)
      if (pushed.value !== null) return
    }

    const named = await this.order(person, 'approves it', 'name', unit)
    if (!named.value) return
    const files = await this.noteApproved(person, unit, named.value.shown)
    if (how === 'here') {
      const merged = await this.order(person, 'and it is merged here', 'mergePhase', unit, head.value)
      if (!merged.value) return
      phase.merged = { commit: merged.value, isPublished: false }
    } else {
      const commit = await this.mergeOnRemote(unit.branch, how)
      phase.merged = { commit, isPublished: true }
      await this.order(person, `and its pull request is merged (${how})`, 'settlePhase', unit)
    }
    this.approve(unit, files, [])
  }

  private async takeUp(person: Person): Promise<void> {
    person.application.end()
    await this.order(person, `${person.name} starts the application anew`, 'takeUp', null)
  }

  private async commitOnMain(person: Person): Promise<void> {
    await this.byHand(person, 'commits on main', async git => {
      await git('switch', '--quiet', 'main')
      return this.commitFile(person, git)
    })
  }

  private async commitOnBranch(person: Person): Promise<void> {
    const { branch } = this.unit()
    const pushes = this.chance(0.5)
    await this.byHand(person, `commits on ${branch}${pushes ? ' and pushes it' : ''}`, async git => {
      await git('switch', '--quiet', branch)
      const file = await this.commitFile(person, git)
      if (pushes) await this.pullAndPush(branch, git)
      return file
    })
  }

  private async pushMain(person: Person): Promise<void> {
    const { world } = this
    await this.byHand(person, 'pushes main', async git => {
      const before = await world.publishedNow()
      await git('switch', '--quiet', 'main')
      await this.pullAndPush('main', git)
      const after = await world.publishedNow()
      for (const file of after) world.published.add(file)
      world.takeOff([...before].filter(file => !after.has(file)))
    })
  }

  private async pullMain(person: Person): Promise<void> {
    await this.byHand(person, 'pulls main with a rebase', async git => {
      await git('switch', '--quiet', 'main')
      await git('pull', '--quiet', '--rebase', 'origin', 'main')
    })
  }

  private async rebaseBranch(person: Person): Promise<void> {
    const { branch } = this.unit()
    await this.byHand(person, `rebases ${branch} on main`, async git => {
      await git('switch', '--quiet', branch)
      const before = await this.world.filesAt(person.path, await git('rev-parse', 'HEAD'))
      await git('rebase', '--quiet', 'main')
      const after = await this.world.filesAt(person.path, await git('rev-parse', 'HEAD'))
      // Git leaves out what main has had for a trial. Nobody leaves it at that.
      if ([...before].some(file => !after.has(file))) await git('reset', '--quiet', '--keep', 'ORIG_HEAD')
    })
  }

  private async amend(person: Person): Promise<void> {
    const author = this.chance(0.5) ? ['--reset-author'] : []
    await this.byHand(person, ['amends the last commit', ...author].join(' '), git =>
      this.commitFile(person, git, ['--amend', '--no-edit', ...author]),
    )
  }

  /** Somebody merges the work into their base branch before it is approved, and may take it off again. */
  private async tryOut(person: Person): Promise<void> {
    const { branch } = this.unit()
    const merge = this.pick(['--no-ff', '--ff'])
    const takesOff = this.pick(['and leaves it', 'and resets main', 'and reverts that'] as const)
    await this.byHand(person, `tries ${branch} out on main (${merge}) ${takesOff}`, async git => {
      await git('switch', '--quiet', 'main')
      const before = await git('rev-parse', 'HEAD')
      await git('merge', '--quiet', '--no-edit', merge, branch)
      if (takesOff === 'and resets main') await git('reset', '--quiet', '--keep', before)
      if (takesOff !== 'and reverts that') return
      const tried = await git('diff', '--name-only', before, 'HEAD')
      if (!tried) return
      await git('restore', '--source', before, '--staged', '--worktree', ':/')
      await git('commit', '--quiet', '--message', 'Not yet')
      this.world.takeOff(tried.split('\n'))
    })
  }

  private async layFile(person: Person): Promise<void> {
    const file = this.newFile('notes-')
    this.world.tell(`${person.name} writes ${file} and doesn’t commit it.`)
    await writeFile(join(person.path, file), `${file}\n`)
    person.loose.add(file)
  }

  private async changeNetwork(person: Person): Promise<void> {
    this.world.tell(`${person.name} has ${person.isOnline ? 'no network now' : 'a network again'}.`)
    await this.world.connect(person, !person.isOnline)
  }

  // ── The end ────────────────────────────────────────────────────────────────────────────────────────────────────

  /** Everybody has a network again. Then nothing may wait any longer, and the next stage can begin and end. */
  private async end(): Promise<void> {
    const { people } = this.world
    for (const person of people) await this.world.connect(person, true)
    this.world.tell('Everybody has a network, and nobody is disturbed any more.')
    await this.arrive()
    const person = this.pick(people)
    const before = this.approvals
    await this.work(person)
    await this.approveUnit(person)
    if (this.approvals === before) throw new Fault(`${person.name} can’t approve ${this.unit().branch}.`)
    await this.arrive()
  }

  private async arrive(): Promise<void> {
    const told = new Map<Person, string[]>()
    for (const person of [...this.world.people, ...this.world.people]) {
      const answer = await this.order(person, `${person.name} tries all again`, 'takeUp', null)
      told.set(person, answer.value ?? [answer.error ?? 'The application has ended.'])
    }
    await this.world.check()
    const published = await this.world.publishedNow()
    const missing = [...this.world.due].filter(file => !published.has(file))
    if (missing.length) throw new Fault(`${missing.join(', ')} was approved, and isn’t on the remote’s main.`)
    for (const [{ name }, sentences] of told) {
      if (sentences.length) throw new Fault(`${name} still reads: ${sentences[0]}`)
    }
  }

  // ── How the steps are done ─────────────────────────────────────────────────────────────────────────────────────

  private readonly chance = (probability: number) => this.random() < probability
  private readonly pick = <T>(choices: readonly T[]): T =>
    choices[Math.floor(this.random() * choices.length)]!
  private readonly newFile = (folder: string) => `${folder}${++this.files}.txt`

  private async order<N extends keyof Orders>(
    person: Person,
    story: string,
    name: N,
    unit: Unit | null,
    ...more: Parameters<Orders[N]> extends [unknown, ...infer M] ? M : never
  ): Promise<Answer<Awaited<ReturnType<Orders[N]>>>> {
    const phase: PhaseTarget['phase'] | undefined = unit?.phase
      ? {
          number: unit.phase.number,
          name: unit.phase.name,
          isNew: !unit.phase.tip,
          earlierPhases: this.phases.flatMap(({ merged, ...earlier }) =>
            merged ? { ...earlier, ...merged } : [],
          ),
        }
      : undefined
    const place: Omit<Place, 'stage'> & Partial<Place> = {
      project: this.project,
      checkout: { path: person.path, display: '~/shop' },
      ...(unit && { stage: unit.stage }),
      ...(phase && { phase }),
    }
    const { world } = this
    const kill = this.chance(0.05)
      ? killedAt(1 + Math.floor(this.random() * 12), this.pick(['before', 'after'] as const), {
          folder: `${person.path} is killed`,
          checkout: person.path,
        })
      : {}
    const answer = await person.application.order(
      name,
      place,
      { ...world.later(), ...kill },
      ...(more as never),
    )
    world.tell(story + this.outcome(answer))
    if (answer.killed) await this.takeUp(person)
    return answer
  }

  private outcome({ killed, error, value }: Answer<unknown>): string {
    if (killed) return ', and the application is killed.'
    if (error) return `, and reads: ${error}`
    const told = JSON.stringify(value, (key, entry) =>
      key === 'commits' || key === 'sha' ? undefined : entry,
    )
    return !told || /^(null|\[\]|"[0-9a-f]{40}")$/.test(told) ? '.' : `: ${told}`
  }

  /** Runs a person's own git commands. When git refuses one, they leave it at that. */
  private async byHand(
    { name, path }: Person,
    story: string,
    work: (git: (...args: string[]) => Promise<string>) => Promise<unknown>,
  ): Promise<void> {
    const git = (...args: string[]) => this.world.git(path, ...args)
    try {
      const file = await work(git)
      this.world.tell(`${name} ${story}${file ? `: ${file}` : ''}.`)
    } catch (error) {
      const reason = (error as { stderr?: string }).stderr?.trim().split('\n')[0]
      if (reason === undefined) throw error
      this.world.tell(`${name} ${story}, but git refuses: ${reason}`)
      for (const begun of ['merge', 'rebase']) await git(begun, '--abort').catch(() => {})
    }
  }

  private async pullAndPush(branch: string, git: (...args: string[]) => Promise<string>): Promise<void> {
    const isThere = await git('ls-remote', 'origin', `refs/heads/${branch}`)
    if (isThere) await git('pull', '--quiet', '--no-rebase', '--no-edit', 'origin', branch)
    await git('push', '--quiet', 'origin', branch)
  }

  private async commitFile(
    person: Person,
    git: (...args: string[]) => Promise<string>,
    how = ['--message', 'By hand'],
  ): Promise<string> {
    const file = this.newFile('by-hand-')
    await writeFile(join(person.path, file), `${file}\n`)
    await git('add', file)
    await git('commit', '--quiet', ...how)
    person.committed.add(file)
    this.world.byHand.add(file)
    return file
  }

  private async tipsOf({ path }: Person, { branch }: Unit) {
    const tips = await this.world.tips(path)
    return { local: tips.get(`refs/heads/${branch}`), remote: tips.get(`refs/remotes/origin/${branch}`) }
  }

  /**
   * All that the unit's branch has is approved now, here and on the remote, and so is what was shown. Answers these files. People's
   * own work must have been shown.
   */
  private async noteApproved(
    person: Person,
    unit: Unit,
    shown: readonly { sha: string }[],
  ): Promise<Set<string>> {
    const { world } = this
    const shas = shown.map(({ sha }) => sha)
    const show = ['show', '--diff-merges=first-parent', '--no-renames', '--name-status', '--format=']
    const list = shas.length ? await world.git(person.path, ...show, ...shas) : ''
    const shownFiles = new Set<string>()
    for (const line of list.split('\n').filter(Boolean)) {
      const [how, file = ''] = line.split('\t')
      if (how === 'D') world.takeOff([file])
      else shownFiles.add(file)
    }

    const files = new Set(shownFiles)
    const published = await world.publishedNow()
    const { local, remote } = await this.tipsOf(person, unit)
    for (const tip of [local, remote]) {
      for (const file of tip ? await world.filesAt(person.path, tip) : []) {
        const isNews = !world.approved.has(file) && !published.has(file)
        if (isNews && world.byHand.has(file) && !shownFiles.has(file)) {
          throw new Fault(`${person.name} has approved ${file} with ${unit.branch}, and wasn’t shown it.`)
        }
        files.add(file)
      }
    }
    for (const file of files) world.approved.add(file)
    return files
  }

  /** Merges the branch as the remote's web site does. Gives the commit that the base branch ends with then. */
  private async mergeOnRemote(branch: string, how: 'merge' | 'squash' | 'rebase'): Promise<string> {
    const git = (...args: string[]) => this.world.git(this.world.website, ...args)
    await git('fetch', '--quiet')
    await git('switch', '--quiet', '--force-create', 'main', 'origin/main')
    const message = ['--message', `Merge the pull request of ${branch}`]
    if (how === 'merge') await git('merge', '--quiet', '--no-ff', ...message, `origin/${branch}`)
    if (how === 'squash') {
      await git('merge', '--quiet', '--squash', `origin/${branch}`)
      await git('commit', '--quiet', '--allow-empty', ...message)
    }
    if (how === 'rebase') {
      await git('switch', '--quiet', '--detach', `origin/${branch}`)
      const before = await this.world.filesAt(this.world.website, await git('rev-parse', 'HEAD'))
      await git('rebase', '--quiet', 'main')
      const after = await this.world.filesAt(this.world.website, await git('rev-parse', 'HEAD'))
      // Git leaves out what somebody has added to a merge. Nobody leaves it at that.
      if ([...before].some(file => !after.has(file))) return this.mergeOnRemote(branch, 'merge')
    }
    await git('push', '--quiet', 'origin', 'HEAD:main')
    return git('rev-parse', 'HEAD')
  }
}
