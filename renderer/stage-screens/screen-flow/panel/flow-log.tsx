/** What happened in the run, line by line. */
import type { StoryLine } from '../../../../main/stages/design/records'
import { LogLine, Terminal, type TermTone, useStickToEnd } from '../../../ui/kit'
import { useFirstNumber } from '../../common'
import styles from './panel.module.css'

/**
 * Typed as a full record, so a new tone in the story doesn’t compile until it has a color here.
 * The names shift: `info` is plain text, and `command` takes the terminal’s `info`.
 */
const TONE: Record<StoryLine['tone'], TermTone> = {
  command: 'info',
  info: 'text',
  success: 'success',
  error: 'error',
}

const CLOCK = new Intl.DateTimeFormat(undefined, {
  ...({ hour: '2-digit', minute: '2-digit', second: '2-digit' } as const),
  hourCycle: 'h23',
})
/**
 * Formatting an invalid date throws a RangeError, so a time that can’t be parsed is left blank.
 */
const clock = (at: string) => (Number.isNaN(Date.parse(at)) ? '' : CLOCK.format(new Date(at)))

export interface FlowLogProps {
  lines: readonly StoryLine[]
  live?: boolean
}

export function FlowLog({ lines, live = false }: FlowLogProps) {
  // Added to the index and to the length, so keys and scrolling go by a line’s place in the whole
  // run.
  const first = useFirstNumber(lines)
  return (
    <Terminal title="Run log" live={live} className={styles.log} {...useStickToEnd(first + lines.length)}>
      {lines.map(({ at, text, tone }, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: a line is its place since the start
        <LogLine key={first + index} time={clock(at)} tone={TONE[tone]}>
          {text}
        </LogLine>
      ))}
    </Terminal>
  )
}
