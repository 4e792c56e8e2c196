/** Options to be put in order, by dragging or with the keyboard. */
import { GripVertical } from 'lucide-react'
import { type KeyboardEvent, useState } from 'react'
import type { Question } from '../../../../common/question-cards'
import { cx, Icon } from '../../../ui/kit'
import { Chip } from './chip'
import styles from './question-card.module.css'

const STEP: Record<string, number> = { ArrowUp: -1, ArrowDown: 1 }

interface RankListProps {
  q: Question
  order: readonly number[]
  /** Places in the order. */
  onMove: (from: number, to: number) => void
}

export function RankList({ q, order, onMove }: RankListProps) {
  const [dragged, setDragged] = useState<number | null>(null)
  const [target, setTarget] = useState<number | null>(null)
  const end = () => {
    setDragged(null)
    setTarget(null)
  }
  const press = (event: KeyboardEvent, place: number) => {
    const step = event.altKey && STEP[event.key]
    if (!step) return
    event.preventDefault()
    onMove(place, place + step)
  }
  return (
    <ol aria-label={q.question}>
      {order.map((option, place) => (
        <li
          key={option}
          // biome-ignore lint/a11y/noNoninteractiveTabindex: the arrows move the row that has the focus
          tabIndex={0}
          draggable
          data-first={place === 0 || undefined}
          title="Drag, or Alt+↑/↓, to re-order"
          className={cx(
            styles.row,
            styles.ranked,
            place === dragged && styles.dragged,
            place === target && place !== dragged && styles.target,
          )}
          onKeyDown={event => press(event, place)}
          onDragStart={event => {
            event.dataTransfer.effectAllowed = 'move'
            setDragged(place)
          }}
          onDragOver={event => {
            if (dragged === null) return
            event.preventDefault()
            setTarget(place)
          }}
          onDrop={event => {
            event.preventDefault()
            if (dragged !== null) onMove(dragged, place)
            end()
          }}
          onDragEnd={end}
        >
          <Chip on={false}>{place + 1}</Chip>
          <span className={styles.option}>{q.options[option]}</span>
          <Icon icon={GripVertical} className={styles.grip} />
        </li>
      ))}
    </ol>
  )
}
