/*
 * Checks which agent takes a turn and what the user is told when it isn't the one asked for. A
 * table drives resolveAgent through combinations of installed programs, connected accounts, the
 * stage's tools and usage limits. The two tests below it do the same for chooseAgent, which also
 * weighs the conversation's id and the model it last used. Each case sets up its own agents first
 * and notes any limit before it asks, since the answer depends on both.
 */
import { expect, test } from 'vitest'
import { chooseAgent, resolveAgent, resumeSession } from './choose'
import { testAgents } from './for-tests'
import { rememberHarnessLimit } from './limits/memory'

/**
 * The end of the explanation whenever OpenCode steps in. The cases put the cause before it, so a
 * change of wording is made once.
 */
const ON_OPENCODE = 'using OpenCode on Plovin Platform models.'

// `installed` has names of programs ("claude"), while `connected`, `tools` and `limited` have ids
// of products ("claude_code"). A null in `connected` means that the service gave no answer, which
// differs from an empty list: with "claude" installed, null leads to Claude Code without a reason,
// and an empty list to Claude Code on the platform's models. Where a text depends on the computer
// or the time, a pattern takes its place.
test.each<{
  what: string
  installed?: string[]
  connected: string[] | null
  tools?: string[]
  limited?: ('claude_code' | 'gemini')[]
  agent: object
}>([
  {
    what: 'Claude Code where it is connected',
    connected: ['claude_code'],
    agent: { engine: 'claude_code', reason: null },
  },
  {
    what: 'OpenCode where a colleague has connected it, and only OpenCode is here',
    installed: ['opencode'],
    connected: ['claude_code'],
    agent: { engine: 'opencode', reason: `Claude Code isn’t installed — ${ON_OPENCODE}` },
  },
  {
    what: 'OpenCode where it isn’t',
    installed: ['claude', 'opencode'],
    connected: [],
    agent: { engine: 'opencode', reason: `Claude Code isn’t connected in Integrations — ${ON_OPENCODE}` },
  },
  {
    what: 'Claude Code on the platform without OpenCode',
    installed: ['claude'],
    connected: [],
    agent: { engine: 'claude_code', plovin: true },
  },
  {
    what: 'what is installed, when the service is silent',
    installed: ['claude'],
    connected: null,
    agent: { engine: 'claude_code', reason: null },
  },
  {
    what: 'OpenCode when nothing is there',
    connected: null,
    agent: { engine: 'opencode', reason: `Claude Code isn’t installed — ${ON_OPENCODE}` },
  },
  {
    what: 'Gemini where the stage asks for it',
    installed: ['gemini'],
    connected: ['gemini'],
    tools: ['gemini'],
    agent: { engine: 'gemini', reason: null },
  },
  {
    what: 'Claude Code where the stage has both',
    installed: ['gemini'],
    connected: ['claude_code', 'gemini'],
    tools: ['gemini', 'claude_code'],
    agent: { engine: 'claude_code' },
  },
  {
    what: 'OpenCode where the stage asks for it',
    connected: ['claude_code'],
    tools: ['opencode'],
    agent: { engine: 'opencode', reason: null },
  },
  {
    what: 'another one when Gemini is missing',
    connected: ['claude_code', 'gemini'],
    tools: ['gemini'],
    agent: {
      engine: 'claude_code',
      reason: expect.stringMatching(/^Gemini CLI isn’t installed on this \w+ — using Claude Code\.$/),
    },
  },
  {
    what: 'another one when Gemini isn’t connected',
    installed: ['gemini'],
    connected: [],
    tools: ['gemini', 'opencode'],
    agent: { engine: 'opencode', reason: `Gemini isn’t connected in Integrations — ${ON_OPENCODE}` },
  },
  {
    what: 'another one while Gemini is over its limit',
    installed: ['gemini'],
    connected: ['claude_code', 'gemini'],
    tools: ['gemini'],
    limited: ['gemini'],
    agent: {
      engine: 'claude_code',
      reason: expect.stringMatching(/^Gemini is still over its usage limit until .* — using Claude Code\.$/),
    },
  },
  {
    what: 'OpenCode while Claude Code is over its limit',
    installed: ['claude', 'opencode'],
    connected: ['claude_code'],
    limited: ['claude_code'],
    agent: { engine: 'opencode', via: 'opencode' },
  },
  {
    what: 'the platform’s models while Claude Code is over its limit',
    connected: ['claude_code'],
    limited: ['claude_code'],
    agent: { engine: 'claude_code', plovin: true, via: 'same_agent' },
  },
])('takes $what', async ({ installed = [], connected, tools, limited = [], agent }) => {
  const { env } = await testAgents(installed, { connected })
  for (const product of limited) rememberHarnessLimit(product, 'weekly limit')
  // Compares just the fields a case names. A case that wants no explanation has to say `reason:
  // null`; leaving the field out leaves it unchecked.
  expect(await resolveAgent(env, tools)).toMatchObject(agent)
})

test('a conversation that a colleague has begun with Claude Code goes on with whoever is here', async () => {
  const { env } = await testAgents(['opencode'], { connected: ['claude_code'] })
  // The model shows that Claude Code began the conversation, but the program isn't here. Being
  // connected isn't enough, so OpenCode carries on and says why.
  expect(await chooseAgent('uuid', env, ['claude_code'], 'claude-sonnet-5')).toMatchObject({
    engine: 'opencode',
    reason: `Claude Code isn’t installed — ${ON_OPENCODE}`,
  })
})

test('a conversation stays with its agent', async () => {
  const { env } = await testAgents(['claude', 'opencode'], { connected: ['claude_code'] })
  const engineOf = async (session: string, model?: string) =>
    (await chooseAgent(session, env, ['claude_code'], model)).engine
  // The id is enough here: no model is given, and the stage asks for Claude Code, which is
  // installed and connected.
  expect(await engineOf('ses_1')).toBe('opencode')
  // The label before the dot decides, even though Gemini is neither among the stage's tools nor
  // set up in this test.
  expect(await engineOf('uuid', 'Gemini · pro')).toBe('gemini')
  expect(await engineOf('uuid', 'claude-sonnet-5')).toBe('claude_code')
  // Has to come after the check above: the same question gives Claude Code before the limit and
  // OpenCode after it.
  rememberHarnessLimit('claude_code', 'weekly limit')
  expect(await engineOf('uuid', 'claude-sonnet-5')).toBe('opencode')
  // The limit still holds, but a conversation whose model carries the "Claude Code" label was
  // running on the platform's models, so it stays there instead of moving to OpenCode.
  expect(await chooseAgent('uuid', env, [], 'Claude Code · m1')).toMatchObject({
    engine: 'claude_code',
    plovin: true,
  })
  // The session is kept by default and dropped on false. Without a session there is nothing to
  // resume, even when asked for.
  expect([resumeSession('a'), resumeSession('a', false), resumeSession(null, true)]).toEqual([
    'a',
    null,
    null,
  ])
})
