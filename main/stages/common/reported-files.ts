// Collects the files that an agent writes. What else changes in the folder during its turn is then known for the user's.

import { fieldsOf, listOf, textOf } from '../../../common/json'
import { type TurnEvent, withinCheckout } from '../../agents'
import { isLookingTool } from './more-than-look'

/** Tools that write the one file that they name. */
const WRITING_TOOLS = /^(?:Write|Edit|NotebookEdit)$/

export function reportedFiles(checkout: string) {
  /** Null from the moment on when the agent uses another tool, as a command: that may write anything. */
  let files: Set<string> | null = new Set()
  return {
    feed({ type, message }: TurnEvent): void {
      if (type !== 'assistant') return
      for (const { type: kind, name, input } of listOf(fieldsOf(message).content).map(fieldsOf)) {
        const tool = textOf(name) ?? ''
        // An agent within the agent, which “Task” begins, may use any tool.
        if (kind !== 'tool_use' || (isLookingTool(tool) && tool !== 'Task')) continue
        const { file_path: file, notebook_path: notebook } = fieldsOf(input)
        const path = WRITING_TOOLS.test(tool) ? (textOf(file) ?? textOf(notebook)) : null
        if (path) files?.add(withinCheckout(path, checkout))
        else files = null
      }
    },
    get: (): ReadonlySet<string> | null => files,
  }
}
