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
