/*
 * Checks which source wins for an agent's name and role, and how its stages are listed.
 */
import { expect, test } from 'vitest'
import { agentDescription, agentName } from './agent-words'

test('a tool, a teammate and a stranger each have a name and a role', () => {
  const told = (agent: string, name: string | null, role: string | null, stages: number[]) => [
    agentName(agent, name),
    agentDescription({ agent, role, stages }),
  ]
  expect(told('claude_code', null, null, [7, 6])).toEqual(['Claude Code', 'Coding agent · stages 06, 07'])
  expect(told('mate_1', 'Nora', 'Reviewer', [10])).toEqual(['Nora', 'Reviewer · stage 10'])
  // An empty name counts as none, so the id is shown with spaces for underscores.
  expect(told('new_agent_2', '', null, [])).toEqual(['new agent 2', 'Agent'])
})
