// Agents send the repository's instructions (AGENTS.md and the like) to the model before anybody has allowed them a tool.
// As a link out of the checkout, such a file is one of the user's own.

import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { newFailure } from '../../core/result'
import { failedTurn, type TurnOptions, type TurnResult } from '../turn'

const INSTRUCTIONS = /(?:^|\/)(?:AGENTS(?:\.override)?|CLAUDE|GEMINI)\.md$/i

/** The first of them. One that leads nowhere gives nothing away. */
export const instructionsOut = (checkout: string, linksOut: readonly string[] = []): string | undefined =>
  linksOut.find(path => INSTRUCTIONS.test(path) && existsSync(join(checkout, path)))

/** For agents that can't be kept from it; null when there is no such file. */
export function refusedInstructions(product: string, options: TurnOptions): TurnResult | null {
  const path = instructionsOut(options.cwd, options.linksOut)
  if (!path) return null
  const message = `${product} can’t work here: ${path} is a link to a file outside the repository, and could be sent to its model. Take the link out, or use Claude Code.`
  return failedTurn(newFailure('error', message), options)
}
