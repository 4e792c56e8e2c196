// Whether the reviewer has got to see anything, and whether it did more than look. What it says of code that it never looked
// at, or wasn't let to, is made up.

import { fieldsOf, listOf, type TurnEvent, textOf } from '../../../../agents'

/** They keep the agent's own list of steps. */
const OWN_LIST = /^(?:Task|Todo)/
const LOOKS = ['Read', 'Grep', 'Glob', 'LS']

export class Sight {
  /** A tool has shown it something of the folder. */
  hasSeen = false
  /** It has used another tool, whatever came of it: a command that fails may have written before. */
  mayHaveWritten = false
  private readonly looks = new Set<string>()

  feed({ type, message }: TurnEvent): void {
    if (type !== 'assistant' && type !== 'user') return
    for (const item of listOf(fieldsOf(message).content).map(fieldsOf)) {
      const name = item.type === 'tool_use' ? (textOf(item.name) ?? '') : null
      if (name !== null && !OWN_LIST.test(name)) {
        this.looks.add(textOf(item.id) ?? '')
        this.mayHaveWritten ||= !LOOKS.includes(name)
      }
      if (item.type === 'tool_result' && item.is_error !== true)
        this.hasSeen ||= this.looks.has(textOf(item.tool_use_id) ?? '')
    }
  }
}
