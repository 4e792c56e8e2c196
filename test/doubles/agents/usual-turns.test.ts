import { execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { flowProtocol, generatePrompt } from '../../../main/stages/design/screen-flow/prompts/draw'
import type { ScreenScope, ScreensInventory } from '../../../main/stages/design/screen-flow/records'
import { installPenDev } from '../pen-dev'
import { programDoubles } from '../programs'
import { HOST, SIGN } from './sample-product.mjs'

test('an agent that is left to itself takes a product from its premise to a server that answers', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'usual-'))
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
  const { env } = programDoubles(folder, ['claude'])
  const cwd = join(folder, 'checkout')
  mkdirSync(cwd)
  const tell = (input: string, system = '') => {
    const args = ['-p', '--output-format', 'stream-json', '--append-system-prompt', system]
    const lines = execFileSync(join(folder, 'bin/claude'), args, { cwd, env, input, encoding: 'utf8' })
      .trim()
      .split('\n')
    return JSON.parse(lines.at(-1)!).result as string
  }
  const read = (file: string) => readFileSync(join(cwd, file), 'utf8')

  expect(tell('/vask:start A guest book')).toContain('```plovin-questions\n')
  tell('My answers:\n\n1. Who?\n   Hosts')
  tell('/vask:spec Go on')
  expect(tell('Change request for .vask/specs/SPEC.md: Add a photo')).toBe('The SPEC says so now.')
  expect(read('.vask/specs/SPEC.md')).toContain('- Add a photo')
  tell('Write the list', 'You are in stage 02 — Features')
  const ids = JSON.parse(read('.vask/specs/features.json')).features.map(({ id }: { id: string }) => id)
  expect(readdirSync(join(cwd, '.vask/specs'))).toHaveLength(3)

  const features = ids.map((id: string) => `- ${id} — A name — S — What it is`).join('\n')
  const plan = (first: string, left = '') =>
    tell(
      `Prepare phase 1 · Book of the MVP\n\n<features>\n${features}\n</features>\n\n${left}\n\n<task>\n---\nid: ${first}\n</task>`,
    )
  plan('007')
  const task = `.vask/tasks/feature-${ids[1]}/008-build-it.md`
  expect(read(task)).toMatch(/^---\nid: 008\ntitle: A name\n/)
  rmSync(join(cwd, `.vask/tasks/feature-${ids[0]}`), { recursive: true })
  plan(
    '009',
    `An earlier attempt was interrupted and left these task files: ${task}. Review and complete them, …`,
  )
  const tasksOf = (id: string) => readdirSync(join(cwd, `.vask/tasks/feature-${id}`))
  expect([ids[0], ids[1]].map(tasksOf)).toEqual([
    ['009-build-it.md', 'README.md'],
    ['008-build-it.md', 'README.md'],
  ])
  expect(tell('Implement VASK task VASK-7 — A name (x.md)')).toMatch(/\nCOMMIT: feat\(book\): a name$/)

  const server = spawn(process.execPath, ['server.js'], { cwd, env: { PORT: '0' } })
  onTestFinished(() => void server.kill())
  const [line] = await once(server.stdout, 'data')
  const port = /port (\d+)/.exec(String(line))?.[1]
  expect(await (await fetch(`http://127.0.0.1:${port}/`)).text()).toContain('<a href="/sign-in">Sign in</a>')
})

test('it draws the screens in Pen.dev, and the missing one when it is asked to close the gaps', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'usual-'))
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
  const { env } = programDoubles(folder, ['claude'])
  const pen = installPenDev(folder)
  onTestFinished(() => pen.close())
  const penPath = join(folder, 'checkout/.vask/design/design.pen')
  mkdirSync(dirname(penPath), { recursive: true })
  const project = { id: 'p1', name: 'Guest book' }
  const marker = { 'plovin-project': { type: 'string', value: project.id } }
  writeFileSync(penPath, JSON.stringify({ version: '2.20', children: [], variables: marker }))
  spawn(join(folder, 'Pen/pen'), [penPath], { stdio: 'ignore' })
  await vi.waitFor(() => pen.shown())

  const features = [SIGN, HOST].map(feature => ({ ...feature, priority: 'Must' }))
  const read = () =>
    JSON.parse(readFileSync(join(dirname(penPath), 'screens.json'), 'utf8')) as ScreensInventory
  const design = (scope: ScreenScope, current: ScreensInventory | null) => {
    const none = {
      product: null,
      styleguide: null,
      hasSpec: false,
      hasLogo: false,
      singlePage: false,
      logo: null,
    }
    const input = generatePrompt({ project, penPath, scope, features, current, ...none })
    const server = { command: join(pen.servers, readdirSync(pen.servers)[0]!), args: [] }
    const config = JSON.stringify({ mcpServers: { pen_dev: server } })
    const args = ['-p', '--append-system-prompt', flowProtocol(), '--mcp-config', config]
    execFileSync(join(folder, 'bin/claude'), args, { cwd: join(folder, 'checkout'), env, input })
    return read()
  }
  const first = design({ kind: 'all', feedback: null }, null)
  expect(first.screens.map(({ features }) => features)).toEqual([['sign-the-book']])
  const gaps = [{ featureId: 'host-sign-in', screenId: null, note: 'No screen covers it.' }]
  const second = design({ kind: 'gaps' }, { ...first, gaps })
  const { document } = await pen.shown()
  expect(document.children.map(({ id, name }) => [id, name])).toEqual(
    second.screens.map(({ nodeId, name }) => [nodeId, name]),
  )
  expect(second.screens).toHaveLength(2)
})
