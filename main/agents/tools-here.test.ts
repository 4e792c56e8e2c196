/*
 * Holds what `whoCan` says a stage lacks against what a real turn then reports, so that the two
 * can't drift apart. Both start from the same simulated environment: `toolsHere` supplies the
 * facts for the prediction, while `chooseAgent` and `runAgentTurn` give the outcome. The second
 * test follows one sign-out from the turn that discovers it to the later sign-in.
 */
import { expect, test } from 'vitest'
import { toolName } from '../../common/tools'
import { whoCan } from '../../common/who-can'
import { chooseAgent } from './choose'
import { testAgents } from './for-tests'
import { rememberHarnessLimit } from './limits/memory'
import { runAgentTurn } from './run-turn'
import { toolsHere } from './tools-here'

/**
 * Six mixes times three connection states make 18 cases.
 */
const MIXES = [
  { asks: 'claude_code', installed: [] },
  { asks: 'claude_code', installed: ['claude'] },
  { asks: 'claude_code', installed: ['opencode'] },
  { asks: 'claude_code', installed: ['claude', 'opencode'] },
  { asks: 'gemini', installed: ['gemini'] },
  { asks: 'gemini', installed: ['claude'] },
].flatMap(mix => [null, [], ['claude_code', 'gemini']].map(connected => ({ ...mix, connected })))

test.each(MIXES)(
  'what is said of a stage with $asks is what happens: $installed installed, $connected connected',
  async ({ asks, installed, connected }) => {
    for (const models of [['m1'], []]) {
      const agents = await testAgents(installed, { connected, models })
      const says = async () => {
        const { lacks } = whoCan({ number: 2, kind: 'features', tools: [asks] }, await toolsHere(agents.env))
        const agent = await chooseAgent(null, agents.env, [asks])
        const { error } = await runAgentTurn(agents.turn('Build', { agent }))
        const told = lacks.map(({ toolId }) => toolName(toolId))
        // An error has to name just the first missing tool. When nothing is lacking, the turn must
        // end without one.
        expect(error).toEqual(told.length ? expect.stringContaining(told[0]!) : null)
      }
      await says()
      rememberHarnessLimit('claude_code', 'weekly limit')
      rememberHarnessLimit('gemini', 'weekly limit')
      await says()
    }
  },
)

test('whoever is signed out is named until somebody signs in again, wherever they do', async () => {
  const agents = await testAgents(['claude'], { connected: ['claude_code'] })
  const lacks = async () =>
    whoCan({ number: 2, kind: 'features', tools: ['claude_code'] }, await toolsHere(agents.env)).lacks
  const signedOut = [{ toolId: 'claude_code', why: 'signed_out' }]
  agents.set('claude', { account: null })
  agents.planTurn(/Build/, [{ fail: 'Not logged in · Please run /login' }])
  // The missing account goes unnoticed at first, because `toolsHere` asks only programs already
  // known to be signed out. The failed turn below makes it known.
  expect(await lacks()).toEqual([])
  await runAgentTurn(agents.turn('Build'))
  expect(await lacks()).toEqual(signedOut)
  agents.set('claude', { account: { authMethod: 'claude.ai' } })
  // No turn is needed here: `toolsHere` asks a signed-out agent again before it gathers its facts.
  expect(await lacks()).toEqual([])
})
