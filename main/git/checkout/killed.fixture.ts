// A project's work in its repository, in a process of its own, so that a test can end it the hard way. Each life does again
// what the application does after a start, and goes on from there.

import { existsSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { loadConfig, setConfig } from '../../core/config'
import type { Env } from '../../core/platform'
import { type Repositories, setRepositories } from '../checkout-types'
import { sha } from '../commands/sha'
import { commitFiles, commitStage } from '../stage-branches/commit'
import { landCommitOnBase } from '../stage-branches/land'
import { mergeStage } from '../stage-branches/merge'
import { noteOf } from '../stage-branches/notes'
import type { GitStage } from '../stage-branches/records'
import { hold } from './hold'
import { lockedGit } from './queue'

const folder = process.argv[2]!
const checkout = { path: join(folder, 'checkout'), display: 'shop' }
setConfig(loadConfig({ PLOVIN_SHELL_ENV: 'inherit' }))
setRepositories({
  getDefaults: async () => ({ branchPattern: 'stage-{stage}', deleteBranchAfterMerge: false }),
  findCheckout: async () => checkout,
  githubRepo: () => null,
  remoteEnv: async (_: string, env: Env) => env,
  remoteSettings: async () => ({}),
} as unknown as Repositories)

const stageOf = (number: number, kind: GitStage['kind']): GitStage => ({
  number,
  kind,
  name: kind ?? '',
  status: 'running',
  artifactName: '',
  gate: { approvedAt: null },
})
const premise = stageOf(1, 'premise')
const testing = stageOf(7, 'testing')
const project = { id: 'p1', facts: { branch: 'main' }, stages: [premise, testing] }
const target = (stage: GitStage) => ({ project, stage, checkout })

// The premise is written once, approved, and merged in each life.
const SPEC = '.vask/specs/SPEC.md'
const approvedMark = join(folder, 'approved')
if (!existsSync(approvedMark)) {
  for (const content of ['v1\n', 'v2\n']) {
    await commitFiles(target(premise), { subject: 'docs: the spec' }, [{ path: SPEC, content }])
  }
  writeFileSync(approvedMark, '')
}
Object.assign(premise, { status: 'done', gate: { approvedAt: new Date().toISOString() } })
await mergeStage(target(premise))

// The tests' stage commits a fix, which is copied to the base branch.
const fix = await hold(target(testing), {}, async tree => {
  await tree.guard('beside the fix', async () => writeFileSync(join(tree.path, 'fix.ts'), 'fixed\n'), [
    'fix.ts',
  ])
  await commitStage(target(testing), { subject: 'fix: the cart' }, { paths: ['fix.ts'] })
  return lockedGit(checkout, handle => sha(handle, 'HEAD'), { by: target(testing) })
})
await landCommitOnBase(target(testing), fix ?? '')

// Only a life that comes to its end writes this file. It stays empty when no stage has noted an error.
const errors = [1, 7].flatMap(number => noteOf('p1', number).error ?? [])
writeFileSync(join(folder, 'done'), errors.join('\n'))
