// What an agent's turn shows of itself while it works: lines, and chips for its steps.

export interface TrackerLine {
  kind: 'tool' | 'add' | 'text' | 'ok' | 'err' | 'info'
  text: string
}

export interface StepChip {
  key: string
  label: string
  status: StepStatus
}

export type StepStatus = 'pending' | 'active' | 'done'

/** A stage goes on with another tool, because the one that it ran on has reached its usage limit. */
export interface HarnessFallback {
  from: string
  /** The name of the tool that reached its limit. */
  product: string
  /** "same_agent": the tool itself goes on, with a model that the credits pay for. Without it, OpenCode takes over. */
  via?: 'opencode' | 'same_agent'
  model?: string
  /** "ollama": OpenCode runs the user's own local models. */
  provider?: string
  /** When the tool is tried again, as it is shown. */
  resetsAt?: string
}
