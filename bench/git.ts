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

const FOLDERS = 500
const FILES_EACH = 100
/** In which the stage's branch differs from the base branch. */
const CHANGED = 500
const ROUNDS = 15
const GOAL = 1.5

const BRANCH = 'plovin/stage-02-features'
const UNFINISHED = '.vask/specs/features.json'

const folder = mkdtempSync(join(tmpdir(), 'bench-'))
const checkout = { path: join(folder, 'shop'), display: '~/Plovin/shop' }
const git = (...args: string[]) => execFileSync('git', ['-C', checkout.path, ...args], { stdio: 'pipe' })

function fill(): void {
  for (let at = 0; at < FOLDERS; at++) {
    mkdirSync(join(checkout.path, `src/${at}`), { recursive: true })
    for (let file = 0; file < FILES_EACH; file++) {
      writeFileSync(
        join(checkout.path, `src/${at}/${file}.ts`),
        `export const x${at}_${file} = ${at}\n`.repeat(20),
      )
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
  for (let at = 0; at < CHANGED; at++) {
    writeFileSync(join(checkout.path, `src/${at % FOLDERS}/0.ts`), 'changed\n')
  }
  git('add', '--all')
  git('commit', '--quiet', '--message', joinParagraphs('Work', trailers({ id: 'p1' }, stage)))
  git('push', '--quiet', '--set-upstream', 'origin', BRANCH)
}

function writeUnfinished(): void {
  mkdirSync(join(checkout.path, '.vask/specs'), { recursive: true })
  writeFileSync(join(checkout.path, UNFINISHED), '[]')
}

interface Case {
  name: string
  /** Before each round, not measured. */
  prepare: () => void
  typed: string[][]
}

const fetched = ['fetch', '--prune', 'origin']
const cases: Case[] = [
  {
    name: 'a new branch',
    prepare() {
      git('switch', '--quiet', '--force-create', BRANCH, 'main')
      git('switch', '--quiet', 'main')
      git('branch', '--quiet', '-D', BRANCH)
    },
    typed: [fetched, ['switch', '-C', BRANCH, 'main']],
  },
  {
    name: `back to a branch with ${CHANGED} other files`,
    prepare: () => git('switch', '--quiet', 'main'),
    typed: [fetched, ['switch', BRANCH]],
  },
  {
    name: 'the same with an unfinished file',
    prepare() {
      rmSync(join(checkout.path, UNFINISHED), { force: true })
      git('switch', '--quiet', 'main')
      writeUnfinished()
    },
    typed: [
      fetched,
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

const median = (times: number[]) => times.toSorted((a, b) => a - b)[Math.floor(times.length / 2)] ?? 0

async function timed(work: () => unknown): Promise<number> {
  const start = performance.now()
  await work()
  return performance.now() - start
}

async function measure({ name, prepare, typed }: Case): Promise<boolean> {
  const alone: number[] = []
  const entered: number[] = []
  // By turns, so that whatever else the machine does hits both.
  for (let round = 0; round < ROUNDS; round++) {
    prepare()
    alone.push(await timed(() => typed.forEach(args => void git(...args))))
    prepare()
    const told = new Promise(resolve => onState(resolve))
    entered.push(await timed(() => enterStage(target)))
    await told
  }
  const ratio = median(entered) / median(alone)
  const times = `git ${median(alone).toFixed(0)} ms, the application ${median(entered).toFixed(0)} ms`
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
  fill()
  console.log(`Entering a stage in a repository of ${FOLDERS * FILES_EACH} files:`)
  const [anew, ...back] = cases
  const results = [anew && (await measure(anew))]
  makeStageBranch()
  for (const each of back) results.push(await measure(each))
  if (results.includes(false)) {
    console.log(`\nMissed: at most ${GOAL} times what git needs.`)
    process.exitCode = 1
  }
} finally {
  rmSync(folder, { recursive: true, force: true })
}
