// What most journeys need of the integrations: their screens have journeys of their own.

import { execFileSync } from 'node:child_process'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import type { ProgramDoubles } from '../doubles/programs'

/** Gives the agents VASK's commands, as the application does once its user asks for it. */
export function installVask({ env }: ProgramDoubles): void {
  const vask = join(import.meta.dirname, '../../vask/bin/vask.js')
  execFileSync(process.execPath, [vask, 'install', '--quiet'], { env })
}

/** Connects Claude Code and GitHub, and the given tools: by their ids, with what their forms would collect. */
export const connectTools = (page: Page, tools: Record<string, object>): Promise<void> =>
  page.evaluate(async tools => {
    const { integrations } = window.plovin!
    const answers = [
      await integrations.testConnection('claude_code'),
      await integrations.mcpAuthorize('github'),
    ]
    for (const [id, input] of Object.entries(tools)) {
      answers.push(await integrations.mcpConfigure(id, input), await integrations.testConnection(id))
    }
    for (const answer of answers) {
      if (!answer.ok) throw new Error(answer.error.message)
    }
  }, tools)
