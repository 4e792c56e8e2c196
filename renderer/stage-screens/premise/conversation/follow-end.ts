/**
 * Keeps a growing conversation at its end while the reader is there, and leaves the reading position alone while they
 * aren’t. Of a long conversation only the newest part is drawn; the rest comes as the reader scrolls towards it.
 */
import { useLayoutEffect, useRef, useState } from 'react'

const NEAR_END = 32
const NEAR_START = 600
const PAGE = 100

function scrollToEnd(element: Element) {
  element.scrollTop = element.scrollHeight
}

export function useFollowEnd(length: number) {
  const scroller = useRef<HTMLDivElement>(null)
  const content = useRef<HTMLDivElement>(null)
  const [following, setFollowing] = useState(true)
  const follows = useRef(true)
  const lastTop = useRef(0)
  const [first, setFirst] = useState(() => Math.max(0, length - PAGE))
  /** How far the reader was from the end when an earlier part was asked for. */
  const fromEnd = useRef<number>(null)

  const newest = Math.max(0, length - PAGE)
  if (first > newest || (following && length - first > 3 * PAGE)) setFirst(newest)

  // Before the browser can say that the position has changed, which it does by itself when entries are replaced.
  useLayoutEffect(() => {
    if (follows.current) scrollToEnd(scroller.current!)
  })
  useLayoutEffect(() => {
    const observer = new ResizeObserver(() => {
      if (follows.current) scrollToEnd(scroller.current!)
    })
    observer.observe(scroller.current!)
    observer.observe(content.current!)
    return () => observer.disconnect()
  }, [])
  // biome-ignore lint/correctness/useExhaustiveDependencies: it changes when an earlier part has come in
  useLayoutEffect(() => {
    const { current: list } = scroller
    if (fromEnd.current !== null) list!.scrollTop = list!.scrollHeight - fromEnd.current
    fromEnd.current = null
  }, [first])

  return {
    scroller,
    content,
    /** The first entry that is drawn. */
    first,
    following,
    toEnd: () => scrollToEnd(scroller.current!),
    onScroll() {
      const { scrollHeight, scrollTop, clientHeight } = scroller.current!
      const nearEnd = scrollHeight - scrollTop - clientHeight < NEAR_END
      // Word of a scroll comes late, when there may be more below already: only the way up leaves the end.
      follows.current = nearEnd || (follows.current && scrollTop >= lastTop.current)
      lastTop.current = scrollTop
      setFollowing(follows.current)
      if (first > 0 && scrollTop < NEAR_START && !follows.current) {
        fromEnd.current = scrollHeight - scrollTop
        setFirst(Math.max(0, first - PAGE))
      }
    },
  }
}
