// For the tests of the stages: a project in the real services, its repository, a checkout that is cloned for real, and
// agents that do what a test has planned.

import { cpSync, mkdirSync, mkdtempSync, readFileSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { basename, extname, join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { expect, onTestFinished, vi } from 'vitest'
import type { Role } from '../../common/roles'
import { kindOf } from '../../common/stage-kinds'
import type { ModelServer } from '../../services/gateway/models'
import { GIT_SETTINGS } from '../../test/doubles/git-settings'
import { startGitHub } from '../../test/doubles/github'
import { programDoubles } from '../../test/doubles/programs'
import { commitNow, registerReposHandlers, running } from '../git'
import { type Files, repositoryWith, type WorkTree, workTree } from '../git/for-tests'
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
  for (const name of ['start', 'spec']) {
    cpSync(join(import.meta.dirname, `../../vask/commands/${name}.md`), join(commands, `vask:${name}.md`))
  }

  const remote = repository?.path ?? join(folder, 'shop.git')
  const env: Record<string, string> = {
    ...programs.env,
    GIT_CONFIG_GLOBAL: GIT_SETTINGS,
    GIT_CONFIG_NOSYSTEM: '1',
    ...double?.env,
  }
  const github = double && repository && { double, repository }
  const seed = workTree(join(folder, 'seed'))
  return { ...programs, env, folder, home, seed, remote: workTree(remote), github }
}

/** The repository, and somebody's clone of it. */
async function fill({ seed, remote }: Record<'seed' | 'remote', WorkTree>, files: Files): Promise<void> {
  const filled = await repositoryWith(files)
  cpSync(join(filled, 'remote.git'), remote.path, { recursive: true })
  cpSync(join(filled, 'checkout'), seed.path, { recursive: true })
  const settings = readFileSync(join(seed.path, '.git/config'), 'utf8')
  seed.write('.git/config', settings.replace('../remote.git', JSON.stringify(remote.path)))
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
const LEFT_BEHIND: Partial<Record<StageKind, Files>> = {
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

function leftBehind(stage: Stage): Files {
  const kind = kindOf(stage)
  const name = stage.artifactName || `${kind}.md`
  return (kind && LEFT_BEHIND[kind]) ?? { [`${SPECS}/${name}`]: `# ${stage.name}\n` }
}

/** Through the services' own rules, as if somebody had done it elsewhere. */
async function approved(stage: Stage): Promise<void> {
  const { projectId, number } = stage
  const run = must(await startRun(projectId, number, { trigger: 'user' }))
  const artifactVersions = []
  for (const [path, content] of Object.entries(leftBehind(stage))) {
    if (path.endsWith('.json')) continue
    const contentType = TYPES[extname(path)] ?? 'text/markdown'
    const file = { stageNumber: number, fileName: basename(path), contentType, content }
    const { id } = must(await createArtifact(projectId, { ...file, producedByRunId: run.id }))
    artifactVersions.push({ artifactId: id, version: 1 })
  }
  must(await patchRun(run.id, { status: 'needs_review' }))
  must(await approveStage(projectId, number, { artifactVersions }))
}

/** Stands in for what tells the workspace that GitHub was connected or disconnected. */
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
  /** Each person has a connection of their own. */
  const connectGitHub = async () => {
    if (!github) return
    const { access_token: accessToken, expires_in: expiresInSec } = github.double.issueToken()
    must(await setToken('github', { accessToken, expiresInSec }))
  }
  if (github) services.settings(github.double.env)
  await connectGitHub()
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
  const before = project.stages.slice(0, upTo ? project.stages.findIndex(stage => kindOf(stage) === upTo) : 0)
  await fill(machine, Object.assign({}, ...before.map(leftBehind)))
  for (const stage of before) await approved(stage)
  onTestFinished(async () => {
    // What waits to be committed, approved stages on their way to the base branch, and what is left of an application that
    // was killed.
    for (const { number } of project.stages) await commitNow(`${project.id}:${number}`)
    await vi.waitFor(() => expect(running()).toEqual([]))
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
      const stage = stages.find(stage => kindOf(stage) === kind)!
      for (const [path, content] of Object.entries(leftBehind(stage))) machine.seed.write(path, content)
      await approved(stage)
    },
    /** Another member of the workspace, with a computer of their own. The first one stays signed in here. */
    async colleague(email = 'ben@example.com', role: Role = 'product_builder') {
      must(await invite(email, role))
      await services.addPerson(email)
      await services.signIn(email)
      const token = (await getIdToken()) ?? ''
      await connectGitHub()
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
