/** Moves the rows of a list with the pointer. */
import { type DragEvent, useMemo, useState } from 'react'
import { useStable } from '../../../ui/data'
import type { RowDrag } from '../stages/stage-row'

interface Drag {
  from: number
  /** The row under the pointer, and on which side of it the dragged one would come to stand. */
  over: number
  pos: 'before' | 'after'
}

/** A kind of data of our own: a text that is dropped into a field would be typed there. */
const ROW = 'application/x-plovin-stage'

function dropIndex({ from, over, pos }: Drag) {
  const to = pos === 'before' ? over : over + 1
  return from < to ? to - 1 : to
}

export function useRowDrag(move: (from: number, to: number) => void) {
  const [drag, setDrag] = useState<Drag | null>(null)

  const onStart = useStable((index: number, { dataTransfer }: DragEvent) => {
    dataTransfer.effectAllowed = 'move'
    dataTransfer.setData(ROW, String(index))
    setDrag({ from: index, over: index, pos: 'before' })
  })
  const onOver = useStable((index: number, event: DragEvent) => {
    if (!drag) return
    event.preventDefault()
    const { top, height } = event.currentTarget.getBoundingClientRect()
    const pos = event.clientY < top + height / 2 ? 'before' : 'after'
    if (index !== drag.over || pos !== drag.pos) setDrag({ ...drag, over: index, pos })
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
    /** For the list around the rows: nothing is marked while the pointer is elsewhere. */
    onDragLeave({ currentTarget, relatedTarget }: DragEvent) {
      if (drag && !currentTarget.contains(relatedTarget as Node | null)) {
        setDrag({ ...drag, over: drag.from, pos: 'before' })
      }
    },
    isDragged: (index: number) => drag?.from === index,
    dropAt: (index: number) => (drag?.over === index && dropIndex(drag) !== drag.from ? drag.pos : null),
  }
}
