// An agent that works on the first stage of a new project until somebody ends it, and the application's question whether to.

import { execFileSync } from 'node:child_process'
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import type { Page } from 'playwright-core'
import { expect } from 'vitest'
import { isAlive } from '../../main/core/process'
import { programDoubles } from '../doubles/programs'
import type { World } from './application'
import { installVask } from './tools'

export function endlessAgent(world: World) {
  const programs = programDoubles(join(world.folder, 'programs'), ['claude'])
  installVask(programs)
  const pidFile = join(world.folder, 'agent')
  programs.planTurn(/vask:start/, [{ run: `echo $PPID > '${pidFile}'` }, { hang: true }])

  const remote = join(world.folder, 'shop.git')
  execFileSync('git', ['init', '--quiet', '--bare', '--initial-branch=main', remote])
  /** The agent's process id. */
  let agent = 0

  return {
    /** The stand-ins come first on the PATH, and behind them the programs of this computer. */
    env: { ...programs.env, PATH: `${programs.env.PATH}:${process.env.PATH}` },
    isAtWork: () => isAlive(agent),
    /** Creates the project "Shop", and waits until the agent is at work. */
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

      const readPid = () => existsSync(pidFile) && Number(readFileSync(pidFile, 'utf8'))
      await expect.poll(readPid).toBeTruthy()
      agent = Number(readPid())
    },
    /** Does what would end the agent, and answers the application's question. The agent works until then. */
    async answer(page: Page, endAgent: () => unknown, button: 'Keep working' | 'Quit anyway'): Promise<void> {
      // The question has a window of its own.
      const opening = page.context().waitForEvent('page')
      await endAgent()
      const question = await opening
      await question.getByText('A pipeline stage is still running').waitFor()
      expect(isAlive(agent)).toBe(true)
      await question
        .getByRole('button', { name: button })
        .click()
        .catch(() => {}) // The window may close before the click is over.
      await expect.poll(() => question.isClosed()).toBe(true)
    },
  }
}
