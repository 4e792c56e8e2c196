// What support is told of the application and of the pipeline, with the real services.

import { spawn } from 'node:child_process'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { initDiagnostics, record } from '../../../core/diagnostics'
import { trackChild } from '../../../core/process'
import { registerStage } from '../../../pipeline'
import { createProject } from '../../../session'
import { must, testServices } from '../../../session/for-tests'
import { prepareCatalog, supportTools } from '../catalog'
import type { SupportArgs } from '../tool'
import { TOOL_NAME } from './arguments'
import { toSupportContent } from './pipeline'

async function ask(
  name: string,
  args: SupportArgs = {},
  signal = new AbortController().signal,
): Promise<string> {
  const tool = supportTools().find(each => each.name === name)!
  try {
    const blocks = await tool.run(args, { signal, isProjectAllowed: () => false, allowedProjects: () => [] })
    return blocks.map(block => (block.type === 'text' ? block.text : '')).join('')
  } catch (error) {
    const { code, message } = error as { code: string; message: string }
    return `${code}: ${message}`
  }
}
const json = async (name: string, args?: SupportArgs) => JSON.parse(await ask(name, args))

test('the pipeline is told as the signed-in person sees it, and nothing can be changed', async () => {
  const services = await testServices()
  expect(supportTools().some(({ group }) => group === 'pipeline')).toBe(false)
  await Promise.all([prepareCatalog(), prepareCatalog()])
  const tools = supportTools()
  const names = tools.map(tool => tool.name)
  expect(names.every(name => TOOL_NAME.test(name))).toBe(true)
  expect(new Set(names).size).toBe(names.length)
  expect([...new Set(tools.map(tool => tool.group))]).toEqual([
    'diagnostics',
    'pipeline',
    'screenshot',
    'code',
  ])
  expect(
    tools
      .filter(({ group }) => group === 'pipeline')
      .map(({ name }) => name)
      .sort(),
  ).toEqual([
    'get_artifacts',
    'get_project',
    'get_run',
    'get_run_logs',
    'get_stages',
    'list_backlog',
    'list_iterations',
    'list_projects',
    'list_runs',
    'list_workspaces',
    'read_artifact',
    'team_overview',
  ])

  expect(await ask('list_workspaces')).toContain('Home')
  services.signOut()
  expect(await ask('list_workspaces')).toMatch(/^internal_error: unauthorized: /)
  expect(await ask('list_workspaces', {}, AbortSignal.abort())).toBe('cancelled: The call was cancelled.')
})

const image = { type: 'image' as const, data: '', mimeType: 'image/png' }
const failure = (text: string) => ({ isError: true, content: [{ type: 'text' as const, text }] })

test('what a tool answers is told in texts', () => {
  expect(toSupportContent({ content: [{ type: 'text', text: 'One' }, image, image] })).toEqual([
    { type: 'text', text: 'One\n\n[2 blocks of another type (image) left out]' },
  ])
  const long = JSON.stringify(Array.from({ length: 9000 }, () => 'a line of a log'))
  expect(toSupportContent({ content: [{ type: 'text', text: long }] })[0]?.text).toContain(
    'filter the request (projectId, stage, limit) or read one item',
  )
  const thrown = (text: string) => {
    try {
      return toSupportContent(failure(text))
    } catch (error) {
      return error
    }
  }
  expect(thrown('{"error":{"code":"not_found","message":"No such run."}}')).toMatchObject({
    code: 'not_found',
    message: 'not_found: No such run.',
  })
  expect(thrown('{"error":{"code":"toString"}}')).toMatchObject({ code: 'internal_error' })
  expect(thrown('null')).toMatchObject({ code: 'internal_error', message: 'null' })
})

test('the application tells who uses it, and goes without what it can’t learn', async () => {
  const services = await testServices()
  const info = await json('app_info')
  expect(info).toMatchObject({
    app: { name: 'Plovin Arbenza', version: '1.2.3', pid: process.pid },
    account: { signedIn: true, email: 'ines@example.com' },
    mcpServer: { running: false },
  })
  expect(JSON.stringify(info)).not.toMatch(/eyJ|"token"/)
  services.signOut()
  expect((await json('app_info')).account).toEqual({ signedIn: false })
  await services.signIn('ines@example.com')
  await services.stop()
  const alone = await json('app_info')
  expect(alone.account).toEqual({ signedIn: true, error: 'Couldn’t reach the Plovin Platform.' })
})

test('the log comes in pages that fit', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'log-'))
  const log = initDiagnostics(folder, { hookConsole: false, hookFetch: false, hookProcess: false })
  onTestFinished(() => {
    log.stop()
    rmSync(folder, { recursive: true, force: true })
  })
  for (let at = 0; at < 300; at++) {
    record({ level: at % 2 ? 'warn' : 'info', kind: 'cli', message: `${at} ${'long '.repeat(300)}` })
  }
  const page = async (args: SupportArgs) => {
    const [head, ...events] = (await ask('logs_tail', args)).split('\n').map(line => JSON.parse(line))
    return { head, events }
  }
  const newest = await page({ limit: 200, level: 'warn' })
  expect(newest.head).toMatchObject({
    total: 150,
    returned: 50,
    note: expect.stringMatching(/^Fewer than asked \(200\)/),
  })
  expect(newest.events.at(-1).message).toMatch(/^299 /)
  const before = await page({ limit: 10, level: 'warn', cursor: newest.head.nextCursor })
  expect(before.events.map(event => Number.parseInt(event.message, 10)).at(-1)).toBe(199)
  // Else a search would spell out what the answer hides.
  record({ level: 'info', kind: 'cli', message: `Paid with sk_live_${'a1'.repeat(8)}` })
  for (const [search, total] of [
    ['paid WITH', 1],
    ['sk_live_a1', 0],
  ] as const) {
    expect((await page({ search })).head).toMatchObject({ total })
  }
  expect(await ask('logs_tail', { since: 'yesterday' })).toBe('invalid_args: since must be an ISO time.')
  expect(await ask('logs_tail', { cursor: '1a' })).toBe('invalid_args: cursor has an unexpected format.')
})

test('stages are told as far as they are in memory, and their branches as they are', async () => {
  await testServices()
  const source = { mode: 'create', repositoryName: 'acme/shop', repositoryUrl: '' } as const
  const project = must(await createProject({ name: 'Shop', premise: 'Sell things', source }))
  const projectId = project.id
  expect(await json('stage_state', { projectId })).toMatchObject({
    inMemory: [],
    note: expect.stringMatching(/^No stage/),
  })
  const stage = { number: 1, name: 'Premise', status: 'in_progress' }
  const working = { since: '', activity: 'x '.repeat(200) }
  const peek = vi.fn((): unknown => ({ stage, run: null, working, phase: 'asking', error: null }))
  const driver = { peek, onState: () => {} }
  registerStage('premise', driver as never)
  registerStage('features', {
    ...driver,
    peek: () => {
      throw new Error('Broken')
    },
  } as never)
  const { inMemory } = await json('stage_state', { projectId })
  expect(inMemory).toEqual([
    {
      kind: 'premise',
      stage: { ...stage, stale: false },
      phase: 'asking',
      run: null,
      working: expect.stringMatching(/^\{.{299}…$/),
      error: null,
    },
  ])
  expect((await json('stage_state', { projectId, stage: 1 })).state.working).toEqual(working)
  expect(await ask('stage_state', { projectId, stage: 2 })).toMatch(
    /^not_found: .*\(in memory: 1\)\. It loads/,
  )

  expect(await ask('stage_git_state', { projectId: 'none' })).toMatch(/^not_found: not_found: /)
  expect(await ask('stage_git_state', { projectId, stage: 50 })).toBe(
    'not_found: This project has no stage 50.',
  )
})

test('running programs are told by their names', async () => {
  const child = trackChild(
    spawn(process.execPath, ['-e', 'setTimeout(() => {}, 60000)', 'secret']),
    process.execPath,
  )
  const { main, children } = await json('processes')
  child.kill('SIGKILL')
  expect(main.pid).toBe(process.pid)
  expect(children).toEqual([
    {
      pid: child.pid,
      command: expect.stringMatching(/^node/),
      startedAt: expect.any(String),
      runningSeconds: 0,
    },
  ])
})
