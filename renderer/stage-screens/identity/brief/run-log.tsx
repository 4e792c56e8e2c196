/** What the newest run has done, line by line. */
import type { StoryLine } from '../../../../main/stages/design/records'
import { LogLine, Terminal, type TermTone, useStickToEnd } from '../../../ui/kit'
import styles from './brief.module.css'

const TONE: Record<StoryLine['tone'], TermTone> = {
  command: 'info',
  info: 'text',
  success: 'success',
  error: 'error',
}

/** "09:30:58"; nothing when it can’t be read. */
export function timeOf(at: string): string | null {
  const time = new Date(at)
  return Number.isNaN(time.getTime()) ? null : time.toTimeString().slice(0, 8)
}

export function RunLog({ lines, live }: { lines: readonly StoryLine[]; live: boolean }) {
  const end = useStickToEnd(lines.length)
  return (
    <Terminal title="Run log" live={live} className={styles.log} {...end}>
      {lines.map(({ at, text, tone }, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: lines may be alike
        <LogLine key={index} time={timeOf(at)} tone={TONE[tone]}>
          {text}
        </LogLine>
      ))}
    </Terminal>
  )
}
