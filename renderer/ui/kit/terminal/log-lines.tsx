/** The lines of a log, however many. Those far from the reader are there as one text, to be found and scrolled past. */
import { type ReactNode, useEffect, useRef, useState } from 'react'
import { cx } from '../cx'
import styles from './terminal.module.css'

/** So many lines are drawn, or left out, together. */
const LINES_PER_BLOCK = 500
const LINE_PX = 19
/** A block is drawn when it is this close to what the reader sees. */
const DRAWN_AHEAD = '1000px'

interface LogLinesProps<Line> {
  lines: readonly Line[]
  /** The number of the first line. A line has the same number for as long as it is there. */
  first?: number
  children: (line: Line, index: number) => ReactNode
}

export function LogLines<Line extends { text: string }>({ lines, first = 0, children }: LogLinesProps<Line>) {
  const blocks: ReactNode[] = []
  let start = 0
  while (start < lines.length) {
    // Blocks are cut by the lines' numbers, not by their places: so they stay the same when old lines go.
    const blockNumber = Math.floor((first + start) / LINES_PER_BLOCK)
    const end = (blockNumber + 1) * LINES_PER_BLOCK - first
    const blockStart = start
    // A log opens at its end, so the last two blocks are drawn from the beginning.
    const startsDrawn = end + LINES_PER_BLOCK >= lines.length
    blocks.push(
      <Block key={blockNumber} lines={lines.slice(blockStart, end)} startsDrawn={startsDrawn}>
        {(line, index) => children(line, blockStart + index)}
      </Block>,
    )
    start = end
  }
  return blocks
}

interface BlockProps<Line> extends Pick<LogLinesProps<Line>, 'lines' | 'children'> {
  startsDrawn: boolean
}

function Block<Line extends { text: string }>({ lines, startsDrawn, children }: BlockProps<Line>) {
  const [isDrawn, setIsDrawn] = useState(startsDrawn)
  const block = useRef<HTMLDivElement>(null)
  useEffect(() => {
    if (isDrawn) return
    const observer = new IntersectionObserver(
      entries => setIsDrawn(entries.some(({ isIntersecting }) => isIntersecting)),
      { root: block.current!.closest('[role="log"]'), rootMargin: DRAWN_AHEAD },
    )
    observer.observe(block.current!)
    return () => observer.disconnect()
  }, [isDrawn])

  // Until the browser has measured such a block once, it is as high as lines that don't break.
  const undrawnStyle = { containIntrinsicHeight: `auto ${lines.length * LINE_PX}px` }
  return (
    <div ref={block} className={cx(!isDrawn && styles.far)} style={isDrawn ? undefined : undrawnStyle}>
      {isDrawn ? lines.map(children) : lines.map(({ text }) => text).join('\n')}
    </div>
  )
}
