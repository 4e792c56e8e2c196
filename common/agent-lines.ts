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
