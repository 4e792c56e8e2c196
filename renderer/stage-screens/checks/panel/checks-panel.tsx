/** The left pane: the checks of a run, each with its status. The selected one is shown in the right pane. */
import { memo } from 'react'
import type { CheckKey, CheckView } from '../../../../main/stages/checks/records'
import { duration } from '../../../ui/format'
import { List, ListRow, Sign } from '../../../ui/kit'
import { Pane, PaneBody, PaneHead } from '../../common'
import { checkIcon, checkStatusLabel, detailOf } from '../words'
import styles from './panel.module.css'

interface ChecksPanelProps {
  checks: readonly CheckView[]
  /** The check that the right pane shows. */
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
  const statusLabel = checkStatusLabel(check)
  const detail = detailOf(check)
  const hasEnded = status !== 'running' && status !== 'queued'
  return (
    <ListRow
      data-status={statusLabel}
      title={summary ?? undefined}
      // Screen readers get the status from the text behind the name.
      sign={<Sign state={checkIcon(check)} aria-hidden />}
      name={
        <>
          {name}
          <span className={styles.word}>, {statusLabel}</span>
        </>
      }
      detail={<span title={detail.text}>{detail.text}</span>}
      detailTone={detail.tone}
      time={hasEnded && durationMs !== null ? duration(durationMs) : undefined}
      selected={selected}
      muted={status === 'queued' && !selected}
      onClick={() => onSelect(key)}
    />
  )
})
