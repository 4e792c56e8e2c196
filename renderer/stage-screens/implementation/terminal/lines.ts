/** Which color each line of the agent’s output has. */
import type { TrackerLine } from '../../../../main/stages/build/phases/records'
import type { TermTone } from '../../../ui/kit'

const KIND_TONE: Record<TrackerLine['kind'], TermTone> = {
  tool: 'text',
  add: 'success',
  ok: 'success',
  err: 'error',
  text: 'text',
  info: 'text',
}

/** Lines of plain text may begin with ✓ or ✗, which tells more than their kind. */
export function toneOf({ kind, text }: TrackerLine): TermTone {
  const mark = kind === 'info' || kind === 'text' ? text.trimStart()[0] : undefined
  if (mark === '✓') return 'success'
  if (mark === '✗') return 'error'
  return KIND_TONE[kind]
}
