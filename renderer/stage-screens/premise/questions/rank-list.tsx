/** Options that the user puts in order, by dragging them or with Alt and the arrow keys. */
import { GripVertical } from 'lucide-react'
import { type KeyboardEvent, useState } from 'react'
import type { Question } from '../../../../common/question-cards'
import { cx, Icon } from '../../../ui/kit'
import { Chip } from './chip'
import styles from './question-card.module.css'

const STEP_OF_KEY: Record<string, number> = { ArrowUp: -1, ArrowDown: 1 }

interface RankListProps {
  /** The question whose options are put in order. */
  q: Question
  /**
   * Each value is an index into `q.options`, and its position is the rank: [2, 0, 1] shows the
   * third option first.
   */
  order: readonly number[]
  /** The option at index `from` goes to index `to`. */
  onMove: (from: number, to: number) => void
}

/**
 * Keeps only the state of the drag. The order belongs to the parent, which has to pass a new one
 * after `onMove`.
 */
export function RankList({ q, order, onMove }: RankListProps) {
  const [draggedPlace, setDraggedPlace] = useState<number | null>(null)
  const [dropTarget, setDropTarget] = useState<number | null>(null)
  // Runs after a drop and again at `dragend`, which also comes when the drag is cancelled, so no
  // row stays highlighted.
  const endDrag = () => {
    setDraggedPlace(null)
    setDropTarget(null)
  }
  const moveByKey = (event: KeyboardEvent, place: number) => {
    // False without Alt and undefined for other keys, so both end at the next line.
    const step = event.altKey && STEP_OF_KEY[event.key]
    if (!step) return
    event.preventDefault()
    // May ask for -1 or `order.length` at the ends of the list; `moveItem` answers that with an
    // unchanged order.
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
            place === draggedPlace && styles.dragged,
            place === dropTarget && place !== draggedPlace && styles.target,
          )}
          onKeyDown={event => moveByKey(event, place)}
          onDragStart={event => {
            event.dataTransfer.effectAllowed = 'move'
            setDraggedPlace(place)
          }}
          onDragOver={event => {
            // Null means that what is dragged isn't a row of this list. Without `preventDefault`,
            // the browser doesn't allow a drop here.
            if (draggedPlace === null) return
            event.preventDefault()
            setDropTarget(place)
          }}
          onDrop={event => {
            event.preventDefault()
            if (draggedPlace !== null) onMove(draggedPlace, place)
            endDrag()
          }}
          onDragEnd={endDrag}
        >
          <Chip on={false}>{place + 1}</Chip>
          <span className={styles.option}>{q.options[option]}</span>
          <Icon icon={GripVertical} className={styles.grip} />
        </li>
      ))}
    </ol>
  )
}
