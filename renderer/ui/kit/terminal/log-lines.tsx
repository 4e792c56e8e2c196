/** The lines of a log, however many. Those far from the reader are there as one text, to be found and scrolled past. */
import { type ReactNode, useEffect, useRef, useState } from 'react'
import { cx } from '../cx'
import styles from './terminal.module.css'

/** So many lines are drawn at once. */
const BLOCK = 500
const LINE_PX = 19
const NEAR = '1000px'

interface LogLinesProps<Line> {
  lines: readonly Line[]
  /** The number of the first line. A line has the same number for as long as it is there. */
  first?: number
  children: (line: Line, index: number) => ReactNode
}

export function LogLines<Line extends { text: string }>({ lines, first = 0, children }: LogLinesProps<Line>) {
  const blocks: ReactNode[] = []
  for (let at = 0, end = 0; at < lines.length; at = end) {
    const number = Math.floor((first + at) / BLOCK)
    end = (number + 1) * BLOCK - first
    const from = at
    // A log opens at its end.
    blocks.push(
      <Block key={number} lines={lines.slice(from, end)} near={end + BLOCK >= lines.length}>
        {(line, index) => children(line, from + index)}
      </Block>,
    )
  }
  return blocks
}

interface BlockProps<Line> extends Pick<LogLinesProps<Line>, 'lines' | 'children'> {
  near: boolean
}

function Block<Line extends { text: string }>({ lines, near, children }: BlockProps<Line>) {
  const [drawn, setDrawn] = useState(near)
  const block = useRef<HTMLDivElement>(null)
  useEffect(() => {
    if (drawn) return
    const observer = new IntersectionObserver(
      entries => setDrawn(entries.some(({ isIntersecting }) => isIntersecting)),
      { root: block.current!.closest('[role="log"]'), rootMargin: NEAR },
    )
    observer.observe(block.current!)
    return () => observer.disconnect()
  }, [drawn])
  const far = !drawn && { containIntrinsicHeight: `auto ${lines.length * LINE_PX}px` }
  return (
    <div ref={block} className={cx(!drawn && styles.far)} style={far || undefined}>
      {drawn ? lines.map(children) : lines.map(({ text }) => text).join('\n')}
    </div>
  )
}
