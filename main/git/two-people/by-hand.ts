// What people do to a repository themselves, with git, while their application works there, too.

import { readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { nameOf, writeChange } from './change'
import type { Dice } from './dice'
import type { Unit } from './pipeline'
import type { Person, World } from './world'

export interface Scene {
  world: World
  dice: Dice
  unit: Unit
}

type Git = (...args: string[]) => Promise<string>

/** One thing that a person does. Gives how the story goes on. When git refuses, they leave it at that. */
type Deed = (git: Git, person: Person, scene: Scene) => Promise<string>

type Deeds = readonly (readonly [number, Deed])[]

/** How often each comes, against the others. */
export const ON_MAIN: Deeds = [
  [4, commitOnMain],
  [2, pushMain],
  [2, pullMain],
  [2, amend],
  [1, takeOffApproved],
  [2, leaveFile],
]

/** What people do once there is something on the branch that is worked on. */
export const ON_BRANCH: Deeds = [
  [4, commitOnBranch],
  [2, rebaseBranch],
  [5, tryOut],
  [1, openWorkTree],
]

export async function doByHand(deed: Deed, person: Person, scene: Scene): Promise<void> {
  const { world } = scene
  const git = (...args: string[]) => world.git(person.path, ...args)
  try {
    world.tell(`${person.name} ${await deed(git, person, scene)}.`)
  } catch (error) {
    const reason = (error as { stderr?: string }).stderr?.trim().split('\n')[0]
    if (reason === undefined) throw error
    const what = deed.name.replace(/[A-Z]/g, letter => ` ${letter.toLowerCase()}`)
    world.tell(`${person.name} wants to ${what}, and git refuses: ${reason}`)
    for (const begun of ['merge', 'rebase', 'revert']) await git(begun, '--abort').catch(() => {})
  }
  await world.forgetLost(person)
}

async function commitOnMain(git: Git, person: Person, scene: Scene): Promise<string> {
  await git('switch', '--quiet', 'main')
  return `commits ${await commitChange(git, person, scene)} on main`
}

async function commitOnBranch(git: Git, person: Person, scene: Scene): Promise<string> {
  const { dice, unit } = scene
  await git('switch', '--quiet', unit.branch)
  const story = `commits ${await commitChange(git, person, scene)} on ${unit.branch}`
  if (!person.isOnline || dice.chance(0.5)) return story
  await pullAndPush(git, person, unit.branch)
  return `${story} and pushes it`
}

/** All that is on the base branch then is there because somebody wants that. */
async function pushMain(git: Git, person: Person, { world }: Scene): Promise<string> {
  await git('switch', '--quiet', 'main')
  await world.publishByHand(() => pullAndPush(git, person, 'main'))
  return 'pushes main'
}

async function pullMain(git: Git): Promise<string> {
  await git('switch', '--quiet', 'main')
  await git('pull', '--quiet', '--rebase', 'origin', 'main')
  return 'pulls main with a rebase'
}

async function rebaseBranch(git: Git, { path }: Person, { unit, world }: Scene): Promise<string> {
  await git('switch', '--quiet', unit.branch)
  const linesNow = async () => world.linesAt(path, await git('rev-parse', 'HEAD'))
  const before = await linesNow()
  await git('rebase', '--quiet', 'main')
  // Git leaves out what was tried out on main, also when it was taken off there again.
  const after = await linesNow()
  world.giveUp([...before].filter(line => !after.has(line)))
  return `rebases ${unit.branch} on main`
}

async function amend(git: Git, person: Person, scene: Scene): Promise<string> {
  const author = scene.dice.chance(0.5) ? ['--reset-author'] : []
  const change = await commitChange(git, person, scene, ['--amend', '--no-edit', ...author])
  return `amends the last commit on ${await git('branch', '--show-current')} with ${change} ${author}`.trim()
}

/** Somebody merges the work into their base branch before it is approved, and may take it off again. */
async function tryOut(git: Git, person: Person, { world, dice, unit }: Scene): Promise<string> {
  const how = dice.pick(['--no-ff', '--ff'])
  const end = dice.pick(['leaves it', 'resets main', 'takes it off in their own words', 'reverts that'])
  const story = `tries ${unit.branch} out on main (${how}) and ${end}`
  await git('switch', '--quiet', unit.branch)
  await git('switch', '--quiet', 'main')
  const before = await git('rev-parse', 'HEAD')
  await mergeBoth(git, person, how, unit.branch)
  if (end === 'leaves it') return story
  if (end === 'resets main') {
    await git('reset', '--quiet', '--keep', before)
    return story
  }
  const tried = await world.linesAt(person.path, await git('rev-parse', 'HEAD'))
  const left = await world.linesAt(person.path, before)
  const isMerge = (await git('rev-list', '--no-walk', '--merges', 'HEAD')) !== ''
  if (end === 'reverts that' && isMerge) {
    await git('revert', '--no-edit', '--mainline', '1', 'HEAD')
  } else {
    await git('restore', '--source', before, '--staged', '--worktree', ':/')
    await git('commit', '--quiet', '--allow-empty', '--message', 'Not yet')
  }
  world.takeOff([...tried].filter(line => !left.has(line)))
  return story
}

/** Somebody takes back what was approved, for everybody. */
async function takeOffApproved(git: Git, person: Person, { world }: Scene): Promise<string> {
  await git('switch', '--quiet', 'main')
  await git('pull', '--quiet', '--no-rebase', '--no-edit', 'origin', 'main')
  const [merge] = (
    await git('log', '--first-parent', '--merges', '--grep=^Merge stage', '--format=%H')
  ).split('\n')
  if (!merge) return 'finds nothing on main to take off'
  const linesNow = async () => world.linesAt(person.path, await git('rev-parse', 'HEAD'))
  const before = await linesNow()
  await git('revert', '--no-edit', '--mainline', '1', merge)
  const after = await linesNow()
  await world.publishByHand(() => pullAndPush(git, person, 'main'))
  // They may have added something to the merge, which only its revert has published.
  world.giveUp([...before].filter(line => !after.has(line)))
  return `takes ${await git('log', '-1', '--format=“%s”', merge)} off main again, and pushes that`
}

/** Somebody looks at the work in a folder of their own, beside the one in which the application works. */
async function openWorkTree(git: Git, person: Person, { unit }: Scene): Promise<string> {
  if (person.workTree) {
    await git('worktree', 'remove', '--force', person.workTree)
    person.workTree = null
    return 'removes their own work tree'
  }
  await git('switch', '--quiet', unit.branch)
  await git('switch', '--quiet', 'main')
  const folder = `${person.path}’s own`
  await git('worktree', 'add', '--quiet', folder, unit.branch)
  person.workTree = folder
  return `opens ${unit.branch} in a work tree of their own`
}

async function leaveFile(_: Git, person: Person, { world, dice }: Scene): Promise<string> {
  const { line } = world.newChange('', dice)
  const change = { line, file: `notes of ${line}.txt` }
  writeChange(person.path, change)
  person.loose.push(change)
  return `writes ${change.file}, and doesn’t commit it`
}

async function pullAndPush(git: Git, person: Person, branch: string): Promise<void> {
  await git('fetch', '--quiet', 'origin')
  const isThere = await git('ls-remote', 'origin', `refs/heads/${branch}`)
  if (isThere) await mergeBoth(git, person, `origin/${branch}`)
  await git('push', '--quiet', 'origin', branch)
}

/** Merges, and keeps what both sides have where they conflict. */
async function mergeBoth(git: Git, { path }: Person, ...args: string[]): Promise<void> {
  try {
    await git('merge', '--quiet', '--no-edit', ...args)
  } catch (error) {
    const files = await git('diff', '--name-only', '--diff-filter=U')
    if (!files) throw error
    for (const file of files.split('\n')) {
      const text = await readFile(join(path, file), 'utf8')
      await writeFile(join(path, file), text.replace(/^(<{7}|={7}|>{7}).*\n/gm, ''))
      await git('add', file)
    }
    await git('commit', '--quiet', '--no-edit')
  }
}

/** What the application asks people to do with git. */
const ADVICE = /“git switch (\S+)” and “git merge (?:--\S+ )*(\S+)”|“git push origin main”/

export const hasAdvice = (sentence: string): boolean => ADVICE.test(sentence)

/** Does what a person reads: mostly, they merge the one branch into the other. Gives how the story goes on. */
export async function followAdvice(sentence: string, person: Person, scene: Scene): Promise<string> {
  const { world, dice } = scene
  const git = (...args: string[]) => world.git(person.path, ...args)
  const [, branch, named = ''] = ADVICE.exec(sentence) ?? []
  if (!branch) return pushMain(git, person, scene)
  // Out of habit, some merge their own main, with all that they have committed there. Once git has nothing of it left
  // to merge, they do what they were told.
  const mergesOwnMain = named === 'origin/main' && branch !== 'main' && dice.chance(0.3)
  const isLeft = mergesOwnMain && (await git('rev-list', '-1', 'main', `^${branch}`)) !== ''
  const other = isLeft ? 'main' : named
  if (person.isOnline) await git('fetch', '--quiet')
  const linesNow = async () => world.linesAt(person.path, await git('rev-parse', 'HEAD'))
  // An agent that was killed may have left a file that git won't overwrite. People put such a thing aside, and leave their notes.
  await git('stash', 'push', '--quiet', '--include-untracked', '--', ':(exclude)notes of *')
  await git('switch', '--quiet', branch)
  const before = await linesNow()
  await mergeBoth(git, person, other)
  const after = await linesNow()
  // Somebody may have tried the same work out on main, and taken it off again. Git then takes it off here, too.
  world.giveUp([...before].filter(line => !after.has(line)))
  return `merges ${other} into ${branch}, and keeps both sides`
}

async function commitChange(
  git: Git,
  person: Person,
  { world, dice, unit }: Scene,
  how = ['--message', 'By hand'],
): Promise<string> {
  const change = world.newChange(unit.folder, dice)
  writeChange(person.path, change)
  await git('add', change.file)
  await git('commit', '--quiet', ...how)
  person.committed.add(change.line)
  world.byHand.add(change.line)
  return nameOf(change)
}
