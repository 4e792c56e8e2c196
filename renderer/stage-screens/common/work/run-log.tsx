/** What has happened in a run, line by line. */
import type { StoryLine } from '../../../../main/stages/design/records'
import { clockWithSeconds } from '../../../ui/format'
import { cx, LogLine, Terminal, type TermTone, useStickToEnd } from '../../../ui/kit'
import { useFirstNumber } from './first-number'
import styles from './run-log.module.css'

const TONE: Record<StoryLine['tone'], TermTone> = {
  command: 'info',
  info: 'text',
  success: 'success',
  error: 'error',
}

interface RunLogProps {
  lines: readonly StoryLine[]
  live: boolean
  /** Has to set the height of the log. */
  className?: string
}

export function RunLog({ lines, live, className }: RunLogProps) {
  // Only the newest lines are kept. Each has the same number for good, so that it isn’t drawn again when older ones go.
  const firstNumber = useFirstNumber(lines)
  return (
    <Terminal
      title="Run log"
      live={live}
      className={cx(styles.log, className)}
      {...useStickToEnd(firstNumber + lines.length)}
    >
      {lines.map(({ at, text, tone }, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: a line is its place since the start
        <LogLine key={firstNumber + index} time={clockWithSeconds(at)} tone={TONE[tone]}>
          {text}
        </LogLine>
      ))}
    </Terminal>
  )
}
