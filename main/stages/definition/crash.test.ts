// Ends the application over and over while a user takes a product through both stages. After each start they do what the
// screen offers them, and nothing else.

import { fork } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, readdirSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { build } from 'vite'
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest'
import { config } from '../../core/config'
import type { Result } from '../../core/result'
import { getArtifactContent, getArtifacts, getIdToken, listStageRuns } from '../../session'
import { must } from '../../session/testing'
import { type TestStages, testStages } from '../testing'
import type { Stage02View } from './features/records'
import type { Stage01View } from './premise/records'

let folder = ''

beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), 'application-'))
  await build({
    configFile: false,
    logLevel: 'error',
    root: import.meta.dirname,
    ssr: { noExternal: true, external: ['libsql', '@napi-rs/keyring', 'sharp'] },
    build: {
      ssr: join(import.meta.dirname, 'application.fixture.ts'),
      outDir: folder,
      target: 'node20',
      rolldownOptions: { output: { entryFileNames: 'application.mjs' } },
    },
  })
}, 120_000)

afterAll(() => rmSync(folder, { recursive: true, force: true }))

class Died extends Error {}

/** One life of the application: it ends with its so many-th request to the services. */
async function startApplication({ userData }: TestStages, requests = Infinity) {
  const addresses = { PLOVIN_PIPELINE_API_URL: config().pipelineApiUrl }
  const setup = { userData, addresses, token: await getIdToken(), requests }
  const child = fork(join(folder, 'application.mjs'), [JSON.stringify(setup)], { silent: true })
  onTestFinished(() => void child.kill('SIGKILL'))
  const died = once(child, 'exit').then(() => Promise.reject(new Died()))
  died.catch(() => {})
  await Promise.race([once(child, 'message'), died])

  const waiting = new Map<number, (answer: Result<unknown>) => void>()
  child.on('message', ([id, answer]: [number, Result<unknown>]) => waiting.get(id)?.(answer))
  let count = 0
  return {
    async ask<T>(part: string, operation: string, ...args: unknown[]): Promise<T> {
      const id = ++count
      const answer = new Promise<Result<unknown>>(resolve => waiting.set(id, resolve))
      child.send([id, part, operation, ...args], () => {})
      return must((await Promise.race([answer, died])) as Result<T>)
    },
    end: () => child.kill('SIGKILL'),
  }
}

type Application = Awaited<ReturnType<typeof startApplication>>
type Click = [operation: string, ...args: unknown[]]
type Views = { stage01: Stage01View; stage02: Stage02View }

const ANSWERS = [{ id: 'q1', question: 'Who comes first?', answer: 'Small clubs' }]

/** Nothing else goes wrong here. */
const retry = (error: string): Click => {
  expect(error).toMatch(/^Interrupted: /)
  return ['retry']
}

/** What the user does when they see this; null: there is nothing left to do. */
const CLICKS: { [Stage in keyof Views]: (view: Views[Stage]) => Click | null } = {
  stage01({ error, phase, conversation, approves }) {
    if (error) return retry(error)
    if (phase === 'answering') {
      // Whoever has answered must not wait for an agent that isn't there.
      expect(conversation.findLast(({ kind }) => kind !== 'note')?.kind).toBe('assistant')
      return ['answer', ANSWERS]
    }
    // This agent asks nothing before it writes the SPEC.
    if (phase === 'spec_questions') throw new Error('The SPEC is missing.')
    if (phase === 'spec_review') return ['approve', approves?.mark]
    const clicks = { not_started: 'start', brainstorm_review: 'approveBrainstorm' }
    return phase === 'approved' ? null : [clicks[phase]]
  },
  stage02({ error, phase, features, approves }) {
    if (error) return retry(error)
    if (phase === 'not_started') return ['generate', { targetRelease: 'v1' }, null]
    if (phase === 'approved') return null
    expect(phase).toBe('review')
    const unwanted = features.some(({ id, included }) => id === 'refunds' && included)
    return unwanted
      ? ['decide', { kind: 'include', featureId: 'refunds', included: false }]
      : ['approve', approves?.mark]
  },
}

const SPEC = '# Tickets\n\n## Users\n'
const FEATURES = [
  { id: 'ticket-sales', name: 'Ticket sales', priority: 'must' },
  { id: 'refunds', name: 'Refunds', priority: 'could' },
]

function planTurns({ planTurn }: TestStages) {
  const specs = '.vask/specs'
  const card = JSON.stringify({ questions: [{ id: 'q1', question: 'Who comes first?', kind: 'text' }] })
  for (let times = 0; times < 40; times++) {
    planTurn(/stage 02 — Features/, [
      { write: `${specs}/features.json`, content: JSON.stringify(FEATURES) },
      { say: 'Two features.' },
    ])
    planTurn(/My answers/, [
      { write: `${specs}/brainstorm.md`, content: '# Tickets\n\n## Problem\n' },
      { say: 'Read it.' },
    ])
    planTurn(/vask:spec/, [{ write: `${specs}/SPEC.md`, content: SPEC }, { say: 'Approve it.' }])
    planTurn(/vask:start/, [{ say: `Tell me.\n\`\`\`plovin-questions\n${card}\n\`\`\`` }])
  }
}

/** Until there is nothing left to do. */
async function work<Stage extends keyof Views>(app: Application, stage: Stage, projectId: string) {
  for (;;) {
    const view = await app.ask<Views[Stage]>(stage, 'state', projectId)
    const click = view.working ? null : CLICKS[stage](view)
    if (click) await app.ask(stage, click[0], projectId, ...click.slice(1))
    else if (view.working) await sleep(50)
    else return
  }
}

async function survives(t: TestStages, stage: keyof Views, requests: number): Promise<boolean> {
  try {
    const app = await startApplication(t, requests)
    await work(app, stage, t.id)
    app.end()
    return true
  } catch (error) {
    if (error instanceof Died) return false
    throw error
  }
}

test('both stages get done however often the application dies', async () => {
  const t = await testStages()
  planTurns(t)
  const artifact = async (name: string) => {
    const found = must(await getArtifacts(t.id)).find(({ fileName }) => fileName === name)!
    return { ...found, content: must(await getArtifactContent(found.id)) }
  }
  for (const [index, stage] of (['stage01', 'stage02'] as const).entries()) {
    for (let life = 1; !(await survives(t, stage, life * 3)); life++) expect(life).toBeLessThan(30)
    const runs = must(await listStageRuns(t.id, index + 1))
    expect(runs.at(-1)?.status).toBe('done')
    for (const run of runs.slice(0, -1))
      expect(run).toMatchObject({ status: 'failed', error: { code: 'interrupted' } })
    expect(readdirSync(join(t.userData, 'steps', 'nobody'))).toEqual([])
  }
  expect(await artifact('SPEC.md')).toMatchObject({ approval: 'approved', content: SPEC })
  const product = await artifact('PRODUCT.md')
  expect(product).toMatchObject({ approval: 'approved', content: expect.stringContaining('- **Refunds**') })

  const app = await startApplication(t)
  const { conversation } = await app.ask<Stage01View>('stage01', 'state', t.id)
  const said = conversation.flatMap((entry): unknown =>
    entry.kind === 'user' ? entry.text : entry.kind === 'answers' ? entry.items : [],
  )
  expect(said).toEqual(['Sell tickets at the door', ANSWERS[0], 'Brainstorm approved — write the SPEC.'])
}, 300_000)

test('when the user quits, the stage says so, and goes on later', async () => {
  const t = await testStages()
  t.planTurn(/vask:start/, [{ say: 'I think.' }, { hang: true }])
  const app = await startApplication(t)
  await app.ask('stage01', 'start', t.id)
  await expect.poll(() => t.turns().length, { timeout: 30_000 }).toBe(1)
  await app.ask('shell', 'quit')

  const again = await startApplication(t)
  const view = await again.ask<Stage01View>('stage01', 'state', t.id)
  const message = 'Interrupted: Plovin was quit while this stage was running.'
  expect(view).toMatchObject({ error: message, working: null, stage: { status: 'failed' } })
  planTurns(t)
  await work(again, 'stage01', t.id)
  expect((await again.ask<Stage01View>('stage01', 'state', t.id)).phase).toBe('approved')
}, 120_000)
