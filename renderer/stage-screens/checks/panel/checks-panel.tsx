/** The checks of a run: where each stands, and which of them is on show. */
import { memo } from 'react'
import type { CheckKey, CheckView } from '../../../../main/stages/checks/records'
import { formatElapsed } from '../../../ui/format'
import { List, ListRow, Sign } from '../../../ui/kit'
import { Pane, PaneBody, PaneHead } from '../../common'
import { checkIcon, checkStatusLabel, detailOf } from '../words'
import styles from './panel.module.css'

interface ChecksPanelProps {
  checks: readonly CheckView[]
  /** The check on show. */
  selected: CheckKey
  /** Always the same function, so that a row that didn’t change isn’t drawn again. */
  onSelect: (check: CheckKey) => void
}

export const ChecksPanel = ({ checks, selected, onSelect }: ChecksPanelProps) => (
  <Pane aria-label="Checks">
    <PaneHead title="Checks">
      <span className={styles.count}>{checks.length}</span>
    </PaneHead>
    <PaneBody flush className={styles.list}>
      <List aria-label="Checks" inset={24}>
        {checks.map(check => (
          <CheckRow key={check.key} check={check} selected={check.key === selected} onSelect={onSelect} />
        ))}
      </List>
    </PaneBody>
  </Pane>
)

interface CheckRowProps {
  check: CheckView
  selected: boolean
  onSelect: (check: CheckKey) => void
}

const CheckRow = memo(function CheckRow({ check, selected, onSelect }: CheckRowProps) {
  const { key, name, status, summary, durationMs } = check
  const word = checkStatusLabel(check)
  const detail = detailOf(check)
  const ended = status !== 'running' && status !== 'queued'
  return (
    <ListRow
      data-status={word}
      title={summary ?? undefined}
      // The check's word stands behind the name, where it is read out with it.
      sign={<Sign state={checkIcon(check)} aria-hidden />}
      name={
        <>
          {name}
          <span className={styles.word}>, {word}</span>
        </>
      }
      detail={<span title={detail.text}>{detail.text}</span>}
      detailTone={detail.tone}
      time={ended && durationMs !== null ? formatElapsed(durationMs) : undefined}
      selected={selected}
      muted={status === 'queued' && !selected}
      onClick={() => onSelect(key)}
    />
  )
})
