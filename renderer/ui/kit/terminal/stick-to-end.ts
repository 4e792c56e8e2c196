/** Keeps a growing log at its end, until the reader scrolls up, and again once they are back at the end. */
import { useCallback, useLayoutEffect, useRef, useState } from 'react'

const NEAR_END = 24

/** Give `end` to a `Terminal`; `length` is whatever changes as the log grows. */
export function useFollowing(length: number | string) {
  const log = useRef<HTMLDivElement>(null)
  const [following, setFollowing] = useState(true)
  // What scrolls and grows asks for it between two drawings.
  const follows = useRef(true)
  const lastTop = useRef(0)
  const toEnd = useCallback(() => {
    const body = log.current
    if (!body || !follows.current) return
    body.scrollTop = body.scrollHeight
    // The reader may scroll up before word of this one comes.
    lastTop.current = body.scrollTop
  }, [])
  // biome-ignore lint/correctness/useExhaustiveDependencies: every growth moves the end
  useLayoutEffect(toEnd, [length])
  // So does a field that opens under the log.
  const bodyRef = useCallback(
    (body: HTMLDivElement) => {
      log.current = body
      const size = new ResizeObserver(toEnd)
      size.observe(body)
      return () => {
        size.disconnect()
        log.current = null
      }
    },
    [toEnd],
  )
  const take = (on: boolean) => {
    follows.current = on
    setFollowing(on)
  }
  const onBodyScroll = () => {
    const { scrollHeight, scrollTop, clientHeight } = log.current!
    const nearEnd = scrollHeight - scrollTop - clientHeight <= NEAR_END
    // Word of a scroll comes late, when there may be more lines already: only the way up leaves the end, and only the way
    // down comes back to it. Where old lines go, the others move up by themselves.
    take(follows.current ? nearEnd || scrollTop >= lastTop.current : nearEnd && scrollTop > lastTop.current)
    lastTop.current = scrollTop
  }
  return {
    following,
    follow(on: boolean) {
      take(on)
      toEnd()
    },
    end: { bodyRef, onBodyScroll },
  }
}

/** For a log whose reader needn't be told whether it follows. */
export const useStickToEnd = (length: number | string) => useFollowing(length).end
