// For the tests of the stages: a project in the real services, its repository, a checkout that is cloned for real, and
// agents that do what a test has planned.

import { execFileSync } from 'node:child_process'
import { cpSync, mkdirSync, mkdtempSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { basename, extname, join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { expect, onTestFinished, vi } from 'vitest'
import { kindOf } from '../../common/stage-kinds'
import type { Role } from '../../services/accounts/tables'
import type { ModelServer } from '../../services/gateway/models'
import { startGitHub } from '../../test/doubles/github'
import { programDoubles } from '../../test/doubles/programs'
import { commitNow, registerReposHandlers, running } from '../git'
import { workTree } from '../git/for-tests'
import { setToken } from '../git/github'
import {
  approveStage,
  call,
  createArtifact,
  createProject,
  getAllRunLogs,
  getIdToken,
  getProject,
  listStageRuns,
  patchRun,
  startRun,
} from '../session'
import { must, testServices } from '../session/for-tests'
import type { NewProjectInput, Stage, StageKind } from '../session/records'
import { invite } from '../session/workspace/members'
import { defaultBrief } from './design/identity/brief'
import { IDENTITY_DIR } from './design/identity/document'
import { filesOf } from './design/identity/files'
import { DIRECTION } from './design/identity/fixtures'
import { PEN_FILE } from './design/pen-dev'
import { DESIGN_MD, renderInventory, SCREENS_FILE } from './design/screen-flow/inventory'

const FEATURES_DOCUMENT = `# PRODUCT.md — Shop

## Features

### Phase 1

#### Ticket sales

Sells tickets at the door.

- **Priority:** Must

## Backlog

Nothing in the backlog.
`

/** A folder with the programs and the home that a user has, which this process takes for its own. */
async function testMachine(onGitHub: boolean, ...agents: string[]) {
  const folder = mkdtempSync(join(tmpdir(), 'stages été '))
  const double = onGitHub
    ? await startGitHub({ folder: join(folder, 'github'), log: join(folder, 'github.jsonl') })
    : null
  const repository = await double?.addRepository('acme/shop', null)
  const programs = programDoubles(folder, agents)
  const home = programs.env.HOME!
  const commands = join(home, '.claude', 'commands')
  mkdirSync(commands, { recursive: true })
  for (const name of ['start', 'spec'])
    cpSync(join(import.meta.dirname, `../../vask/commands/${name}.md`), join(commands, `vask:${name}.md`))

  const remote = repository?.path ?? join(folder, 'shop.git')
  const env: Record<string, string> = {
    ...programs.env,
    GIT_CONFIG_GLOBAL: '/dev/null',
    GIT_CONFIG_NOSYSTEM: '1',
    ...double?.env,
  }
  const git = (...args: string[]) =>
    execFileSync('git', args, { env: { ...process.env, ...env }, stdio: 'pipe' })
  if (!repository) git('init', '--quiet', '--bare', '--initial-branch=main', remote)
  const seed = join(folder, 'seed')
  git('clone', '--quiet', remote, seed)
  const first = workTree(seed)
  first.git('config', 'user.name', 'Ines')
  first.git('config', 'user.email', 'ines@example.com')
  first.commit('README.md', 'A shop\n')
  first.git('push', '--quiet', 'origin', 'HEAD:main')
  const github = double && repository && { double, repository }
  return { ...programs, env, folder, home, seed: first, remote: workTree(remote), github }
}

const SPECS = '.vask/specs'

const IDENTITY = filesOf(DIRECTION, DIRECTION.tokens, defaultBrief('Shop')).map(({ fileName, content }) => [
  `${IDENTITY_DIR}/${fileName}`,
  content,
])

const TICKET_SALES = {
  id: 'ticket-sales',
  nodeId: 'frame-ticket-sales',
  name: 'Ticket sales',
  purpose: 'Sells at the door',
  features: ['ticket-sales'],
}

const DESIGN = {
  version: '2.20',
  children: [{ id: TICKET_SALES.nodeId, type: 'frame', name: TICKET_SALES.name, width: 1440, height: 900 }],
}

/** What an approved stage leaves behind, by its kind: files of the repository, which are its artifacts as well but for lists. */
const LEFT_BEHIND: Partial<Record<StageKind, Record<string, string>>> = {
  premise: {
    [`${SPECS}/brainstorm.md`]: '# Tickets\n',
    [`${SPECS}/SPEC.md`]: '# Tickets\n\n## Users\n\nSmall clubs.\n',
  },
  features: { [`${SPECS}/PRODUCT.md`]: FEATURES_DOCUMENT },
  visual_identity: Object.fromEntries(IDENTITY),
  screen_flow: {
    [SCREENS_FILE]: renderInventory({
      screens: [TICKET_SALES],
      flows: [{ id: 'sale', name: 'Sale', steps: [TICKET_SALES.id], features: TICKET_SALES.features }],
      gaps: [],
      components: [],
      breakpoints: [{ name: 'desktop', width: 1440 }],
    }),
    [PEN_FILE]: `${JSON.stringify(DESIGN, null, 2)}\n`,
    [DESIGN_MD]: '# Shop\n\n## Screens\n\n- Ticket sales\n',
  },
}

const TYPES: Record<string, string> = { '.svg': 'image/svg+xml', '.pen': 'application/json' }

/** Through the services' own rules, as if somebody had done it elsewhere. */
async function approved(stage: Stage, seed: ReturnType<typeof workTree>): Promise<void> {
  const { projectId, number, artifactName } = stage
  const kind = kindOf(stage)
  const files = (kind && LEFT_BEHIND[kind]) ?? {
    [`${SPECS}/${artifactName || `${kind}.md`}`]: `# ${stage.name}\n`,
  }
  const run = must(await startRun(projectId, number, { trigger: 'user' }))
  const artifactVersions = []
  for (const [path, content] of Object.entries(files)) {
    seed.write(path, content)
    if (path.endsWith('.json')) continue
    const contentType = TYPES[extname(path)] ?? 'text/markdown'
    const file = { stageNumber: number, fileName: basename(path), contentType, content }
    const { id } = must(await createArtifact(projectId, { ...file, producedByRunId: run.id }))
    artifactVersions.push({ artifactId: id, version: 1 })
  }
  must(await patchRun(run.id, { status: 'needs_review' }))
  must(await approveStage(projectId, number, { artifactVersions }))
}

const NOBODY = {
  catchUp: async () => {},
  followBase: async () => {},
  mirrorConnected: async () => {},
  mirrorDisconnected: async () => {},
}

export interface StagesInput extends Partial<NewProjectInput> {
  /** The stages before this one are approved, and their files are on the base branch. */
  upTo?: StageKind
  /** The repository is on GitHub, which the user is connected to. */
  github?: boolean
  /** The operator's, behind the gateway. */
  models?: ModelServer
}

/** Everything is gone when the test ends. */
export async function testStages({ upTo, github: onGitHub = false, models, ...input }: StagesInput = {}) {
  const services = await testServices({ models })
  const machine = await testMachine(onGitHub, 'claude')
  const { github } = machine
  for (const [name, value] of Object.entries(machine.env)) vi.stubEnv(name, value)
  if (github) {
    services.settings(github.double.env)
    const { access_token: accessToken, expires_in: expiresInSec } = github.double.issueToken()
    must(await setToken('github', { accessToken, expiresInSec }))
  }
  registerReposHandlers(NOBODY)
  must(
    await call('PUT', '/integrations/claude_code', {
      connectionType: 'cli',
      status: 'connected',
      config: {},
    }),
  )
  const project = must(
    await createProject({
      name: 'Shop',
      premise: 'Sell tickets at the door',
      source: {
        mode: 'create',
        repositoryName: 'acme/shop',
        repositoryUrl: github ? 'https://github.com/acme/shop' : pathToFileURL(machine.remote.path).href,
      },
      ...input,
    }),
  )
  const before = upTo ? project.stages.findIndex(stage => kindOf(stage) === upTo) : 0
  for (const stage of project.stages.slice(0, before)) await approved(stage, machine.seed)
  if (before > 0) {
    machine.seed.git('add', '--all')
    machine.seed.git('commit', '--quiet', '--message', 'Approve the stages before')
    machine.seed.git('push', '--quiet', 'origin', 'HEAD:main')
  }
  onTestFinished(async () => {
    // What waits to be committed, approved stages on their way to the base branch, and what is left of an application that
    // was killed.
    for (const { number } of project.stages) await commitNow(`${project.id}:${number}`)
    await vi.waitFor(() => expect(running()).toEqual([]), 20_000)
    await github?.double.close()
    vi.unstubAllEnvs()
    await rm(machine.folder, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 })
  })
  return {
    ...services,
    ...machine,
    id: project.id,
    /** What stands in the logs of a stage. */
    async log(stage: number): Promise<string[]> {
      const logs = must(await listStageRuns(project.id, stage)).map(async run =>
        must(await getAllRunLogs(run.id)),
      )
      return (await Promise.all(logs)).flat().map(({ text }) => text)
    },
    checkout: workTree(join(machine.home, 'Plovin', 'shop')),
    /** By whoever is signed in here. */
    async approve(kind: StageKind) {
      const { stages } = must(await getProject(project.id))
      await approved(stages.find(stage => kindOf(stage) === kind)!, machine.seed)
    },
    /** Another member of the workspace, with a computer of their own. The first one stays signed in here. */
    async colleague(email = 'ben@example.com', role: Role = 'product_builder') {
      must(await invite(email, role))
      await services.addPerson(email)
      await services.signIn(email)
      const token = (await getIdToken()) ?? ''
      await services.signIn('ines@example.com')
      const home = join(machine.folder, email)
      const userData = join(home, 'data')
      mkdirSync(userData, { recursive: true })
      cpSync(join(machine.home, '.claude'), join(home, '.claude'), { recursive: true })
      return { email, token, userData, env: { HOME: home }, checkout: workTree(join(home, 'Plovin', 'shop')) }
    },
  }
}

export type Colleague = Awaited<ReturnType<TestStages['colleague']>>

export type TestStages = Awaited<ReturnType<typeof testStages>>
