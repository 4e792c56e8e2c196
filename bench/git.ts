// What entering a stage's branch costs in a large repository, next to the git commands that a person would type for the
// same. `node bench/run.mjs git`

import { execFileSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { loadConfig, setConfig } from '../main/core/config'
import { type RepositoryDefaults, setRepositories } from '../main/git/checkout-types'
import { enterStage } from '../main/git/stage-branches/enter'
import { onState } from '../main/git/stage-branches/listeners'
import { joinParagraphs, trailers } from '../main/git/stage-branches/names'
import type { GitStage } from '../main/git/stage-branches/records'
import { median, timed } from './figures'

const FOLDERS = 500
const FILES_PER_FOLDER = 100
/** The number of files in which the stage's branch differs from the base branch. */
const CHANGED_FILES = 500
const ROUNDS = 15
/** How many times as long as git alone the application may take. */
const GOAL = 1.5

const BRANCH = 'plovin/stage-02-features'
/** A file that an agent has written and nobody has committed yet. */
const UNFINISHED = '.vask/specs/features.json'

const folder = mkdtempSync(join(tmpdir(), 'bench-'))
const checkout = { path: join(folder, 'shop'), display: '~/Plovin/shop' }
const git = (...args: string[]) => execFileSync('git', ['-C', checkout.path, ...args], { stdio: 'pipe' })

function makeRepository(): void {
  for (let number = 0; number < FOLDERS; number++) {
    const sources = join(checkout.path, `src/${number}`)
    mkdirSync(sources, { recursive: true })
    for (let file = 0; file < FILES_PER_FOLDER; file++) {
      const line = `export const x${number}_${file} = ${number}\n`
      writeFileSync(join(sources, `${file}.ts`), line.repeat(20))
    }
  }

  execFileSync('git', ['init', '--quiet', '--bare', '--initial-branch=main', join(folder, 'remote.git')])
  execFileSync('git', ['init', '--quiet', '--initial-branch=main', checkout.path])
  git('config', 'user.name', 'Ines')
  git('config', 'user.email', 'ines@example.com')
  git('remote', 'add', 'origin', '../remote.git')
  git('add', '--all')
  git('commit', '--quiet', '--message', 'Begin')
  git('push', '--quiet', '--set-upstream', 'origin', 'main')
}

function makeStageBranch(): void {
  git('switch', '--quiet', '--force-create', BRANCH)
  for (let number = 0; number < CHANGED_FILES; number++) {
    writeFileSync(join(checkout.path, `src/${number % FOLDERS}/0.ts`), 'changed\n')
  }
  git('add', '--all')
  git('commit', '--quiet', '--message', joinParagraphs('Work', trailers({ id: 'p1' }, stage)))
  git('push', '--quiet', '--set-upstream', 'origin', BRANCH)
}

function writeUnfinishedFile(): void {
  mkdirSync(join(checkout.path, '.vask/specs'), { recursive: true })
  writeFileSync(join(checkout.path, UNFINISHED), '[]')
}

interface Case {
  name: string
  /** Puts the checkout back before each round. Its time doesn't count. */
  prepare: () => void
  /** The git commands that a person would type. */
  commands: string[][]
}

const FETCH = ['fetch', '--prune', 'origin']

const newBranch: Case = {
  name: 'a new branch',
  prepare() {
    git('switch', '--quiet', '--force-create', BRANCH, 'main')
    git('switch', '--quiet', 'main')
    git('branch', '--quiet', '-D', BRANCH)
  },
  commands: [FETCH, ['switch', '-C', BRANCH, 'main']],
}

/** They begin on the base branch, and need the stage's branch to be there. */
const existingBranch: Case[] = [
  {
    name: `back to a branch with ${CHANGED_FILES} other files`,
    prepare: () => git('switch', '--quiet', 'main'),
    commands: [FETCH, ['switch', BRANCH]],
  },
  {
    name: 'the same with an unfinished file',
    prepare() {
      rmSync(join(checkout.path, UNFINISHED), { force: true })
      git('switch', '--quiet', 'main')
      writeUnfinishedFile()
    },
    commands: [
      FETCH,
      ['stash', 'push', '--include-untracked', '--', UNFINISHED],
      ['switch', BRANCH],
      ['stash', 'pop'],
    ],
  },
]

const stage: GitStage = {
  number: 2,
  name: 'features',
  kind: 'features',
  status: 'not_started',
  artifactName: '',
  gate: { approvedAt: null },
}
const target = { project: { id: 'p1', facts: { branch: 'main' }, stages: [stage] }, stage, checkout }

/** Answers whether the application reached the goal. */
async function measure({ name, prepare, commands }: Case): Promise<boolean> {
  const gitTimes: number[] = []
  const applicationTimes: number[] = []
  // By turns, so that whatever else the machine does hits both.
  for (let round = 0; round < ROUNDS; round++) {
    prepare()
    gitTimes.push(await timed(() => commands.forEach(args => void git(...args))))

    prepare()
    // It goes on with git for a moment after the stage has been entered, which must not slow the next round.
    const announcement = new Promise(resolve => onState(resolve))
    applicationTimes.push(await timed(() => enterStage(target)))
    await announcement
  }
  const gitMs = median(gitTimes)
  const applicationMs = median(applicationTimes)
  const ratio = applicationMs / gitMs
  const times = `git ${gitMs.toFixed(0)} ms, the application ${applicationMs.toFixed(0)} ms`
  console.log(`  ${name.padEnd(38)} ${times}: ${ratio.toFixed(2)} times`)
  return ratio <= GOAL
}

try {
  setConfig(loadConfig({ PLOVIN_SHELL_ENV: 'inherit' }))
  setRepositories({
    getDefaults: async () => ({ branchPattern: '', deleteBranchAfterMerge: false }) as RepositoryDefaults,
    findCheckout: async () => checkout,
    ensureCheckout: async () => ({ ok: true, checkout, how: 'existing' }),
    cloneAnew: async () => {},
    gitToken: async () => null,
    githubRepo: () => null,
    remoteSettings: async () => ({}),
    remoteEnv: async (_, env) => env,
  })
  makeRepository()
  console.log(`Entering a stage in a repository of ${FOLDERS * FILES_PER_FOLDER} files:`)
  const results = [await measure(newBranch)]
  makeStageBranch()
  for (const each of existingBranch) results.push(await measure(each))
  if (results.includes(false)) {
    console.log(`\nMissed: at most ${GOAL} times what git needs.`)
    process.exitCode = 1
  }
} finally {
  rmSync(folder, { recursive: true, force: true })
}
