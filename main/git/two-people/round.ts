// One round of the random test: what two people and their applications do with one project, step by step.

import { howToMerge } from '../commands/how-to-merge'
import { killedAt, type Moment } from '../killed-for-tests'
import type { Answer } from './application'
import type { Orders, Place } from './application.fixture'
import { doByHand, followAdvice, hasAdvice, ON_BRANCH, ON_MAIN } from './by-hand'
import { nameOf } from './change'
import { Dice } from './dice'
import { type Phase, Pipeline, type Unit } from './pipeline'
import { type Merging, mergePullRequest } from './website'
import { Fault, type Person, type World } from './world'

const STEPS = 16
const KILLS = 0.05

/** The last git command at which the application may be killed. Most orders need fewer. */
const LAST_COMMAND = 12

/** At the end of a round, each person begins and approves something at most so many times. */
const LAST_TURNS = 4

type Step = (person: Person) => Promise<void>

export class Round {
  approvals = 0
  private readonly dice: Dice
  private readonly pipeline: Pipeline

  constructor(
    seed: number,
    private readonly world: World,
  ) {
    this.dice = new Dice(seed)
    this.pipeline = new Pipeline(`p${seed}`)
  }

  /** Gives what the application has done wrong, or null. */
  async play(): Promise<string | null> {
    try {
      for (let step = 0; step < STEPS; step++) {
        this.world.later(10)
        const person = this.dice.pick(this.world.people)
        await this.dice.pickWeighted(this.steps).call(this, person)
        await this.world.check()
      }
      await this.end()
      return null
    } catch (error) {
      if (error instanceof Fault) return error.message
      throw error
    }
  }

  private readonly steps: readonly (readonly [number, Step])[] = [
    [6, this.work],
    [8, this.approve],
    [8, this.doByHand],
    [1, this.startAnew],
    [1, this.sendBack],
    [2, this.changeNetwork],
  ]

  private async work(person: Person): Promise<void> {
    const unit = this.pipeline.unit()
    const change = this.world.newChange(unit.folder, this.dice)
    const story = `${person.name}’s agent writes ${nameOf(change)} on ${unit.branch}`
    const { value } = await this.order(person, story, 'work', unit, change)
    if (!value) return
    this.pipeline.goOn()
    if (unit.phase) unit.phase.hasBegun = true
    person.committed.add(change.line)
  }

  private async approve(person: Person): Promise<void> {
    const unit = this.pipeline.unit()
    const { local, remote } = await this.tipsOf(person, unit)
    // There is nothing to approve yet.
    if (unit.isSentBack || (!local && !remote)) return this.work(person)
    if (unit.phase) return this.approvePhase(person, unit, unit.phase)

    const named = await this.order(person, `${person.name} approves ${unit.branch}`, 'name', unit)
    if (!named.value) return
    const lines = await this.noteApproved(person, unit, named.value.shown)
    this.noteArriving(unit, lines, named.value.commits)
    await this.order(person, 'It is merged', 'merge', unit)
  }

  private async approvePhase(person: Person, unit: Unit, phase: Phase): Promise<void> {
    const choice = this.dice.pick<'here' | Merging>(['here', 'merge', 'squash', 'rebase'])
    let how = person.isOnline ? choice : 'here'
    const head = await this.order(person, `${person.name} looks at ${unit.branch}`, 'seePhase', unit)
    if (!head.value) return
    if (how !== 'here') {
      const pushed = await this.order(person, 'It is pushed', 'pushPhase', unit)
      if (pushed.value !== null) return
      // No pull request can be opened for what main has in its history already, as after a trial that was pushed.
      const isNew = await this.world.git(this.world.remote, 'rev-list', '-1', `main..${unit.branch}`)
      if (!isNew) how = 'here'
    }

    const named = await this.order(person, `${person.name} approves it`, 'name', unit)
    if (!named.value) return
    const lines = await this.noteApproved(person, unit, named.value.shown)
    if (how === 'here') {
      const merged = await this.order(person, 'It is merged here', 'mergePhase', unit, head.value)
      if (!merged.value) return
      phase.merged = { commit: merged.value, isPublished: false }
    } else {
      const commit = await mergePullRequest(this.world, unit.branch, how)
      if (!commit) {
        const sentence = `${unit.branch} conflicts with main. ${howToMerge('origin/main', unit.branch)}`
        this.world.tell(`${person.name} reads at the pull request: ${sentence}`)
        await this.resolve(sentence, person, unit)
        return
      }
      phase.merged = { commit, isPublished: true }
    }
    this.noteArriving(unit, lines, null)
    if (how !== 'here') await this.order(person, `Its pull request was merged (${how})`, 'settlePhase', unit)
  }

  private async doByHand(person: Person): Promise<void> {
    const unit = this.pipeline.unit()
    const { local, remote } = await this.tipsOf(person, unit)
    const deeds = local || remote ? [...ON_MAIN, ...ON_BRANCH] : ON_MAIN
    await doByHand(this.dice.pickWeighted(deeds), person, { world: this.world, dice: this.dice, unit })
  }

  private async startAnew(person: Person): Promise<void> {
    person.application.end()
    await this.order(person, `${person.name} starts the application anew`, 'takeUp', null)
  }

  private async sendBack(): Promise<void> {
    const stage = this.pipeline.sendBack()
    if (stage) this.world.tell(`The work is sent back to ${stage}.`)
  }

  private async changeNetwork(person: Person): Promise<void> {
    this.world.tell(`${person.name} has ${person.isOnline ? 'no network now' : 'a network again'}.`)
    await this.world.connect(person, !person.isOnline)
  }

  // ── The end ────────────────────────────────────────────────────────────────────────────────────────────────────

  /** Everybody has a network, and nobody is disturbed. Then nothing waits any longer, and the next stages begin and end. */
  private async end(): Promise<void> {
    const { people } = this.world
    for (const person of people) await this.world.connect(person, true)
    this.world.tell('Everybody has a network now, and nobody is disturbed any more.')
    this.isQuiet = true
    // This ends what has begun.
    await this.workAndApprove(this.dice.pick(people))
    // What people have committed on their main goes along with the next work that they begin themselves. When that main has a
    // conflict, they read it only then, or at the merge, and it is the work after that.
    for (let turn = 1; turn <= LAST_TURNS; turn++) {
      for (const person of people) await this.workAndApprove(person)
      const waiting = await Promise.all(people.map(person => this.world.waitingOnMainOf(person)))
      if (turn > 1 && !waiting.flat().length) break
    }

    const told = new Map<Person, string[]>()
    for (const person of [...people, ...people]) {
      const { value, error = '' } = await this.order(person, `${person.name} tries all again`, 'takeUp', null)
      told.set(person, value ?? [error])
    }
    await this.world.checkArrival()
    for (const [{ name }, [sentence]] of told) {
      if (sentence) throw new Fault(`${name} still reads: ${sentence}`)
    }
  }

  private async workAndApprove(person: Person): Promise<void> {
    const before = this.approvals
    const { branch } = this.pipeline.unit()
    await this.work(person)
    // There may be a conflict, and some merge the wrong branch first.
    for (let attempt = 1; attempt <= 3 && this.approvals === before; attempt++) await this.approve(person)
    if (this.approvals === before) throw new Fault(`${person.name} can’t approve ${branch}.`)
  }

  // ── How the steps are done ─────────────────────────────────────────────────────────────────────────────────────

  /** The application isn't killed any more. */
  private isQuiet = false

  /** Has a person's application do something, which may kill it. When a branch is in the way, they do what they are told. */
  private async order<N extends keyof Orders>(
    person: Person,
    story: string,
    name: N,
    unit: Unit | null,
    ...more: Parameters<Orders[N]> extends [unknown, ...infer M] ? M : never
  ): Promise<Answer<Awaited<ReturnType<Orders[N]>>>> {
    const { world, dice, pipeline } = this
    const place: Omit<Place, 'stage'> & Partial<Place> = {
      project: pipeline.project,
      checkout: { path: person.path, display: '~/shop' },
      ...(unit && { stage: unit.stage }),
      ...(unit?.phase && { phase: pipeline.targetOf(unit.phase) }),
    }
    // The services hear that a phase has begun. The round would have to guess whether they have.
    const isKilled = dice.chance(KILLS) && !this.isQuiet && unit?.phase?.hasBegun !== false
    const places = { folder: `${person.path} is killed`, checkout: person.path }
    const moment = dice.pick<Moment>(['before', 'after'])
    const kill = isKilled ? killedAt(dice.number(LAST_COMMAND), moment, places) : {}
    const env = { ...world.later(), ...kill }
    const answer = await person.application.order(name, place, env, ...(more as never))

    const told = toldBy(answer)
    world.tell(story + told)
    if (answer.killed) await this.startAnew(person)
    const isDealtWith = await this.doAsTold(told, person, unit ?? pipeline.unit())
    // An agent that has done its work doesn't do it twice.
    if (!isDealtWith || (name === 'work' && answer.value)) return answer
    return this.order(person, `${person.name} tries again`, name, unit, ...more)
  }

  /** Does what the application asks for in its sentence. False: it asks for nothing. */
  private async doAsTold(sentence: string, person: Person, unit: Unit): Promise<boolean> {
    if (person.workTree && sentence.includes('Switch to another branch there')) {
      await this.world.git(person.workTree, 'switch', '--quiet', '--detach')
      this.world.tell(`${person.name} switches to another branch there.`)
      return true
    }
    return hasAdvice(sentence) && this.resolve(sentence, person, unit)
  }

  /** False: git refuses, or the person had resolved the same before, and that has led nowhere. */
  private async resolve(sentence: string, person: Person, unit: Unit): Promise<boolean> {
    const { world, dice } = this
    const before = await world.tips(person.path)
    const deed = await followAdvice(sentence, person, { world, dice, unit }).catch(error => {
      world.tell(`${person.name} wants to do that, and git refuses: ${error.stderr}`)
      return null
    })
    if (!deed) return false
    world.tell(`${person.name} ${deed}.`)
    const after = await world.tips(person.path)
    return [...after].some(([ref, commit]) => before.get(ref) !== commit)
  }

  private async tipsOf({ path }: Person, { branch }: Unit) {
    const tips = await this.world.tips(path)
    return {
      local: tips.get(`refs/heads/${branch}`),
      remote: tips.get(`refs/remotes/origin/${branch}`),
      main: tips.get('refs/heads/main') ?? '',
    }
  }

  /**
   * All that the unit's branch has is approved now, here and on the remote, and so is what was shown. Answers these lines. People's
   * own work must have been shown.
   */
  private async noteApproved(
    person: Person,
    unit: Unit,
    shown: readonly { sha: string }[],
  ): Promise<Set<string>> {
    const { world } = this
    const shas = shown.map(({ sha }) => sha)
    const show = ['show', '--diff-merges=first-parent', '--format=', '--unified=0']
    const diff = shas.length ? await world.git(person.path, ...show, ...shas) : ''
    const changesOf = (sign: string) =>
      diff.split('\n').flatMap(line => (line.startsWith(`${sign}change `) ? line.slice(1) : []))
    const added = new Set(changesOf('+'))
    const { local, remote, main } = await this.tipsOf(person, unit)
    // Other commits may have brought a line back.
    const left = await world.linesAt(person.path, local ?? remote ?? main)
    world.takeOff(changesOf('-').filter(line => !left.has(line)))

    const published = await world.publishedNow()
    const onMain = await world.linesAt(person.path, main)
    // What was shown may be taken off again by another commit that was shown as well.
    const lines = new Set([...added].filter(line => onMain.has(line)))
    for (const tip of [local, remote]) {
      for (const line of tip ? await world.linesAt(person.path, tip) : []) {
        const isNews = world.byHand.has(line) && !world.approved.has(line) && !published.has(line)
        if (isNews && !added.has(line)) {
          // The branch still has it, and the merge leaves it out.
          if (world.takenOff.has(line)) continue
          throw new Fault(`${person.name} has approved ${line} with ${unit.branch}, and wasn’t shown it.`)
        }
        lines.add(line)
      }
    }
    for (const line of [...added, ...lines]) world.approved.add(line)
    return lines
  }

  /** The approval has come through. From now on these lines have to arrive. */
  private noteArriving(unit: Unit, lines: Iterable<string>, commits: string[] | null): void {
    this.approvals++
    this.world.expect(lines)
    this.pipeline.approve(unit, this.world.clock(), commits)
  }
}

/** How a story goes on with what the application has answered: what the user reads. */
function toldBy({ killed, error, value }: Answer<unknown>): string {
  if (killed) return ', and the application is killed.'
  const { told, shown } = Object(value) as { told?: string; shown?: { subject: string }[] }
  const sentences = [error, told, ...(Array.isArray(value) ? value : [])].filter(Boolean)
  // A commit is no sentence.
  if (typeof value === 'string' && value.includes(' ')) sentences.push(value)
  const subjects = shown?.length
    ? ` and is shown ${shown.map(({ subject }) => `“${subject}”`).join(', ')}`
    : ''
  return sentences.length ? `${subjects}, and reads: ${sentences.join(' ')}` : `${subjects}.`
}
