/** Narrows the metrics to one agent. */
import { Bot, Check, ChevronDown } from 'lucide-react'
import { useState } from 'react'
import type { AgentMetrics } from '../../../../main/pipeline/records'
import { Icon, MenuButton, MenuItem } from '../../../ui/kit'
import styles from './agent-picker.module.css'
import { agentName } from './agent-words'

type Agents = AgentMetrics['availableAgents']

interface AgentPickerProps {
  /** Null: all agents. */
  value: string | null
  /** Those that ran in the period; null while nobody knows. */
  agents: Agents | null
  onChange: (agent: string | null) => void
  disabled?: boolean
}

const ALL = 'All agents'

export function AgentPicker({ value, agents, onChange, disabled }: AgentPickerProps) {
  // In another period the chosen one may not have run: it stays in the list, under its name.
  const [chosen, setChosen] = useState<Agents[number] | null>(null)
  const ran = agents ?? []
  const known = value === null || ran.some(({ agent }) => agent === value)
  const missing = chosen?.agent === value ? chosen : { agent: value!, name: null }
  const options = known ? ran : [...ran, missing]
  const current = options.find(({ agent }) => agent === value)
  const label = current ? agentName(current.agent, current.name) : ALL

  const choice = (text: string, option: Agents[number] | null) => (
    <MenuItem
      key={option?.agent ?? ''}
      label={text}
      aria-current={option === (current ?? null) || undefined}
      aside={option === (current ?? null) && <Icon icon={Check} />}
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
      {choice(ALL, null)}
      {options.map(option => choice(agentName(option.agent, option.name), option))}
      {agents?.length === 0 && <p className={styles.note}>No agent ran in this period.</p>}
    </MenuButton>
  )
}
