/*
 * Runs the doubled `claude` program as a child process with no turn planned, so that each prompt
 * has to be recognized by its mark and answered with the usual steps. Turns share nothing but the
 * files they leave in a temporary checkout, and for the screens also the open Pen.dev document, so
 * their order matters: a later turn reads what an earlier one wrote. The first test goes from the
 * definition to a running server, the second draws screens in two turns.
 */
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
import { HOST_SIGN_IN, SIGN_THE_BOOK } from './sample-product.mjs'

test('an agent that is left to itself takes a product from its premise to a server that answers', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'usual-'))
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
  const { env } = programDoubles(folder, ['claude'])
  const checkout = join(folder, 'checkout')
  mkdirSync(checkout)
  /** Runs a turn, and answers with the agent's last words. */
  const tell = (prompt: string, instructions = '') => {
    const args = ['-p', '--output-format', 'stream-json', '--append-system-prompt', instructions]
    const options = { cwd: checkout, env, input: prompt, encoding: 'utf8' as const }
    // A turn that exits with another code than 0 throws here and fails the test. Without the trim,
    // the final newline would leave an empty last entry instead of the closing event.
    const events = execFileSync(join(folder, 'bin/claude'), args, options).trim().split('\n')
    return JSON.parse(events.at(-1)!).result as string
  }
  const read = (file: string) => readFileSync(join(checkout, file), 'utf8')

  // Definition.
  expect(tell('/vask:start A guest book')).toContain('```plovin-questions\n')
  // Answers lead to the brainstorm only while brainstorm.md doesn't exist; sent again, they would
  // write the SPEC.
  tell('My answers:\n\n1. Who?\n   Hosts')
  tell('/vask:spec Go on')
  expect(tell('Change request for .vask/specs/SPEC.md: Add a photo')).toBe('The SPEC says so now.')
  expect(read('.vask/specs/SPEC.md')).toContain('- Add a photo')
  // This prompt has no mark of its own, so the instructions decide which turn it is.
  tell('Write the list', 'You are in stage 02 — Features')
  const { features } = JSON.parse(read('.vask/specs/features.json')) as { features: { id: string }[] }
  // These are brainstorm.md, SPEC.md and features.json; the change request has rewritten the SPEC
  // in its place.
  expect(readdirSync(join(checkout, '.vask/specs'))).toHaveLength(3)

  // A phase is planned, and planned again after an interruption that has left the second feature's task.
  const firstFeature = features[0]!.id
  const secondFeature = features[1]!.id
  const featureLines = features.map(({ id }) => `- ${id} — A name — S — What it is`).join('\n')
  const planPhase = (firstId: string, leftTasks = '') =>
    tell(
      `Prepare phase 1 · Book of the MVP\n\n<features>\n${featureLines}\n</features>\n\n${leftTasks}\n\n<task>\n---\nid: ${firstId}\n</task>`,
    )
  // Numbering starts at the id in the prompt's sample task: the first feature gets 007, the second
  // 008, padded to three digits.
  planPhase('007')
  const secondTask = `.vask/tasks/feature-${secondFeature}/008-build-it.md`
  expect(read(secondTask)).toMatch(/^---\nid: 008\ntitle: A name\n/)
  // With its folder gone, the first feature needs a new number: it takes 009, the first free one,
  // while the second keeps 008 because the prompt names its file as left over.
  rmSync(join(checkout, `.vask/tasks/feature-${firstFeature}`), { recursive: true })
  planPhase(
    '009',
    `An earlier attempt was interrupted and left these task files: ${secondTask}. Review and complete them, …`,
  )
  const tasksOf = (id: string) => readdirSync(join(checkout, `.vask/tasks/feature-${id}`))
  expect(tasksOf(firstFeature)).toEqual(['009-build-it.md', 'README.md'])
  expect(tasksOf(secondFeature)).toEqual(['008-build-it.md', 'README.md'])

  // The first task brings the whole product, which runs.
  expect(tell('Implement VASK task VASK-7 — A name (x.md)')).toMatch(/\nCOMMIT: feat\(book\): a name$/)
  // Port 0 lets the system choose a free port, so the real one has to be read from what the server
  // prints.
  const server = spawn(process.execPath, ['server.js'], { cwd: checkout, env: { PORT: '0' } })
  onTestFinished(() => void server.kill())
  // The server prints from its listen callback, so it already accepts requests when this output
  // arrives.
  const [firstOutput] = await once(server.stdout, 'data')
  const port = /port (\d+)/.exec(String(firstOutput))?.[1]
  expect(await (await fetch(`http://127.0.0.1:${port}/`)).text()).toContain('<a href="/sign-in">Sign in</a>')
})

test('it draws the screens in Pen.dev, and the missing one when it is asked to close the gaps', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'usual-'))
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
  const { env } = programDoubles(folder, ['claude'])

  // Pen.dev is open, with an empty document that belongs to the project.
  const pen = installPenDev(folder)
  onTestFinished(() => pen.close())
  const penPath = join(folder, 'checkout/.vask/design/design.pen')
  mkdirSync(dirname(penPath), { recursive: true })
  const project = { id: 'p1', name: 'Guest book' }
  const marker = { 'plovin-project': { type: 'string', value: project.id } }
  writeFileSync(penPath, JSON.stringify({ version: '2.20', children: [], variables: marker }))
  spawn(join(folder, 'Pen/pen'), [penPath], { stdio: 'ignore' })
  // Spawning returns before the document is open, so this tries again until the call no longer
  // fails.
  await vi.waitFor(() => pen.shown())

  const features = [SIGN_THE_BOOK, HOST_SIGN_IN].map(feature => ({ ...feature, priority: 'Must' }))
  const nothingElse = {
    product: null,
    styleguide: null,
    hasSpec: false,
    hasLogo: false,
    singlePage: false,
    logo: null,
  }
  /** Runs a turn with the stage's own prompt, and answers with the inventory that it leaves. */
  const design = (scope: ScreenScope, current: ScreensInventory | null) => {
    const input = generatePrompt({ project, penPath, scope, features, current, ...nothingElse })
    const server = { command: join(pen.servers, readdirSync(pen.servers)[0]!), args: [] }
    const config = JSON.stringify({ mcpServers: { pen_dev: server } })
    const args = ['-p', '--append-system-prompt', flowProtocol(), '--mcp-config', config]
    // The agent resolves its `.vask` paths against this working folder, which makes its design.pen
    // the same file as `penPath`.
    execFileSync(join(folder, 'bin/claude'), args, { cwd: join(folder, 'checkout'), env, input })
    return JSON.parse(readFileSync(join(dirname(penPath), 'screens.json'), 'utf8')) as ScreensInventory
  }

  // With no inventory on disk, all features but the last get a screen: one of two here.
  const first = design({ kind: 'all', feedback: null }, null)
  expect(first.screens.map(({ features }) => features)).toEqual([['sign-the-book']])

  // The gaps reach the agent through the prompt alone; the screens.json that it wrote itself lists
  // none.
  const gaps = [{ featureId: 'host-sign-in', screenId: null, note: 'No screen covers it.' }]
  const second = design({ kind: 'gaps' }, { ...first, gaps })
  expect(second.screens).toHaveLength(2)
  const { document } = await pen.shown()
  // Equal lists also show that the second turn added its frame after the first one and didn't draw
  // that one twice.
  expect(document.children.map(({ id, name }) => [id, name])).toEqual(
    second.screens.map(({ nodeId, name }) => [nodeId, name]),
  )
})
