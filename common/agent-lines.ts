// What an agent's turn shows of itself while it works: lines, and chips for its steps.

export interface TrackerLine {
  /** "tool": what the agent does. "add": a line that it has written into a file. "text": its own words. */
  kind: 'tool' | 'add' | 'text' | 'ok' | 'err' | 'info'
  text: string
}

export interface StepChip {
  key: string
  label: string
  status: StepStatus
}

export type StepStatus = 'pending' | 'active' | 'done'

/** A stage goes on with another tool, or with another model, because the tool that it ran on has reached its usage limit. */
export interface HarnessFallback {
  /** The id of the tool that reached its limit. */
  from: string
  /** That tool's name, as people know it. */
  product: string
  /** "same_agent": the tool itself goes on, with a model that the credits pay for. Without it, OpenCode takes over. */
  via?: 'opencode' | 'same_agent'
  model?: string
  /** "ollama": OpenCode runs the user's own local models. */
  provider?: string
  /** When the tool is tried again, as it is shown. */
  resetsAt?: string
}
