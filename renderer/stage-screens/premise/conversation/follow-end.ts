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
  const [first, setFirst] = useState(() => Math.max(0, length - PAGE))
  /** How far the reader was from the end when an earlier part was asked for. */
  const fromEnd = useRef<number>(null)

  if (first > length || (following && length - first > 3 * PAGE)) setFirst(Math.max(0, length - PAGE))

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
      follows.current = scrollHeight - scrollTop - clientHeight < NEAR_END
      setFollowing(follows.current)
      if (first > 0 && scrollTop < NEAR_START && !follows.current) {
        fromEnd.current = scrollHeight - scrollTop
        setFirst(Math.max(0, first - PAGE))
      }
    },
  }
}
