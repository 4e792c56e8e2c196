// Joins this area to the others when the application starts.

import { provideLaterAreas, type TestTurn, type TestTurnResult } from '../integrations'
import { runGeminiTurn } from './gemini/run'
import { forgetHarnessLimit } from './limits/memory'
import { noteAccount } from './limits/signed-out'
import { handInToAgents, type Neighbours } from './neighbours'
import { runOpenCodeTurn } from './opencode/run'
import { toolsHere } from './tools-here'

/** `parts` is what the areas around this one do for it. What comes later follows with `handInToAgents`. */
export function startAgents(parts: Partial<Neighbours> = {}): void {
  handInToAgents(parts)
  provideLaterAreas({
    testTurn,
    toolsHere,
    worksAgain(toolId) {
      forgetHarnessLimit(toolId)
      noteAccount(toolId, { isSignedIn: true })
    },
  })
}

/** Only tests whether the agent answers, so it gets no tools. */
async function testTurn(
  agent: 'gemini' | 'opencode',
  { onLine, ...turn }: TestTurn,
): Promise<TestTurnResult> {
  const runTurn = agent === 'gemini' ? runGeminiTurn : runOpenCodeTurn
  return runTurn({
    ...turn,
    sessionId: null,
    tools: '',
    onBlock: block => onLine(block.kind === 'text' ? block.text : block.summary),
  })
}
