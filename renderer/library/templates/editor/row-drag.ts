/** Lets the user drag the rows of a list to another place. */
import { type DragEvent, useMemo, useState } from 'react'
import { useStable } from '../../../ui/data'
import type { RowDrag } from '../stages/stage-row'

interface Drag {
  /** The index of the dragged row. */
  from: number
  /** The index of the row under the pointer. */
  over: number
  /** On which side of that row the dragged one would come to stand. */
  side: 'before' | 'after'
}

/** A type of data that only this application knows: plain text would be inserted into a field that it is dropped on. */
const ROW_TYPE = 'application/x-plovin-stage'

/** The index that the dragged row gets when it is dropped now. */
function dropIndex({ from, over, side }: Drag) {
  const to = side === 'before' ? over : over + 1
  return from < to ? to - 1 : to
}

export function useRowDrag(move: (from: number, to: number) => void) {
  const [drag, setDrag] = useState<Drag | null>(null)

  const onStart = useStable((index: number, { dataTransfer }: DragEvent) => {
    dataTransfer.effectAllowed = 'move'
    dataTransfer.setData(ROW_TYPE, String(index))
    setDrag({ from: index, over: index, side: 'before' })
  })
  const onOver = useStable((index: number, event: DragEvent) => {
    if (!drag) return
    event.preventDefault()
    const { top, height } = event.currentTarget.getBoundingClientRect()
    const side = event.clientY < top + height / 2 ? 'before' : 'after'
    if (index !== drag.over || side !== drag.side) setDrag({ ...drag, over: index, side })
  })
  const onDrop = useStable((event: DragEvent) => {
    if (!drag) return
    event.preventDefault()
    move(drag.from, dropIndex(drag))
    setDrag(null)
  })
  const onEnd = useStable(() => setDrag(null))
  const rows: RowDrag = useMemo(() => ({ onStart, onOver, onDrop, onEnd }), [onStart, onOver, onDrop, onEnd])

  return {
    rows,
    /** For the list around the rows: while the pointer is outside, no place is marked. */
    onDragLeave({ currentTarget, relatedTarget }: DragEvent) {
      if (drag && !currentTarget.contains(relatedTarget as Node | null)) {
        setDrag({ ...drag, over: drag.from, side: 'before' })
      }
    },
    isDragged: (index: number) => drag?.from === index,
    /** On which side of this row the dragged one would come to stand. Null when it wouldn't move there. */
    dropAt: (index: number) => (drag?.over === index && dropIndex(drag) !== drag.from ? drag.side : null),
  }
}
