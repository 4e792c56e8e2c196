/** The list of a pull request’s checks. Below each that failed are the lines of its log that tell why. */
import type { TrackerLine } from '../../../../main/stages/build/phases/records'
import type { CheckEntry, PullRequestReport } from '../../../../main/stages/build/pull-request/records'
import { formatDuration } from '../../../ui/format'
import { cx, ListRow, Sign, Terminal, TerminalLine, type TermTone } from '../../../ui/kit'
import { shortSha } from '../../common'
import styles from './report.module.css'
import { Section } from './section'

const LOG_TONE: Record<TrackerLine['kind'], TermTone> = {
  err: 'error',
  tool: 'text',
  add: 'success',
  ok: 'success',
  text: 'muted',
  info: 'muted',
}

export function Checks({ report: { checks, ci, headSha } }: { report: PullRequestReport }) {
  if (!checks.length) return null
  // False without a run number, and then filtered out of the meta, which is left with the commit
  // alone. With run 42 it starts with “run #42 · ”.
  const run = ci.runNumber !== null && `run #${ci.runNumber}`
  return (
    <Section title="CI checks" meta={[run, shortSha(headSha)].filter(Boolean).join(' · ')}>
      {checks.map(check => (
        <Check key={check.id} check={check} />
      ))}
    </Section>
  )
}

function Check({ check: { name, state, durationMs, url, excerpt } }: { check: CheckEntry }) {
  const className = cx(styles.name, state === 'failed' && styles.failed)

  // Such a check shows its state as a word and never a time, even if it comes with a duration.
  const hasNotRun = state === 'queued' || state === 'skipped'

  /** Shown in place of a time, where there is none. */
  function stateWord(): string | undefined {
    if (hasNotRun) return state
    // A running check with a known duration shows that time instead of the word. One that has
    // ended without a duration shows neither, so its sign alone tells the result.
    return state === 'running' && durationMs === null ? 'running' : undefined
  }

  // The excerpt needs both a failed state and at least one line; otherwise the row has nothing
  // below it. The name is a link only where the check has an address.
  return (
    <ListRow
      sign={<Sign state={state} />}
      muted={state === 'skipped'}
      name={
        url ? (
          <a href={url} target="_blank" rel="noreferrer" title={name} className={className}>
            {name}
          </a>
        ) : (
          <span title={name} className={className}>
            {name}
          </span>
        )
      }
      time={hasNotRun || durationMs === null ? undefined : formatDuration(durationMs)}
      state={stateWord()}
    >
      {state === 'failed' && excerpt?.length ? (
        <Terminal aria-label={`Why ${name} failed`} className={styles.excerpt}>
          {excerpt.map((line, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: lines may be alike
            <TerminalLine key={index} tone={LOG_TONE[line.kind]}>
              {line.text}
            </TerminalLine>
          ))}
        </Terminal>
      ) : null}
    </ListRow>
  )
}
