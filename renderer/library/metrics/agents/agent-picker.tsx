/** Narrows the metrics to one agent. */
import { Bot, Check, ChevronDown } from 'lucide-react'
import { useState } from 'react'
import type { AgentMetrics } from '../../../../main/pipeline/records'
import { Icon, MenuButton, MenuItem } from '../../../ui/kit'
import styles from './agent-picker.module.css'
import { agentName } from './agent-words'

type Agents = AgentMetrics['availableAgents']

interface AgentPickerProps {
  /** The chosen agent's id. Null stands for all agents. */
  value: string | null
  /** The agents that ran in the period. Null while they aren't loaded. */
  agents: Agents | null
  onChange: (agent: string | null) => void
  disabled?: boolean
}

const ALL_AGENTS = 'All agents'

export function AgentPicker({ value, agents, onChange, disabled }: AgentPickerProps) {
  // In another period, the chosen agent may not have run. It stays in the list then, so its name is kept.
  const [chosen, setChosen] = useState<Agents[number] | null>(null)
  const activeAgents = agents ?? []
  const isListed = value === null || activeAgents.some(({ agent }) => agent === value)
  const unlistedAgent = chosen?.agent === value ? chosen : { agent: value!, name: null }
  const options = isListed ? activeAgents : [...activeAgents, unlistedAgent]

  const current = options.find(({ agent }) => agent === value) ?? null
  const label = current ? agentName(current.agent, current.name) : ALL_AGENTS
  const menuItem = (text: string, option: Agents[number] | null) => (
    <MenuItem
      key={option?.agent ?? ''}
      label={text}
      aria-current={option === current || undefined}
      aside={option === current && <Icon icon={Check} />}
      onClick={() => {
        setChosen(option)
        onChange(option?.agent ?? null)
      }}
    />
  )
  return (
    <MenuButton
      icon={Bot}
      iconRight={ChevronDown}
      title={label}
      disabled={disabled}
      label={<span className={styles.label}>{label}</span>}
      align="right"
      menu={{ 'aria-label': 'Agent' }}
    >
      {menuItem(ALL_AGENTS, null)}
      {options.map(option => menuItem(agentName(option.agent, option.name), option))}
      {agents?.length === 0 && <p className={styles.note}>No agent ran in this period.</p>}
    </MenuButton>
  )
}
