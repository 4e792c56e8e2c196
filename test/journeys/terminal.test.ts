import { execFileSync } from 'node:child_process'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { expect, test, vi } from 'vitest'
import { isAlive } from '../../main/core/process'
import { programDoubles } from '../doubles/programs'
import { openWorld, signIn, startApplication } from './application'

test('Ctrl+C in the terminal and closing it ask first, and the agent works until the user has answered', async () => {
  const world = await openWorld()
  // The real npm: who hears that the terminal is gone depends on what runs in it, and on whether that survives Ctrl+C.
  const programs = programDoubles(join(world.folder, 'programs'), ['claude'])
  const vask = join(import.meta.dirname, '../../vask/bin/vask.js')
  execFileSync(process.execPath, [vask, 'install', '--quiet'], { env: programs.env })
  const file = join(world.folder, 'agent')
  programs.planTurn(/vask:start/, [{ run: `echo $PPID > '${file}'` }, { hang: true }])
  const remote = join(world.folder, 'shop.git')
  execFileSync('git', ['init', '--quiet', '--bare', '--initial-branch=main', remote])

  const PATH = `${programs.env.PATH}:${process.env.PATH}`
  const { page, process: terminal } = await startApplication({
    world,
    terminal: true,
    env: { ...programs.env, PATH },
  })
  await signIn(page, 'ines@halden.example', 'Halden Works')
  await page.getByRole('heading', { name: 'No projects yet' }).waitFor()
  const started = await page.evaluate(async repositoryUrl => {
    const { integrations, pipeline, stage01 } = window.plovin!
    await integrations.testConnection('claude_code')
    const project = await pipeline.createProject({
      name: 'Shop',
      premise: 'Sell tickets at the door',
      source: { mode: 'create', repositoryName: 'acme/shop', repositoryUrl },
    })
    return project.ok ? stage01.start(project.data.id) : project
  }, pathToFileURL(remote).href)
  expect(started).toMatchObject({ ok: true })
  const agent = await vi.waitFor(() => Number(readFileSync(file, 'utf8')), { timeout: 60_000 })

  const answer = async (how: () => unknown, button: string) => {
    // The question has a window of its own.
    const opened = page.context().waitForEvent('page', { timeout: 30_000 })
    how()
    const question = await opened
    await question.getByText('A pipeline stage is still running').waitFor()
    expect(isAlive(agent)).toBe(true)
    await question
      .getByRole('button', { name: button })
      .click()
      .catch(() => {}) // the window may be gone before the button is up
    await vi.waitFor(() => expect(question.isClosed()).toBe(true), { timeout: 30_000 })
  }
  await answer(() => terminal.stdin?.write('\x03'), 'Keep working')
  await answer(() => terminal.kill('SIGKILL'), 'Quit anyway')
  await vi.waitFor(() => expect(isAlive(agent)).toBe(false), { timeout: 30_000 })
}, 180_000)
