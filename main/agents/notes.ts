// The application's own lines in the stream of a turn.

import { textEvent } from './program/claude-events'
import type { TurnOptions } from './turn'

export function showNotes(
  lines: readonly (string | null | undefined)[],
  { onBlock, onEvent }: Pick<TurnOptions, 'onBlock' | 'onEvent'>,
): void {
  for (const line of lines) {
    if (!line) continue
    onBlock?.({ kind: 'tool', name: 'Plovin', summary: line })
    onEvent?.(textEvent(null, line))
  }
}

/**
 * The same turn, which shows the lines before the first thing that the agent does. A turn that can't even begin shows none: they would
 * name an agent that does nothing.
 */
export function withNotesOnceItRuns<Turn extends Pick<TurnOptions, 'onBlock' | 'onEvent'>>(
  lines: readonly (string | null | undefined)[],
  turn: Turn,
  onBegun?: () => void,
): Turn {
  let hasBegun = false
  const begin = () => {
    if (hasBegun) return
    hasBegun = true
    onBegun?.()
    showNotes(lines, turn)
  }
  return {
    ...turn,
    onBlock(block) {
      begin()
      turn.onBlock?.(block)
    },
    onEvent(event) {
      begin()
      turn.onEvent?.(event)
    },
  }
}
