/** Keeps a growing log at its end, until the reader scrolls up, and again once they are back at the end. */
import { useCallback, useLayoutEffect, useRef, useState } from 'react'

/** So close to the end, a reader counts as being there. */
const NEAR_END_PX = 24

/**
 * `length` is whatever changes as the log grows. What comes back as `end` are props for the `Terminal` that shows it, `following`
 * is whether it is kept at its end, and `follow` changes that.
 */
export function useFollowing(length: number | string) {
  const log = useRef<HTMLDivElement>(null)
  const [following, setFollowing] = useState(true)
  /** The same as `following`, for what happens between two drawings: scrolling and growing. */
  const shouldFollow = useRef(true)
  /** Where the log was scrolled to when that was last known. */
  const lastTop = useRef(0)

  const scrollToEnd = useCallback(() => {
    const body = log.current
    if (!body || !shouldFollow.current) return
    body.scrollTop = body.scrollHeight
    // The reader may scroll up before the browser tells of this change.
    lastTop.current = body.scrollTop
  }, [])
  // biome-ignore lint/correctness/useExhaustiveDependencies: every growth moves the end
  useLayoutEffect(scrollToEnd, [length])
  // The end also moves when the log itself changes its size, as when a field opens under it.
  const bodyRef = useCallback(
    (body: HTMLDivElement) => {
      log.current = body
      const size = new ResizeObserver(scrollToEnd)
      size.observe(body)
      return () => {
        size.disconnect()
        log.current = null
      }
    },
    [scrollToEnd],
  )

  const setFollow = (on: boolean) => {
    shouldFollow.current = on
    setFollowing(on)
  }
  const onBodyScroll = () => {
    const { scrollHeight, scrollTop, clientHeight } = log.current!
    const isNearEnd = scrollHeight - scrollTop - clientHeight <= NEAR_END_PX
    // The browser tells of a scroll late, when there may be more lines already: only the way up leaves the end, and only the
    // way down comes back to it. Where old lines go, the others move up by themselves.
    if (shouldFollow.current) setFollow(isNearEnd || scrollTop >= lastTop.current)
    else setFollow(isNearEnd && scrollTop > lastTop.current)
    lastTop.current = scrollTop
  }

  return {
    following,
    follow(on: boolean) {
      setFollow(on)
      scrollToEnd()
    },
    end: { bodyRef, onBodyScroll },
  }
}

/** For a log whose reader needn't be told whether it follows. */
export const useStickToEnd = (length: number | string) => useFollowing(length).end
