// For the tests of deployments to a host: applications that end when they are told to, steps that are killed, and a product
// with a compose file.

import { execFileSync, spawnSync } from 'node:child_process'
import {
  mkdirSync,
  mkdtempSync,
  readFileSync,
  readlinkSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { beforeEach, test } from 'vitest'
import { findCompose } from '../../../scripts/compose.mjs'
import { type DeployHost, describeOnHost, type TestEngine } from '../../../test/deploy-host'
import { loadConfig, setConfig } from '../../core/config'
import { within } from '../../core/time-limit'
import { type GitProject, gitProject } from '../../git/for-tests'
import { type TestStep, testStep } from '../steps/for-tests'
import type { DeployPlan, StepContext } from '../steps/records'
import { imageLabels } from './images'
import { passedName } from './passed'
import { HOST_STEPS } from './steps'

/** Without it, Docker waits ten seconds whenever it stops the container. */
export const ENDS = `process.on('SIGTERM', () => process.exit())\n`

/** Has a shell do something before each of the host's docker commands. Answers what ends that. */
export function beforeDocker({ folder }: TestEngine, first: string): () => void {
  const docker = join(folder, 'bin', 'docker')
  const real = readlinkSync(docker)
  rmSync(docker)
  writeFileSync(docker, `#!/bin/sh\n${first}\nexec ${real} "$@"\n`, { mode: 0o755 })
  return () => {
    rmSync(docker)
    symlinkSync(real, docker)
  }
}

/**
 * An image like that of a version that has passed the test environment. The program is all that is in it, so it takes no build.
 */
export function passedImage(
  { env }: TestEngine,
  step: Pick<StepContext, 'plan' | 'project'>,
  program: string,
  more: readonly string[] = [],
): void {
  const labels = Object.entries(imageLabels(step)).map(([name, value]) => `${name}=${JSON.stringify(value)}`)
  const dockerfile = [
    'FROM node:22-slim',
    `LABEL ${labels.join(' ')}`,
    ...more,
    `CMD ${JSON.stringify(['node', '-e', program])}`,
  ]
  const { image } = step.plan
  execFileSync('docker', ['build', '--quiet', '-t', image, '-t', passedName(image), '-'], {
    env,
    stdio: 'pipe',
    input: dockerfile.join('\n'),
  })
}

/** Starts the version in a process that is killed at a line of its log. Answers the plan as the crash leaves it. */
export function killedAt(line: RegExp, step: TestStep, sshCommand: string): DeployPlan {
  const folder = mkdtempSync(join(tmpdir(), 'killed-'))
  const file = join(folder, 'step.json')
  try {
    writeFileSync(file, JSON.stringify(step))
    const entry = JSON.stringify(join(import.meta.dirname, 'killed.fixture.ts'))
    const { signal, stderr } = spawnSync(
      process.execPath,
      ['--input-type=module', '-e', `await (await import('vite')).runnerImport(${entry})`, file, line.source],
      { encoding: 'utf8', env: { ...step.env, PLOVIN_SSH_COMMAND: sshCommand } },
    )
    if (signal !== 'SIGKILL') throw new Error(`It came to its end. ${stderr}`)
    return JSON.parse(readFileSync(file, 'utf8')).plan
  } finally {
    rmSync(folder, { recursive: true })
  }
}

// ── A product with a compose file ────────────────────────────────────────────────────────────────────────────────

/** An application, and the database that it keeps its visitors in. */
export const COMPOSE = `
services:
  web:
    build: .
    ports: ["\${PORT:-3000}:3000"]
    env_file: .env.local
    environment:
      GREETING: "\${GREETING}"
      DATABASE_URL: http://database:5000
    volumes: [".:/shop", "drive:/drive"]
    depends_on:
      database: { condition: service_healthy }
  database:
    image: node:\${NODE}
    container_name: database
    command: node /server/database.js
    ports: ["5000:5000"]
    volumes:
      - data:/data
      - ./database:/server:ro
    healthcheck: { test: [CMD, node, -e, "fetch('http://127.0.0.1:5000').catch(() => process.exit(1))"], interval: 0.3s }
volumes:
  data: { name: visitors }
  drive: { driver_opts: { type: tmpfs, device: "\${DRIVE:-tmpfs}" } }
`
export const DATABASE = `${ENDS}
const { appendFileSync, readFileSync } = require('fs')
require('http').createServer((request, answer) => {
  if (request.url !== '/') appendFileSync('/data/visitors', request.url.slice(1) + ' ')
  let all = ''
  try { all = readFileSync('/data/visitors', 'utf8') } catch {}
  answer.end(all)
}).listen(5000)
`
const web = (version: number) => `${ENDS}
require('http').createServer(async (request, answer) => {
  if (request.url === '/variables') return answer.end(process.env.KEY + process.env.GREETING)
  const visitors = await (await fetch(process.env.DATABASE_URL + request.url)).text()
  answer.end('${version}: ' + visitors)
}).listen(3000)
`

export const askStack = async (step: TestStep, path = '') => {
  const address = `http://127.0.0.1:${step.plan.hostPort}/${path}`
  return (await (await fetch(address, { signal: within(10_000) })).text()).trim()
}

export const describeStack = async (name: string, tests: (kit: StackKit) => void): Promise<void> =>
  findCompose() ? describeOnHost(name, host => tests(stackKit(host))) : void test.skip(name)

type StackKit = ReturnType<typeof stackKit>

function stackKit({ engine, login, sshCommand }: DeployHost) {
  const kit = {} as { shop: GitProject }

  beforeEach(() => {
    setConfig({ ...loadConfig({ PLOVIN_ENV: 'test' }), sshCommand })
    const shop = gitProject()
    kit.shop = shop
    mkdirSync(join(shop.folder, 'database'), { recursive: true })
    shop.write('compose.yaml', COMPOSE)
    shop.write('.env', 'NODE=22-slim\nAWAY=/etc\n')
    shop.write('Dockerfile', 'FROM node:22-slim\nCOPY . /shop\nCMD ["node", "/shop/web.js"]\n')
    shop.write('database/database.js', DATABASE)
  })

  const given = () => ({ host: login, checkout: kit.shop.checkout, env: engine.env })
  const version = (number: number, over: Partial<Parameters<typeof testStep>[0]> = {}): TestStep => {
    kit.shop.commit('web.js', web(number))
    const step = testStep({ ...given(), sha: kit.shop.git('rev-parse', 'HEAD'), ...over })
    step.plan.compose = { file: 'compose.yaml', service: 'web', project: '', images: [], stack: [] }
    return step
  }
  const deploy = async (step: TestStep) => {
    await HOST_STEPS.build_image(step)
    await HOST_STEPS.push(step)
    return HOST_STEPS.start_container(step)
  }

  return Object.assign(kit, { engine, login, sshCommand, given, version, deploy })
}
