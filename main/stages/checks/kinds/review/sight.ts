// Whether the reviewer has got to see anything. What it says of code that it never looked at, or wasn't let to, is made up.

import { fieldsOf, listOf, textOf } from '../../../../../common/json'
import type { TurnEvent } from '../../../../agents'

/** These tools keep the agent's own list of steps. */
const OWN_LIST = /^(?:Task|Todo)/

export class Sight {
  /** A tool has shown it something of the folder. */
  hasSeen = false
  private readonly looks = new Set<string>()

  feed({ type, message }: TurnEvent): void {
    if (this.hasSeen || (type !== 'assistant' && type !== 'user')) return
    for (const item of listOf(fieldsOf(message).content).map(fieldsOf)) {
      if (item.type === 'tool_use' && !OWN_LIST.test(textOf(item.name) ?? '')) {
        this.looks.add(textOf(item.id) ?? '')
      }
      if (item.type === 'tool_result' && item.is_error !== true) {
        this.hasSeen ||= this.looks.has(textOf(item.tool_use_id) ?? '')
      }
    }
  }
}
