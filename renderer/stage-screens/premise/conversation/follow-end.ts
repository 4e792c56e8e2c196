/**
 * Keeps a growing conversation scrolled to its end, unless the reader has scrolled up. Of a long conversation only the
 * newest entries are drawn; earlier ones come as the reader scrolls towards them.
 */
import { useLayoutEffect, useRef, useState } from 'react'

/** So close to the end, in pixels, the reader counts as being there. */
const NEAR_END = 32
/** So close to the first drawn entry, in pixels, earlier ones are drawn. */
const NEAR_START = 600
/** How many entries are drawn at first, and how many more at a time. */
const PAGE = 100

function scrollToEnd(element: Element) {
  element.scrollTop = element.scrollHeight
}

export function useFollowEnd(length: number) {
  const scroller = useRef<HTMLDivElement>(null)
  const content = useRef<HTMLDivElement>(null)
  const [following, setFollowing] = useState(true)
  /** The same as `following`, but known at once, and not only at the next drawing. */
  const isFollowingRef = useRef(true)
  const lastScrollTop = useRef(0)
  /** The index of the first entry that is drawn. */
  const [firstDrawn, setFirstDrawn] = useState(() => Math.max(0, length - PAGE))
  /** While earlier entries are added: how many pixels lay between the reader’s position and the end. */
  const distanceToEnd = useRef<number>(null)

  const newestStart = Math.max(0, length - PAGE)
  if (firstDrawn > newestStart || (following && length - firstDrawn > 3 * PAGE)) setFirstDrawn(newestStart)

  // Has to happen before the browser reports a scroll, which it also does when entries were only replaced.
  useLayoutEffect(() => {
    if (isFollowingRef.current) scrollToEnd(scroller.current!)
  })
  useLayoutEffect(() => {
    const observer = new ResizeObserver(() => {
      if (isFollowingRef.current) scrollToEnd(scroller.current!)
    })
    observer.observe(scroller.current!)
    observer.observe(content.current!)
    return () => observer.disconnect()
  }, [])

  // Earlier entries push the others down: the reader stays where they were.
  // biome-ignore lint/correctness/useExhaustiveDependencies: it changes when earlier entries are drawn
  useLayoutEffect(() => {
    const { current: list } = scroller
    if (distanceToEnd.current !== null) list!.scrollTop = list!.scrollHeight - distanceToEnd.current
    distanceToEnd.current = null
  }, [firstDrawn])

  return {
    scroller,
    content,
    firstDrawn,
    following,
    toEnd: () => scrollToEnd(scroller.current!),
    onScroll() {
      const { scrollHeight, scrollTop, clientHeight } = scroller.current!
      const isNearEnd = scrollHeight - scrollTop - clientHeight < NEAR_END
      // Scrolls are reported late, when the conversation may have grown already. So only scrolling up leaves the end.
      isFollowingRef.current = isNearEnd || (isFollowingRef.current && scrollTop >= lastScrollTop.current)
      lastScrollTop.current = scrollTop
      setFollowing(isFollowingRef.current)
      if (firstDrawn > 0 && scrollTop < NEAR_START && !isFollowingRef.current) {
        distanceToEnd.current = scrollHeight - scrollTop
        setFirstDrawn(Math.max(0, firstDrawn - PAGE))
      }
    },
  }
}
