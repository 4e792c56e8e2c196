// Finds out whether the reviewing agent has really looked at the code. What it says otherwise is made up.

import { fieldsOf, listOf, textOf } from '../../../../../common/json'
import type { TurnEvent } from '../../../../agents'

/** Tools by which agents keep a list of their own steps. They show nothing of the code. */
const TODO_TOOL = /^(?:Task|Todo)/

/** Takes the events of the agent's turn, one after the other. */
export class Sight {
  /** Whether a tool that reads files or runs commands has succeeded. */
  hasSeen = false
  /** Ids of the calls of such tools. */
  private readonly toolCalls = new Set<string>()

  feed({ type, message }: TurnEvent): void {
    if (this.hasSeen || (type !== 'assistant' && type !== 'user')) return
    for (const item of listOf(fieldsOf(message).content).map(fieldsOf)) {
      if (item.type === 'tool_use' && !TODO_TOOL.test(textOf(item.name) ?? '')) {
        this.toolCalls.add(textOf(item.id) ?? '')
      }
      if (item.type === 'tool_result' && item.is_error !== true) {
        this.hasSeen ||= this.toolCalls.has(textOf(item.tool_use_id) ?? '')
      }
    }
  }
}
