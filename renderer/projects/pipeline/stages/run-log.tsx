/** What a run has written, as it writes it. */
import { RefreshCw } from 'lucide-react'
import type { RunLogLine } from '../../../../main/session/records'
import { useApi, useConnectivity } from '../../../ui/data'
import { counted } from '../../../ui/format'
import { Button, Terminal, TerminalLine, type TermTone, useStickToEnd } from '../../../ui/kit'
import { WAITING } from '../not-loaded'
import styles from './run-log.module.css'

const LOG_POLL_MS = 5000

/**
 * Typed over the whole stream union, so a new kind of stream won't compile until it has a tone.
 */
const STREAM_TONE: Record<RunLogLine['stream'], TermTone> = {
  stdout: 'text',
  stderr: 'warn',
  system: 'muted',
}

interface RunLogProps {
  runId: string
  /** Whether the run is still writing. */
  live: boolean
}

/**
 * Before the first answer, the body shows one line: that it waits for a connection, the error, or
 * that it is loading. Once there is data, an empty log gets a line of its own.
 */
export function RunLog({ runId, live }: RunLogProps) {
  const { online } = useConnectivity()
  // The run's id is a dependency, so another run loads its own log. Once the run has stopped
  // writing, the interval is null instead of five seconds.
  const { data, loading, refreshing, error, reload } = useApi(
    'pipeline.getRunLogs',
    () => window.plovin!.pipeline.getRunLogs(runId),
    [runId],
    { everyMs: live ? LOG_POLL_MS : null },
  )
  const lines = data?.lines ?? []
  const lineCount = counted(lines.length, 'line')
  // Follows the last line's sequence number rather than the count, which can stay the same in a
  // truncated log while new lines arrive. An empty log counts as 0.
  const scrolling = useStickToEnd(lines.at(-1)?.seq ?? 0)
  return (
    <Terminal
      title="Run log"
      live={live}
      meta={data && (data.truncated ? `last ${lineCount}` : lineCount)}
      actions={
        <Button
          variant="ghost"
          size="sm"
          icon={RefreshCw}
          aria-label="Refresh the log"
          loading={loading || refreshing}
          onClick={reload}
        />
      }
      bodyClassName={styles.body}
      {...scrolling}
    >
      {lines.map(({ seq, stream, text }) => (
        <TerminalLine key={seq} tone={STREAM_TONE[stream]}>
          {text || ' '}
        </TerminalLine>
      ))}
      {data ? (
        !lines.length && <TerminalLine tone="muted">Nothing logged yet.</TerminalLine>
      ) : (
        <TerminalLine tone={online && error ? 'warn' : 'muted'}>
          {online ? (error ?? 'Loading the log…') : WAITING}
        </TerminalLine>
      )}
    </Terminal>
  )
}
