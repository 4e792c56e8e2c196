// How long the implementation stage takes from the end of one task to the agent's start on the next: everything but the
// agent itself, with a remote on this computer. `node bench/run.mjs build`

import { execFileSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { loadConfig, setConfig } from '../main/core/config'
import { setShell } from '../main/core/shell'
import { fakeShell } from '../main/core/testing/fake-shell'
import { registerReposHandlers } from '../main/git'
import { approveStage, call, createPhases, createProject, patchRun, startRun } from '../main/session'
import { setIdTokenSource } from '../main/session/id-token'
import { must } from '../main/session/testing'
import { drive } from '../main/stages/build/drives'
import { store } from '../main/stages/build/phases/store'
import { isIdle } from '../main/stages/common/work'
import { firstPerson, serverProcess } from '../services/testing-process'
import { programDoubles } from '../test/doubles/programs'

const TASKS = 10
const FILES = 5000
const GOAL_MS = 3000
const LONGEST_MS = 10 * 60_000

const folder = mkdtempSync(join(tmpdir(), 'bench-'))
const remote = join(folder, 'shop.git')
const programs = programDoubles(folder, ['claude'])
Object.assign(process.env, programs.env, { GIT_CONFIG_GLOBAL: '/dev/null' })
const git = (...args: string[]) => execFileSync('git', args, { stdio: 'pipe' })

function fillRemote(): void {
  const seed = join(folder, 'seed')
  git('init', '--quiet', '--bare', '--initial-branch=main', remote)
  git('clone', '--quiet', remote, seed)
  for (let at = 0; at < FILES; at++) {
    if (at % 100 === 0) mkdirSync(join(seed, `src/${at / 100}`), { recursive: true })
    writeFileSync(join(seed, `src/${Math.floor(at / 100)}/${at}.ts`), `export const x${at} = ${at}\n`)
  }
  git('-C', seed, 'add', '--all')
  git('-C', seed, '-c', 'user.name=Ines', '-c', 'user.email=ines@example.com', 'commit', '-qm', 'Begin')
  git('-C', seed, 'push', '--quiet', 'origin', 'HEAD:main')
}

const { log } = console
const server = await serverProcess(join(folder, 'services'))
try {
  fillRemote()
  mkdirSync(join(folder, 'data'))
  const { authorization = '' } = await firstPerson(server.addresses)
  setShell(fakeShell(join(folder, 'data')))
  setConfig(loadConfig({ ...server.addresses, PLOVIN_SHELL_ENV: 'inherit' }))
  setIdTokenSource(async () => authorization.replace('Bearer ', ''))
  const nobody = async () => {}
  registerReposHandlers({ catchUp: nobody, mirrorConnected: nobody, mirrorDisconnected: nobody })
  const connection = { connectionType: 'cli', status: 'connected', config: {} }
  must(await call('PUT', '/integrations/claude_code', connection))
  const source = {
    mode: 'create',
    repositoryName: 'acme/shop',
    repositoryUrl: pathToFileURL(remote).href,
  } as const
  const { id } = must(await createProject({ name: 'Shop', premise: 'Sell tickets', source }))
  for (const number of [1, 2, 3, 4, 5]) {
    const run = must(await startRun(id, number, { trigger: 'user' }))
    must(await patchRun(run.id, { status: 'needs_review' }))
    must(await approveStage(id, number, {}))
  }
  const features = Array.from({ length: TASKS }, (_, at) => `Feature ${at + 1}`)
  const phase = { number: 1, name: 'Shop', weeks: 1, features, exitCriteria: [], risks: [] }
  must(await createPhases(id, { phases: [phase] }))

  // What the work says of itself is no figure.
  console.log = () => {}
  const r = must(await store.recordOf(id))
  drive(r)
  if (!(await isIdle(r, LONGEST_MS)) || r.error) throw new Error(r.error ?? 'The build takes too long.')
  const ends = r.events.filter(event => event.type === 'task-end')
  const gaps = ends.slice(1).map((end, at) => {
    const whole = Date.parse(end.ts) - Date.parse(ends[at]!.ts)
    return whole - end.durationMs
  })
  const median = gaps.toSorted((one, other) => one - other)[gaps.length >> 1] ?? Number.NaN
  log(
    `${ends.length} tasks, ${FILES} files: ${median.toFixed()} ms a task besides the agent (goal ${GOAL_MS})`,
  )
  if (!(median < GOAL_MS)) process.exitCode = 1
} finally {
  await server.kill()
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
}
process.exit()
