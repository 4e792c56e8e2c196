// Agents send the repository's instructions, as AGENTS.md, to their model at once, without asking for any tool. When such a file is
// a link out of the checkout, that would give away a private file of the user's.

import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { newFailure } from '../../core/result'
import { failedTurn, type TurnOptions, type TurnResult } from '../turn'

const INSTRUCTIONS = /(?:^|\/)(?:AGENTS(?:\.override)?|CLAUDE|GEMINI)\.md$/i

/** The first file of instructions that leads out of the checkout. A link to a file that doesn't exist gives nothing away. */
export const outsideInstructions = (checkout: string, linksOut: readonly string[] = []): string | undefined =>
  linksOut.find(path => INSTRUCTIONS.test(path) && existsSync(join(checkout, path)))

/** For agents that can't be kept from reading such a file: a failed turn. Null when there is none, and the agent can work. */
export function refuseOutsideInstructions(product: string, options: TurnOptions): TurnResult | null {
  const path = outsideInstructions(options.cwd, options.linksOut)
  if (!path) return null
  const message = `${product} can’t work here: ${path} is a link to a file outside the repository, and could be sent to its model. Take the link out, or use Claude Code.`
  return failedTurn(newFailure('error', message), options)
}
