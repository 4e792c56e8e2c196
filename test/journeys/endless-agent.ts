// An agent that works on the first stage of a new project until somebody ends it, and the question whether to.

import { execFileSync } from 'node:child_process'
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import type { Page } from 'playwright-core'
import { expect } from 'vitest'
import { isAlive } from '../../main/core/process'
import { programDoubles } from '../doubles/programs'
import type { World } from './application'

export function endlessAgent(world: World) {
  const programs = programDoubles(join(world.folder, 'programs'), ['claude'])
  const vask = join(import.meta.dirname, '../../vask/bin/vask.js')
  execFileSync(process.execPath, [vask, 'install', '--quiet'], { env: programs.env })
  const file = join(world.folder, 'agent')
  programs.planTurn(/vask:start/, [{ run: `echo $PPID > '${file}'` }, { hang: true }])
  const remote = join(world.folder, 'shop.git')
  execFileSync('git', ['init', '--quiet', '--bare', '--initial-branch=main', remote])
  let agent = 0

  return {
    /** With the real programs behind the doubles. */
    env: { ...programs.env, PATH: `${programs.env.PATH}:${process.env.PATH}` },
    isAtWork: () => isAlive(agent),
    /** In the project "Shop". */
    async begin(page: Page): Promise<void> {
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
      const begun = () => existsSync(file) && Number(readFileSync(file, 'utf8'))
      await expect.poll(begun).toBeTruthy()
      agent = Number(begun())
    },
    /** `how` is what would end the agent. It works until the user has answered. */
    async answer(page: Page, how: () => unknown, button: 'Keep working' | 'Quit anyway'): Promise<void> {
      // The question has a window of its own.
      const opened = page.context().waitForEvent('page')
      await how()
      const question = await opened
      await question.getByText('A pipeline stage is still running').waitFor()
      expect(isAlive(agent)).toBe(true)
      await question
        .getByRole('button', { name: button })
        .click()
        .catch(() => {}) // the window may be gone before the button is up
      await expect.poll(() => question.isClosed()).toBe(true)
    },
  }
}
