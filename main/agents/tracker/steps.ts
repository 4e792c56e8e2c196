// The steps that an agent has planned for itself, as it keeps them with its own task tools.

import type { StepStatus } from '../../../common/agent-lines'
import { type Fields, fieldsOf, listOf, textOf } from '../../../common/json'

export interface TurnStep {
  /** Null until the agent's tool has told it. */
  id: string | null
  label: string
  status: StepStatus
}

const STATUS: Readonly<Record<string, StepStatus>> = {
  in_progress: 'active',
  completed: 'done',
  pending: 'pending',
}

const NAME = ['TodoWrite', 'TaskCreate', 'TaskUpdate', 'TaskList', 'TaskGet', 'TaskStop']

export const isTaskTool = (name: string): boolean => NAME.includes(name)

const labelOf = (...texts: unknown[]) =>
  texts
    .map(textOf)
    .find(text => text?.trim())
    ?.trim() ?? 'Step'

export const stepsOfTodos = (todos: unknown): TurnStep[] =>
  listOf(todos)
    .map(fieldsOf)
    .map(({ content, activeForm, status }, at) => ({
      id: String(at + 1),
      label: labelOf(content, activeForm),
      status: STATUS[textOf(status) ?? ''] ?? 'pending',
    }))

export const newStep = ({ subject, description }: Fields): TurnStep => ({
  id: null,
  label: labelOf(subject, description),
  status: 'pending',
})

/** False when the agent means a step that isn't there. */
export function updateStep(steps: TurnStep[], { taskId, status, subject }: Fields): boolean {
  const id = String(taskId)
  const step = steps.find(each => each.id === id) ?? steps[Number(id) - 1]
  if (!step) return false
  if (status === 'deleted') steps.splice(steps.indexOf(step), 1)
  step.status = STATUS[textOf(status) ?? ''] ?? step.status
  step.label = textOf(subject)?.trim() || step.label
  return true
}

/** What the tool has answered to the creation of a step. */
export function createdId(answer: unknown, text: string): string | null {
  const { id } = fieldsOf(fieldsOf(answer).task)
  if (typeof id === 'string' || typeof id === 'number') return String(id)
  return /\btask #?(\w+)/i.exec(text)?.[1] ?? null
}
