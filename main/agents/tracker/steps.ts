// The steps that an agent has planned for itself, as it keeps them with its own task tools.

import type { StepStatus } from '../../../common/agent-lines'
import { type Fields, fieldsOf, listOf, textOf } from '../../../common/json'

export interface TurnStep {
  /** The id that the agent's tool gives the step. Null until its answer has come. */
  id: string | null
  label: string
  status: StepStatus
}

const STATUS_OF: Readonly<Record<string, StepStatus>> = {
  in_progress: 'active',
  completed: 'done',
  pending: 'pending',
}

const TASK_TOOLS = ['TodoWrite', 'TaskCreate', 'TaskUpdate', 'TaskList', 'TaskGet', 'TaskStop']

export const isTaskTool = (name: string): boolean => TASK_TOOLS.includes(name)

const labelOf = (...texts: unknown[]) =>
  texts
    .map(textOf)
    .find(text => text?.trim())
    ?.trim() ?? 'Step'

export const stepsOfTodos = (todos: unknown): TurnStep[] =>
  listOf(todos)
    .map(fieldsOf)
    .map(({ content, activeForm, status }, index) => ({
      id: String(index + 1),
      label: labelOf(content, activeForm),
      status: STATUS_OF[textOf(status) ?? ''] ?? 'pending',
    }))

export const newStep = ({ subject, description }: Fields): TurnStep => ({
  id: null,
  label: labelOf(subject, description),
  status: 'pending',
})

/** Changes a step as the agent asks. False when there is no such step. */
export function updateStep(steps: TurnStep[], { taskId, status, subject }: Fields): boolean {
  const id = String(taskId)
  // A step whose id hasn't come yet is found by its place: the agent's tool counts from 1.
  const step = steps.find(each => each.id === id) ?? steps[Number(id) - 1]
  if (!step) return false
  if (status === 'deleted') steps.splice(steps.indexOf(step), 1)
  step.status = STATUS_OF[textOf(status) ?? ''] ?? step.status
  step.label = textOf(subject)?.trim() || step.label
  return true
}

/** Reads the id of a new step from the tool's answer, which may be JSON or a sentence: "Created task #3". */
export function createdId(answer: unknown, text: string): string | null {
  const { id } = fieldsOf(fieldsOf(answer).task)
  if (typeof id === 'string' || typeof id === 'number') return String(id)
  return /\btask #?(\w+)/i.exec(text)?.[1] ?? null
}
