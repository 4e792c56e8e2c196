/** The names, roles and icons of agents. AI teammates have a name and a role that the workspace gave them. */
import { Bot, CodeXml, Drama, MessageSquare, PenTool, Terminal } from 'lucide-react'
import type { AgentFigures } from '../../../../main/pipeline/records'
import { catalogTool, toolIconComponent } from '../../../integrations/catalog'
import { pad2 } from '../../../ui/format'
import type { KitIcon } from '../../../ui/kit'

/**
 * Keyed by agent id. Agents that aren't listed here, such as teammates, get the general icon, and
 * "Agent" when they have no role of their own.
 */
const AGENTS = new Map<string, { role: string; icon: KitIcon }>([
  ['claude_code', { role: 'Coding agent', icon: Terminal }],
  ['opencode', { role: 'Fallback coding agent', icon: CodeXml }],
  ['chatgpt', { role: 'Image and styleguide', icon: MessageSquare }],
  ['pen_dev', { role: 'Screen flow design', icon: PenTool }],
  ['figma', { role: 'Design reading', icon: toolIconComponent('figma') }],
  ['playwright', { role: 'Automated validation', icon: Drama }],
  ['kimi_code', { role: 'Coding agent', icon: Terminal }],
  ['gemini', { role: 'Coding agent', icon: Terminal }],
])

/**
 * The given name comes first, then the catalog's, then the id itself: "new_agent_2" becomes "new
 * agent 2". `||` lets an empty name fall through too, which `??` would keep.
 */
export const agentName = (agent: string, name: string | null) =>
  name || (catalogTool(agent)?.name ?? agent.replaceAll('_', ' '))

export const agentIcon = (agent: string) => AGENTS.get(agent)?.icon ?? Bot

/** "Coding agent · stages 06, 07" */
export function agentDescription({ agent, role, stages }: Pick<AgentFigures, 'agent' | 'role' | 'stages'>) {
  const roleText = role || (AGENTS.get(agent)?.role ?? 'Agent')
  if (!stages.length) return roleText
  // Sorted as a copy, so the caller's figures keep their order. The comparison is by number, since
  // the default one goes by text and would put 10 before 6.
  const numbers = stages.toSorted((a, b) => a - b).map(pad2)
  return `${roleText} · ${numbers.length === 1 ? 'stage' : 'stages'} ${numbers.join(', ')}`
}
